import { basename } from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import { moveToFreedesktopTrash } from './freedesktop-trash.ts';
import { runProgram } from './run-program.ts';

/** A large folder takes its time, and the system may ask the person about it. */
const PATIENCE_MS = 10 * 60_000;

/**
 * Moves a file or folder to where the person can get it back from. Rejects with a text to show, or with a failure of the
 * file system, whose code tells.
 */
export async function trashItem(path: string): Promise<void> {
  try {
    if (process.platform === 'darwin') await finish(moveByFinder(path));
    else if (process.platform === 'win32') await finish(moveToRecycleBin(path));
    else await moveToFreedesktopTrash(path);
  } catch (error) {
    if (error instanceof Error && 'syscall' in error) throw error;
    throw new Error(t('desktop.trashFailed', { name: basename(path) }), { cause: error });
  }
}

async function finish(program: Promise<number | null>): Promise<void> {
  const status = await program;
  if (status !== 0) throw new Error(`The system answered ${status}.`);
}

const FINDER_SCRIPT = [
  'on run argv',
  'tell application "Finder" to delete (POSIX file (item 1 of argv) as alias)',
  'end run',
];

function moveByFinder(path: string): Promise<number | null> {
  return runProgram('osascript', [...FINDER_SCRIPT.flatMap((line) => ['-e', line]), path], { patienceMs: PATIENCE_MS });
}

function moveToRecycleBin(path: string): Promise<number | null> {
  const script =
    "$ErrorActionPreference = 'Stop';" +
    'Add-Type -AssemblyName Microsoft.VisualBasic;' +
    '$path = $env:VORN_TRASH_PATH;' +
    "$kind = if (Test-Path -LiteralPath $path -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' };" +
    "[Microsoft.VisualBasic.FileIO.FileSystem]::$kind($path, 'OnlyErrorDialogs', 'SendToRecycleBin')";
  return runProgram('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], {
    environment: { VORN_TRASH_PATH: path },
    patienceMs: PATIENCE_MS,
  });
}
