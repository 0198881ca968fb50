import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

const FILL = 'fill';

/** A disk in memory, small enough to be filled. Only who may mount disks can have one. */
export class SmallDisk {
  readonly folder: string;

  /** It goes with the test, or with what else `atEnd` takes. */
  constructor(folder: string, kilobytes: number, atEnd: (end: () => void) => void = onTestFinished) {
    this.folder = folder;
    mkdirSync(folder, { recursive: true });
    execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${kilobytes}k`, 'vorn-test', folder], { stdio: 'pipe' });
    atEnd(() => void execFileSync('umount', ['--lazy', folder]));
  }

  /** Leaves not a byte free. */
  fill(): void {
    for (let size = 65_536; size >= 1;) {
      try {
        appendFileSync(join(this.folder, FILL), Buffer.alloc(size));
      } catch {
        size = Math.floor(size / 2);
      }
    }
  }

  free(): void {
    rmSync(join(this.folder, FILL));
  }

  setReadOnly(readOnly: boolean): void {
    execFileSync('mount', ['-o', `remount,${readOnly ? 'ro' : 'rw'}`, this.folder]);
  }
}

/** Whether this process may mount disks. */
export function canMount(): boolean {
  try {
    execFileSync('unshare', ['--mount', 'mount', '-t', 'tmpfs', 'vorn-test', '/mnt'], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
