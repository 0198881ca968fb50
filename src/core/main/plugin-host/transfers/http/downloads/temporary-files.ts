/*
 * Keeps a list on the disk of the temporary files being written, so that a later process can
 * delete those of a dead one. Callers add a row before the file exists and remove it once the file
 * is gone, and `recover` works through the rows of abandoned instances. All of them go through one
 * shared journal, and a failure in `read`, `add` or `remove` comes out under a single error code.
 */
import { randomBytes } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { listOf, shape, text } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { SharedJournal } from '../../../../filesystem/durable/shared-journal.ts';
import type { ApplicationInstances } from '../../../../workspace/instances.ts';
import { HttpTransferError } from '../errors.ts';
import { MAX_TRANSFER_JOURNAL_BYTES } from '../limits.ts';

/** As `publishStaged` names its files. Nothing else is ever removed, whatever the journal says. */
const TEMPORARY_NAME = /^\..*\.[0-9a-f]{48}\.part$/s;
const VERSION = 1;

/**
 * 24 random bytes give the 48 hex digits that `TEMPORARY_NAME` asks for. If the two differed,
 * `recover` would drop the row and leave the file.
 */
export function temporaryDownloadName(): string {
  return `.download.${randomBytes(24).toString('hex')}.part`;
}

interface TemporaryFile {
  readonly file: string;
  readonly instance: string;
}

const isRows = listOf(shape({ file: text(1, 64 * 1024), instance: text(1, 256) }), 0, Infinity);

function unreadable(what: string, cause: unknown): HttpTransferError {
  return new HttpTransferError('http_transfer_journal_unreadable', `transfer accounting cannot be ${what}`, { cause });
}

/** The unfinished files of all downloads, each with the process that writes it, so that none outlives a crash. */
export class HttpTransferTempJournal {
  readonly #instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>;
  readonly #journal: SharedJournal<readonly TemporaryFile[]>;

  constructor(file: string, instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>) {
    this.#instances = instances;
    this.#journal = new SharedJournal<readonly TemporaryFile[]>({
      file,
      maxBytes: MAX_TRANSFER_JOURNAL_BYTES,
      mode: 0o600,
      empty: [],
      serialize: (temps) => JSON.stringify({ version: VERSION, temps }),
      schema: {
        version: VERSION,
        storedVersion(stored) {
          const document: unknown = JSON.parse(stored);
          const version = isRecord(document) ? document['version'] : null;
          return typeof version === 'number' ? version : null;
        },
        // Another version or a single malformed row gives null for the whole document, and never a
        // shortened list.
        parse(stored) {
          const document: unknown = JSON.parse(stored);
          const temps = isRecord(document) && document['version'] === VERSION ? document['temps'] : null;
          return isRows(temps) ? temps : null;
        },
      },
    });
  }

  read(): readonly string[] {
    try {
      return this.#journal.read().map(({ file }) => file);
    } catch (error) {
      throw unreadable('read', error);
    }
  }

  add(file: string): void {
    // `claim` marks the row as this process's own, by which `recover` later tells living writers
    // from dead ones.
    this.#change((rows) => [...rows, this.#instances.claim({ file })]);
  }

  remove(file: string): void {
    // Takes out the rows of that path whichever instance wrote them. A path that isn't listed
    // changes nothing.
    this.#change((rows) => rows.filter((row) => row.file !== file));
  }

  /** Removes what dead processes left. A file that can't be removed now stays listed. */
  async recover(): Promise<void> {
    for (const { file } of this.#instances.abandoned(this.#journal.read())) {
      const isOurs = TEMPORARY_NAME.test(path.basename(file));
      // `lstatSync` doesn't follow links, so a link or a folder with a fitting name is left alone.
      // A file that vanishes before `rm` is no error.
      if (isOurs && lstatSync(file, { throwIfNoEntry: false })?.isFile()) await rm(file, { force: true });
      // The row also goes when the file was missing or has a foreign name. A failing `rm` throws
      // before this, which keeps the row for a later run.
      this.remove(file);
    }
  }

  #change(decide: (rows: readonly TemporaryFile[]) => readonly TemporaryFile[]): void {
    try {
      this.#journal.change(decide);
    } catch (error) {
      throw unreadable('published', error);
    }
  }
}
