import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { scopeName } from './linux.ts';

/** The processes in the scope of a label, the oldest id first. */
export async function scopeMembers(label: string, proc: string): Promise<number[]> {
  const scope = `/${scopeName(label)}`;
  const pids = (await readdir(proc)).filter((name) => /^\d+$/.test(name));
  const groups = await Promise.all(pids.map((pid) => readFile(path.join(proc, pid, 'cgroup'), 'utf8').catch(() => '')));
  return pids
    .filter((_, index) => groups[index]?.includes(scope))
    .map(Number)
    .toSorted((left, right) => left - right);
}
