import { constants } from 'node:fs';
import { chmod, copyFile, cp, lstat, mkdir, readlink, rm, symlink } from 'node:fs/promises';

import { t } from '#contracts/shared/i18n/translation.ts';

import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import type { FileAccess } from '../access/file-access.ts';
import { PRIVATE_DIRECTORY_MODE } from '../durable/limits.ts';
import { errorCode, fileError } from '../file-errors.ts';
import { type PathFileActor, assertPathFileCurrent, authorizeEntryFor } from './actor.ts';

/** Copies a file, link or folder to a free path. A copy that fails or is stopped halfway leaves nothing behind. */
export async function copyPath(access: FileAccess, actor: PathFileActor, from: string, to: string): Promise<void> {
  assertPathFileCurrent(actor);
  const source = access.assertEntry(from, 'read', actor.pluginId);
  const destination = authorizeEntryFor(access, actor)(to);
  if (isInsideFsPath(destination, source)) throw fileError('EINVAL', t('ipcErrors.copyIntoItself', { path: from }));
  await copyEntry(source, destination, () => assertPathFileCurrent(actor));
}

/** Copies whatever stands at a path to a free one, both allowed already. `checkCurrent` throws to stop it. */
export async function copyEntry(source: string, destination: string, checkCurrent: () => void): Promise<void> {
  const status = await lstat(source);
  try {
    if (status.isDirectory()) await mkdir(destination, { mode: PRIVATE_DIRECTORY_MODE });
    else if (status.isSymbolicLink()) await symlink(await readlink(source), destination);
    else await copyFile(source, destination, constants.COPYFILE_EXCL);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') throw fileError('EEXIST', t('ipcErrors.fileExists', { path: destination }));
    throw error;
  }
  if (!status.isDirectory()) return;
  try {
    await cp(source, destination, {
      recursive: true,
      verbatimSymlinks: true,
      filter: () => {
        checkCurrent();
        return true;
      },
    });
    // `cp` gives their rights to all folders but this one, which it found.
    await chmod(destination, status.mode);
  } catch (error) {
    await rm(destination, { recursive: true, force: true });
    throw error;
  }
}
