import { createHash } from 'node:crypto';
import path from 'node:path';
import { textLike } from '#contracts/shared/records/shapes.ts';
import { normalizeFsPath } from '../../platform/paths/comparable-path.ts';

/** The state of windows without a project. No folder can get this name, since those end in a digest. */
export const NO_FOLDER_KEY = 'no-folder';

/** Each check of a running plugin asks for the key of its project again. */
let latest: { readonly folder: string; readonly key: string } | undefined;

/**
 * The name of a folder's state directory. It follows from the path alone, so that state is found again
 * without a look-up: a readable part for whoever browses the directory, and a digest that tells folders apart.
 */
export function stateKey(folder: string | null): string {
  if (folder === null) return NO_FOLDER_KEY;
  if (folder !== latest?.folder) latest = { folder, key: keyOf(folder) };
  return latest.key;
}

function keyOf(folder: string): string {
  const comparable = normalizeFsPath(folder);
  const digest = createHash('sha256').update(comparable).digest('hex').slice(0, 24);
  const name = path.basename(comparable).replace(/[^\p{L}\p{N}._-]+/gu, '-');
  return `${name.slice(0, 40).toWellFormed() || 'root'}-${digest}`;
}

/** Any that `stateKey` gives. It names a file without leading anywhere else. */
export const isStateKey = textLike(/^(?!\.+$)[\p{L}\p{N}._-]+$/u, 96);
