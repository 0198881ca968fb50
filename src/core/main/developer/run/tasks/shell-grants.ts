import path from 'node:path';
import { atomicWriteTextFile } from '../../../filesystem/durable/atomic-write.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';

const GRANTS_FILE = 'task-shell-grants.json';
/** Whoever loses a grant is only asked again. */
const MAX_GRANTS = 256;
const MAX_GRANTS_FILE_BYTES = 32_768;

/** The shell tasks that the person has allowed, each known by its digest alone. */
export class TaskShellGrants {
  readonly #file: string;
  /** The oldest first. */
  #grants: readonly string[];
  #writing: Promise<unknown> = Promise.resolve();

  constructor(userDataDirectory: string) {
    this.#file = path.join(userDataDirectory, GRANTS_FILE);
    this.#grants = readGrants(this.#file);
  }

  has(semantics: string): boolean {
    return this.#grants.includes(semantics);
  }

  /** The grant holds only once it is stored. */
  remember(semantics: string): Promise<void> {
    const written = this.#writing.then(async () => {
      const grants = [...this.#grants.filter((each) => each !== semantics), semantics].slice(-MAX_GRANTS);
      await atomicWriteTextFile(this.#file, JSON.stringify(grants), { mode: 0o600 });
      this.#grants = grants;
    });
    this.#writing = written.catch(() => undefined);
    return written;
  }
}

/** A file with any fault allows nothing. */
function readGrants(file: string): readonly string[] {
  try {
    const grants: unknown = JSON.parse(readRegularFileBoundedSync(file, MAX_GRANTS_FILE_BYTES).toString('utf8'));
    const isGrant = (each: unknown): each is string => typeof each === 'string' && /^[0-9a-f]{64}$/.test(each);
    return Array.isArray(grants) && grants.length <= MAX_GRANTS && grants.every(isGrant) ? grants : [];
  } catch {
    return [];
  }
}
