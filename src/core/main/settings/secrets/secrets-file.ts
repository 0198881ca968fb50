import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { atomicWriteTextFile, atomicWriteTextFileSync } from '../../filesystem/durable/atomic-write.ts';
import { type FileLeaseOptions, withCrossProcessFileLease } from '../../filesystem/durable/file-lease.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../filesystem/reads/bounded-read.ts';
import { MAX_SECRETS_FILE_BYTES } from './limits.ts';
import { storeFull } from './secret-errors.ts';

/** Secret key to stored blob, in the order of the file. */
export type SecretsMap = Map<string, string>;

export class UnreadableSecretsError extends Error {
  override readonly name = 'UnreadableSecretsError';
  readonly file: string;

  constructor(file: string, reason: string, cause?: unknown) {
    super(`${file}: ${reason}`, { cause });
    this.file = file;
  }
}

export function parseSecretsMap(file: string, raw: string): SecretsMap {
  let value: unknown;
  try {
    value = JSON.parse(raw);
  } catch {
    // The parser's message quotes the text, which holds secrets.
    throw new UnreadableSecretsError(file, 'not JSON');
  }
  if (!isPlainRecord(value)) throw new UnreadableSecretsError(file, 'not an object of stored values');
  return new Map(Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

/** What the file holds now; a missing file holds nothing. */
export function readSecretsFile(file: string): SecretsMap {
  let bytes: Buffer;
  try {
    bytes = readRegularFileBoundedSync(file, MAX_SECRETS_FILE_BYTES);
  } catch (error) {
    if (isNotFound(error)) return new Map();
    throw new UnreadableSecretsError(file, 'cannot be read', error);
  }
  return parseSecretsMap(file, bytes.toString('utf8'));
}

/** Refuses what could not be read again. */
export function secretsFileText(data: SecretsMap): string {
  const text = JSON.stringify(Object.fromEntries(data), null, 2);
  if (Buffer.byteLength(text) > MAX_SECRETS_FILE_BYTES) throw storeFull();
  return text;
}

/** Only under the file's lease. */
export function writeSecretsFileSync(file: string, data: SecretsMap): void {
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  atomicWriteTextFileSync(file, secretsFileText(data), { mode: 0o600 });
}

export interface SecretsChange<Result> {
  readonly changed: boolean;
  readonly result: Result;
}

/**
 * Reads a secrets file, changes it and writes it back while no other process can. `beforePublish` runs
 * last of all and may still abandon the change by throwing.
 */
export async function transactMachineSecrets<Result>(
  file: string,
  mutate: (data: SecretsMap) => SecretsChange<Result>,
  options: FileLeaseOptions = {},
  beforePublish?: () => void,
): Promise<{ readonly data: SecretsMap; readonly result: Result }> {
  return withCrossProcessFileLease(
    file,
    async () => {
      const data = readSecretsFile(file);
      const { changed, result } = mutate(data);
      if (changed) {
        const text = secretsFileText(data);
        beforePublish?.();
        mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
        await atomicWriteTextFile(file, text, { mode: 0o600, ...(beforePublish ? { beforePublish } : {}) });
      }
      return { data, result };
    },
    options,
  );
}
