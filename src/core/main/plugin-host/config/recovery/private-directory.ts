import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';

/** Makes a directory that only this person may enter. Throws with `refusal` when something else stands there. */
export function makePrivateDirectory(directory: string, refusal: string): void {
  mkdirSync(directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
  if (!lstatSync(directory).isDirectory()) throw new Error(refusal);
  if (process.platform !== 'win32') chmodSync(directory, PRIVATE_DIRECTORY_MODE);
}
