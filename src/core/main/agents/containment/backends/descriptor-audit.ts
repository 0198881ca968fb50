/** Proves that no process of a contained run holds a descriptor of the host that it was not given. */
import { readdir, readlink } from 'node:fs/promises';
import path from 'node:path';
import { scopeMembers } from './scope-members.ts';

export interface DescriptorAudit {
  /** What is wrong, or null. */
  audit(rootPid: number, label: string | undefined, channelFd: number | null): Promise<string | null>;
}

/** Other kernel objects read the same in every process. */
const SHARED_KERNEL_OBJECT_RE = /^(?:socket|pipe):\[\d+\]$/;
const LAST_STANDARD_FD = 2;

interface Member {
  readonly pid: number;
  readonly links: ReadonlyMap<number, string>;
  readonly isWrapper: boolean;
}

/** `membersOf` finds the processes of a run, by default by the scope of its label. */
export function createLinuxDescriptorAudit(
  proc = '/proc',
  membersOf: (label: string, proc: string, rootPid: number) => Promise<readonly number[]> = scopeMembers,
): DescriptorAudit {
  return {
    async audit(rootPid, label, channelFd) {
      if (label === undefined) return 'the tree has no scope label to audit';
      const pids = await membersOf(label, proc, rootPid);
      const members = await Promise.all(pids.map((pid) => readMember(proc, pid)));
      const rootLinks = await descriptorLinks(proc, rootPid);
      // The wrapper reuses the slot of the channel, which only the program that it started still holds.
      const program = members.find(({ isWrapper }) => !isWrapper);
      const channel = channelFd === null ? undefined : (program?.links ?? rootLinks).get(channelFd);
      const lastPlanned = Math.max(LAST_STANDARD_FD, channelFd ?? 0);
      const planned = new Set([...rootLinks].filter(([fd]) => fd <= lastPlanned).map(([, target]) => target));
      if (channel !== undefined) planned.add(channel);
      const host = new Set(
        [...(await descriptorLinks(proc, 'self')).values()].filter((target) => SHARED_KERNEL_OBJECT_RE.test(target)),
      );
      for (const { links } of members) {
        const leaked = links.values().find((target) => host.has(target) && !planned.has(target));
        if (leaked !== undefined) {
          return `a process of the tree holds a descriptor MAIN holds (${leaked.split(':', 1)[0]})`;
        }
      }
      if (channel === undefined) return null;
      const holders = members.filter(
        ({ pid, links, isWrapper }) => !isWrapper && pid !== rootPid && links.values().some((link) => link === channel),
      );
      return holders.length > 1 ? `the model channel is held by ${holders.length} processes of the tree` : null;
    },
  };
}

async function readMember(proc: string, pid: number): Promise<Member> {
  const executable = await readlink(path.join(proc, String(pid), 'exe')).catch(() => '');
  return {
    pid,
    links: await descriptorLinks(proc, pid),
    isWrapper: path.basename(executable) === 'bwrap',
  };
}

/** What each descriptor of a process leads to, as far as it can be read. */
export async function descriptorLinks(proc: string, pid: number | 'self'): Promise<ReadonlyMap<number, string>> {
  const folder = path.join(proc, String(pid), 'fd');
  const names = await readdir(folder).catch(() => []);
  const links = await Promise.all(
    names.map(async (name) => [Number(name), await readlink(path.join(folder, name)).catch(() => null)] as const),
  );
  return new Map(links.filter((link): link is readonly [number, string] => link[1] !== null));
}
