import type { Stats } from 'node:fs';
import { lstatSync } from 'node:fs';
import path from 'node:path';

/**
 * The native launcher is the application's helper on Windows, which sets and judges access lists, pins files and
 * publishes sidecar scripts. It is run only when this holds, never through a shell, and its output is never shown.
 */
export function isRunnableLauncher(launcher: string): boolean {
  if (!path.isAbsolute(launcher)) return false;
  let status: Stats;
  try {
    status = lstatSync(launcher);
  } catch {
    return false;
  }
  return status.isFile() && status.nlink === 1;
}
