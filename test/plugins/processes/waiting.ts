import { execFileSync } from 'node:child_process';
import { program } from '../../program.ts';

export const PATIENT = { timeout: 20_000 };

/** An ended process that nobody has asked for yet counts as gone. */
export function isRunning(pid: number): boolean {
  const ps = program('ps');
  try {
    return execFileSync(ps, ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).trim()[0] !== 'Z';
  } catch {
    return false;
  }
}
