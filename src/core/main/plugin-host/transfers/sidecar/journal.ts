import { rmSync } from 'node:fs';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { listOf, oneOf, optional, shape, text, wholeNumber, type Tested } from '#contracts/shared/records/shapes.ts';
import {
  PLUGIN_SIDECAR_TRANSFER_LIMITS,
  PLUGIN_SIDECAR_TRANSFER_OUTCOMES,
} from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import { SharedJournal } from '../../../filesystem/durable/shared-journal.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import type { ApplicationInstances } from '../../../workspace/instances.ts';
import type { TransferReceipt } from './contract.ts';
import { MAX_TRANSFER_JOURNAL_BYTES } from './limits.ts';
import { isTransferId } from './staging-path.ts';

const VERSION = 1;

/** A transfer that has not ended, or whose staging files could not be removed yet. */
const isOpenIntent = shape({
  bindingId: isTransferId,
  pluginId: text(0, 1024),
  staging: listOf(text(0, 64 * 1024), 0, PLUGIN_SIDECAR_TRANSFER_LIMITS.slots),
  instance: optional(text(0, 256)),
});
export type OpenTransferIntent = Tested<typeof isOpenIntent>;

const isReceipt = shape({
  bindingId: text(0, 256),
  outcome: oneOf(...PLUGIN_SIDECAR_TRANSFER_OUTCOMES),
  bytes: wholeNumber(),
  digest: optional(text(0, 128)),
});

export interface TransferJournalDocument {
  readonly open: readonly OpenTransferIntent[];
  /** The oldest first. */
  readonly receipts: readonly TransferReceipt[];
}

const EMPTY: TransferJournalDocument = Object.freeze({ open: [], receipts: [] });

/** A damaged journal counts as empty: what it listed are temporary files, and no transfer may fail for them. */
function parse(stored: string): TransferJournalDocument {
  let document: unknown;
  try {
    document = JSON.parse(stored);
  } catch {
    return EMPTY;
  }
  if (!isRecord(document) || document['version'] !== VERSION) return EMPTY;
  const rowsOf = (rows: unknown): readonly unknown[] => (Array.isArray(rows) ? rows : []);
  return {
    open: rowsOf(document['open']).filter(isOpenIntent),
    receipts: rowsOf(document['receipts']).filter(isReceipt).slice(-PLUGIN_SIDECAR_TRANSFER_LIMITS.receipts),
  };
}

/** The transfers of all processes of the profile. Each changes its own rows, and takes over those of dead ones. */
export class PluginTransferJournal {
  readonly #file: string;
  readonly #instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>;
  readonly #journal: SharedJournal<TransferJournalDocument>;

  constructor(file: string, instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>) {
    this.#file = file;
    this.#instances = instances;
    this.#journal = new SharedJournal({
      file,
      maxBytes: MAX_TRANSFER_JOURNAL_BYTES,
      mode: 0o600,
      empty: EMPTY,
      serialize: ({ open, receipts }) => JSON.stringify({ version: VERSION, open, receipts }),
      schema: { version: VERSION, storedVersion: () => null, parse },
    });
  }

  read(): TransferJournalDocument {
    try {
      return this.#journal.read();
    } catch {
      return EMPTY;
    }
  }

  /** Makes the open rows of dead processes this one's, and answers them. */
  takeAbandoned(): readonly OpenTransferIntent[] {
    let taken: readonly OpenTransferIntent[] = [];
    this.#change((current) => {
      taken = this.#instances.abandoned(current.open);
      if (taken.length === 0) return current;
      const own = taken.map((row) => this.#instances.claim(row));
      return { ...current, open: [...current.open.filter((row) => !taken.includes(row)), ...own] };
    });
    return taken;
  }

  /** Replaces this process's open rows, and adds receipts. */
  write(open: readonly OpenTransferIntent[], receipts: readonly TransferReceipt[]): void {
    const own = open.map((row) => this.#instances.claim(row));
    const { instance } = this.#instances.claim({});
    this.#change((current) => ({
      open: [...current.open.filter((row) => row.instance !== instance), ...own],
      receipts: [...current.receipts, ...receipts].slice(-PLUGIN_SIDECAR_TRANSFER_LIMITS.receipts),
    }));
  }

  #change(decide: (current: TransferJournalDocument) => TransferJournalDocument): void {
    try {
      this.#journal.change(decide);
    } catch (error) {
      // No text at all, or more than any journal holds.
      if (errorCode(error) !== 'document_unreadable') throw error;
      rmSync(this.#file, { force: true });
      this.#journal.change(decide);
    }
  }
}
