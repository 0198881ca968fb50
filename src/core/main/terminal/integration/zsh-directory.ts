import { lstat, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';
import { FILE_MODE, privateDirectory } from './private-directory.ts';

const ZSH_STARTUP_FILES = ['.zshenv', '.zprofile', '.zshrc', '.zlogin', '.zlogout'];

/** The first one leads zsh back to the person's directory, where it finds all others by itself. */
const STAGED_FILES = new Set(['.zshenv']);

export interface ZshStaging {
  readonly runtimeDirectory: string;
  readonly platform?: NodeJS.Platform;
  readonly uid?: number;
}

/** A private directory in which zsh finds the verified start-up files and no others; else a warning and null. */
export async function stagedZshDirectory(generationRoot: string, options: ZshStaging): Promise<string | null> {
  const { runtimeDirectory, platform = process.platform, uid } = options;
  const staged = path.join(runtimeDirectory, 'zsh', path.basename(generationRoot));
  try {
    for (const directory of [runtimeDirectory, path.dirname(staged), staged])
      await privateDirectory(directory, platform, uid);
    for (const name of ZSH_STARTUP_FILES) {
      const target = path.join(staged, name);
      // zsh prefers a compiled form to the file itself.
      await rm(`${target}.zwc`, { force: true });
      const content = STAGED_FILES.has(name) ? await readFile(path.join(generationRoot, 'zsh', name)) : null;
      if (content === null) await rm(target, { force: true });
      else if (!(await published(target, content, platform))) await publish(target, content, platform);
    }
    return staged;
  } catch (error) {
    console.warn('[shell-integration] no private ZDOTDIR could be published, zsh runs without marks:', error);
    return null;
  }
}

async function publish(target: string, content: Buffer, platform: NodeJS.Platform): Promise<void> {
  // The write would follow a link.
  if ((await lstat(target).catch(() => null))?.isSymbolicLink()) await rm(target);
  try {
    await atomicWriteTextFile(target, content, { mode: FILE_MODE });
  } catch (error) {
    // Another terminal may have been faster.
    if (!(await published(target, content, platform))) throw error;
  }
}

async function published(target: string, content: Buffer, platform: NodeJS.Platform): Promise<boolean> {
  try {
    const status = await lstat(target);
    const isPrivate = platform === 'win32' || (status.mode & 0o777) === FILE_MODE;
    return status.isFile() && isPrivate && content.equals(await readFile(target));
  } catch {
    return false;
  }
}
