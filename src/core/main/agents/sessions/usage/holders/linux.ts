/*
 * Does the same kind of search on Linux through `/proc` alone: the parent table yields the process
 * tree, whose descriptor links are gathered into one set for `onlyHeld` to match against the
 * candidates.
 */
import { readdir, readFile, readlink } from 'node:fs/promises';
import { onlyHeld } from './only-held.ts';
import { processTree } from '../../../../platform/process/descendants.ts';
import { processStatusFields } from '../../../../platform/process/status-fields.ts';

async function parentTable(): Promise<Map<number, number>> {
  const parents = new Map<number, number>();
  const names = (await readdir('/proc').catch(() => [])).filter((name) => /^\d+$/.test(name));
  await Promise.all(
    names.map(async (name) => {
      // A process may end between the listing and this read, which must not fail the whole table.
      const status = await readFile(`/proc/${name}/stat`, 'utf8').catch(() => '');
      const parent = Number(processStatusFields(status)[1]);
      if (Number.isSafeInteger(parent)) parents.set(Number(name), parent);
    }),
  );
  return parents;
}

export async function linuxHeld(rootPid: number, candidates: readonly string[]): Promise<string | null> {
  const targets = new Set<string>();
  for (const pid of processTree(rootPid, await parentTable())) {
    const folder = `/proc/${pid}/fd`;
    // A folder that can't be read counts as having no descriptors, and the search goes on with the
    // other processes.
    const descriptors = await readdir(folder).catch(() => []);
    const links = await Promise.all(descriptors.map((name) => readlink(`${folder}/${name}`).catch(() => null)));
    for (const target of links) if (target !== null) targets.add(target);
  }
  return onlyHeld(candidates, (path) => targets.has(path));
}
