import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import path from 'node:path';
import { closeOnExec } from '../../../terminal/pty/close-on-exec.ts';

const CLOSE_ON_EXEC = 0o2_000_000;
const LAST_STANDARD_FD = 2;

/** The descriptors that a program inherits from a process beside what it is given, with what each leads to. */
export function inheritedDescriptors(pid: number | 'self' = 'self'): ReadonlyMap<number, string> {
  const inherited = new Map<number, string>();
  // Elsewhere programs inherit only what they are given.
  if (process.platform !== 'linux') return inherited;
  const folder = path.join('/proc', String(pid));
  for (const name of readdirSync(path.join(folder, 'fd'))) {
    if (Number(name) <= LAST_STANDARD_FD) continue;
    try {
      const flags = /^flags:\s*([0-7]+)/m.exec(readFileSync(path.join(folder, 'fdinfo', name), 'latin1'))?.[1] ?? '0';
      if ((Number.parseInt(flags, 8) & CLOSE_ON_EXEC) !== 0) continue;
      inherited.set(Number(name), readlinkSync(path.join(folder, 'fd', name)));
    } catch {
      // It was closed since, like the one that read the list.
    }
  }
  return inherited;
}

/**
 * Keeps this process's descriptors from the program that is started next, in the same turn. Answers why it can't, or
 * null. A terminal's end, for one, takes commands for a shell outside the sandbox.
 */
export function withholdDescriptors(): string | null {
  for (const fd of inheritedDescriptors().keys()) closeOnExec(fd);
  const [target] = inheritedDescriptors().values();
  return target === undefined
    ? null
    : `the program would inherit a descriptor of the host (${target.split(':', 1)[0]})`;
}
