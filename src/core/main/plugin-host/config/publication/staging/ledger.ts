/** Which files of a directory the host has written there, so that it never touches anybody else's. */
import { createHash } from 'node:crypto';
import path from 'node:path';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { listOf, recordOf, textLike } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { SharedJournal } from '../../../../filesystem/durable/shared-journal.ts';

export const OWNED_FILES_LEDGER_LIMITS = Object.freeze({ roots: 256, pathsPerRoot: 256, digestsPerPath: 8 });
const MAX_LEDGER_BYTES = 16 * 1024 * 1024;
const LEDGER_VERSION = 1;

export type OwnedFilePaths = Readonly<Record<string, readonly string[]>>;
type Roots = Readonly<Record<string, OwnedFilePaths>>;

export interface OwnedFilesLedgerDocument {
  readonly schemaVersion: typeof LEDGER_VERSION;
  readonly roots: Roots;
}

const isRootKey = textLike(/^[0-9a-f]{64}$/, 64);
/** Relative, and without a segment that leads anywhere else. */
export const isOwnedFilePath = textLike(/^(?!.*(?:^|\/)\.{0,2}(?:\/|$))[^\\\p{Cc}]+$/u, 1024);

const isPaths = recordOf(
  isOwnedFilePath,
  listOf(isSha256Digest, 1, OWNED_FILES_LEDGER_LIMITS.digestsPerPath),
  OWNED_FILES_LEDGER_LIMITS.pathsPerRoot,
);
const isRoots = recordOf(isRootKey, isPaths, OWNED_FILES_LEDGER_LIMITS.roots);

export function ownedDirectoryKey(installationId: string, coordinate: string, directory: string): string {
  return createHash('sha256').update([installationId, coordinate, directory].join('\0')).digest('hex');
}

export function parseLedger(text: string): OwnedFilesLedgerDocument | null {
  try {
    const ledger: unknown = JSON.parse(text);
    if (!isRecord(ledger) || ledger['schemaVersion'] !== LEDGER_VERSION || !isRoots(ledger['roots'])) return null;
    return { schemaVersion: LEDGER_VERSION, roots: ledger['roots'] };
  } catch {
    return null;
  }
}

/** All processes of a profile share it, so nothing of it is kept in memory. Its methods throw when it can't be read. */
export class OwnedFilesLedger {
  readonly #journal: SharedJournal<Roots>;

  constructor(directory: string) {
    this.#journal = new SharedJournal<Roots>({
      file: path.join(directory, 'plugin-config-owned-files.json'),
      maxBytes: MAX_LEDGER_BYTES,
      mode: 0o600,
      empty: {},
      schema: { version: LEDGER_VERSION, parse: (text) => parseLedger(text)?.roots ?? null },
      serialize: (roots) => `${JSON.stringify({ schemaVersion: LEDGER_VERSION, roots }, null, 2)}\n`,
    });
  }

  paths(key: string): OwnedFilePaths {
    return this.#journal.read()[key] ?? {};
  }

  /** Before a file is written: from now on either text is known as the host's own. */
  expect(key: string, file: string, digest: string): void {
    this.#change(key, file, (digests) => [digest, ...digests.filter((known) => known !== digest)]);
  }

  /** The one text that the file has for certain, or null when it is gone. */
  settle(key: string, file: string, digest: string | null): void {
    this.#change(key, file, () => (digest === null ? [] : [digest]));
  }

  #change(key: string, file: string, decide: (digests: readonly string[]) => readonly string[]): void {
    this.#journal.change((roots) => {
      const { [file]: digests = [], ...others } = roots[key] ?? {};
      const next = decide(digests).slice(0, OWNED_FILES_LEDGER_LIMITS.digestsPerPath);
      if (next.length === digests.length && next.every((digest, index) => digest === digests[index])) return roots;
      const paths = next.length > 0 ? { ...others, [file]: next } : others;
      const { [key]: _root, ...otherRoots } = roots;
      return Object.keys(paths).length > 0 ? { ...otherRoots, [key]: paths } : otherRoots;
    });
  }
}
