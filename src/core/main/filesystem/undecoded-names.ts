import { readdirSync } from 'node:fs';
import path from 'node:path';

import { errorCode } from './file-errors.ts';

/** What stands in a decoded name for every byte that is no UTF-8. */
const UNDECODED = '\ufffd';

/** Whether a path may be that of a file whose real name has bytes that no text can hold. */
export function mayBeUndecoded(file: string): boolean {
  return file.includes(UNDECODED);
}

/**
 * The path in bytes of the one entry that is shown under a name which isn't its own. Linux takes any bytes as a name;
 * since paths are texts everywhere, such an entry can be given a new name and nothing else.
 */
export function undecodedEntry(file: string): Buffer | undefined {
  if (!mayBeUndecoded(path.basename(file))) return undefined;
  const directory = path.dirname(file);
  const shownSo = namesIn(directory).filter((name) => name.toString() === path.basename(file));
  const [name] = shownSo;
  return shownSo.length === 1 && name ? Buffer.concat([Buffer.from(path.join(directory, path.sep)), name]) : undefined;
}

function namesIn(directory: string): readonly Buffer[] {
  try {
    return readdirSync(directory, { encoding: 'buffer' });
  } catch (error) {
    if (errorCode(error) === undefined) throw error;
    return [];
  }
}
