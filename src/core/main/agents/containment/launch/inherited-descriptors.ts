import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import path from 'node:path';

const CLOSE_ON_EXEC = 0o2_000_000;
const LAST_STANDARD_FD = 2;

/**
 * What a program would inherit from a process beside what it is given, or null. A terminal's end, for one, takes
 * commands for a shell outside the sandbox. Ask in the turn in which the program is started.
 */
export function inheritedDescriptorIssue(pid: number | 'self' = 'self'): string | null {
  // Elsewhere programs inherit only what they are given.
  if (process.platform !== 'linux') return null;
  const folder = path.join('/proc', String(pid));
  for (const name of readdirSync(path.join(folder, 'fd'))) {
    if (Number(name) <= LAST_STANDARD_FD) continue;
    try {
      const flags = /^flags:\s*([0-7]+)/m.exec(readFileSync(path.join(folder, 'fdinfo', name), 'latin1'))?.[1] ?? '0';
      if ((Number.parseInt(flags, 8) & CLOSE_ON_EXEC) !== 0) continue;
      const target = readlinkSync(path.join(folder, 'fd', name));
      return `the program would inherit a descriptor of the host (${target.split(':', 1)[0]})`;
    } catch {
      // It was closed since, like the one that read the list.
    }
  }
  return null;
}
