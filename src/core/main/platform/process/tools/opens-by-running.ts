/*
 * Judges by a file's suffix first and then, except on Windows, by its execute bits.
 */
import { type Stats, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';

const SELF_RUNNING: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  win32: (
    '.appref-ms .application .bat .chm .cmd .com .cpl .exe .gadget .hta .inf .jar .js .jse .lnk .msc .msi .msp ' +
    '.pif .ps1 .reg .scf .scr .settingcontent-ms .url .vb .vbe .vbs .ws .wsf .wsh'
  ).split(' '),
  darwin: '.action .app .command .fileloc .inetloc .mpkg .pkg .scpt .terminal .tool .workflow'.split(' '),
  linux: '.appimage .desktop .run'.split(' '),
};

export interface OpenProbe {
  readonly platform?: NodeJS.Platform;
  readonly stat?: (target: string) => Pick<Stats, 'isFile' | 'mode'>;
}

/** Whether the system's open operation would run a file instead of showing it. */
export function opensByRunning(
  target: string,
  { platform = process.platform, stat = statSync }: OpenProbe = {},
): boolean {
  // The path rules follow the platform asked about, not the one running. `x.PS1` gives `.ps1`, as
  // the list is in lower case.
  const suffix = (platform === 'win32' ? win32 : posix).extname(target).toLowerCase();
  if (SELF_RUNNING[platform]?.includes(suffix)) return true;
  if (platform === 'win32') return false;
  try {
    const status = stat(target);
    // One execute bit of the three is enough: 0o755 passes, 0o644 does not. Folders carry these
    // bits too, hence the check for a file.
    return status.isFile() && (status.mode & 0o111) !== 0;
  } catch {
    return false;
  }
}
