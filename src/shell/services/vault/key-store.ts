import { randomBytes } from 'node:crypto';
import { closeSync, fsyncSync, mkdirSync, openSync, readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Keyring } from './keyring.ts';

export const KEY_ID_BYTES = 8;
const SECRET_BYTES = 32;
const RECORD_NAME = /^([0-9a-f]{16})\.json$/;

export type KeyPlace = 'keyring' | 'file';

export interface VaultKey {
  readonly id: string;
  readonly place: KeyPlace;
  readonly secret: Buffer;
}

/** What a key's file holds: the secret itself, or whatever the keyring needs to find it. */
interface KeyRecord {
  readonly place: KeyPlace;
  readonly value: string;
}

/**
 * The keys that protect this person's secrets, each with a file of its own that only this person may read. A key stays
 * where it was made, so one that the system's keyring refuses today works again when the keyring does.
 * Two processes that start at the same moment may each make a key; both go on to find either.
 */
export class KeyStore {
  readonly #directory: () => string;
  readonly #keyring: Keyring | null;
  readonly #open = new Map<string, VaultKey>();
  /** Not asked for again in this process, since each time the person may be asked too. */
  readonly #refused = new Set<string>();
  #current: VaultKey | null = null;

  /** `directory` is asked for at the first use, since the application may still move its data before. */
  constructor(directory: () => string, keyring: Keyring | null) {
    this.#directory = directory;
    this.#keyring = keyring;
  }

  /** The key for new texts. */
  current(): VaultKey {
    this.#current ??= this.#firstUsable() ?? this.#create();
    return this.#current;
  }

  find(id: string): Buffer | null {
    return this.#load(id)?.secret ?? null;
  }

  #firstUsable(): VaultKey | null {
    for (const name of this.#recordNames()) {
      const key = this.#load(RECORD_NAME.exec(name)?.[1] ?? '');
      if (key) return key;
    }
    return null;
  }

  #recordNames(): string[] {
    try {
      return readdirSync(this.#directory())
        .filter((name) => RECORD_NAME.test(name))
        .toSorted();
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
  }

  #load(id: string): VaultKey | null {
    const known = this.#open.get(id);
    if (known) return known;
    const record = this.#refused.has(id) ? null : this.#read(id);
    if (!record) return null;
    const text = record.place === 'file' ? record.value : (this.#keyring?.find(id, record.value) ?? '');
    const secret = Buffer.from(text, 'base64');
    if (secret.length !== SECRET_BYTES) {
      this.#refused.add(id);
      return null;
    }
    const key: VaultKey = { id, place: record.place, secret };
    this.#open.set(id, key);
    return key;
  }

  #read(id: string): KeyRecord | null {
    let text: string;
    try {
      text = readFileSync(join(this.#directory(), `${id}.json`), 'utf8');
    } catch (error) {
      if (isMissing(error)) return null;
      throw error;
    }
    try {
      const { place, value } = JSON.parse(text) as Partial<KeyRecord>;
      return (place === 'keyring' || place === 'file') && typeof value === 'string' ? { place, value } : null;
    } catch {
      // A process that ended while it made the key: nothing was encrypted with it yet.
      return null;
    }
  }

  #create(): VaultKey {
    const id = randomBytes(KEY_ID_BYTES).toString('hex');
    const secret = randomBytes(SECRET_BYTES);
    const text = secret.toString('base64');
    const noted = this.#keyring?.keep(id, text) ?? null;
    const record: KeyRecord = noted === null ? { place: 'file', value: text } : { place: 'keyring', value: noted };
    mkdirSync(this.#directory(), { recursive: true, mode: 0o700 });
    writeDurably(this.#directory(), `${id}.json`, JSON.stringify(record));
    const key: VaultKey = { id, place: record.place, secret };
    this.#open.set(id, key);
    return key;
  }
}

/** The key must outlast a power failure before the first text is encrypted with it. */
function writeDurably(directory: string, name: string, text: string): void {
  const file = openSync(join(directory, name), 'wx', 0o600);
  try {
    writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  if (process.platform === 'win32') return;
  const folder = openSync(directory, 'r');
  try {
    fsyncSync(folder);
  } finally {
    closeSync(folder);
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
