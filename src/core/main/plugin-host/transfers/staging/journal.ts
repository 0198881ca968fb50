/*
 * Keeps one row per upload in a journal file that several processes share. A row starts as
 * 'intent', becomes 'cleanup-pending' when its receipt is sealed, 'commit-pending' before
 * completion, and disappears once settled. Changes run through #change, which reinterprets the
 * intents of dead processes, applies the decision, checks the byte budget, and then lets the pin
 * store drop artifacts that no row names. Reads and changes pass through #guarded, which turns
 * foreign errors into the journal's own faults. The vault seals what recovery needs, so the file
 * shows just the outline of a row.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  isRemoteStagingReceipt,
  type RemoteStagingExpectation,
  type RemoteStagingReceipt,
} from '#contracts/plugin-api/sidecars/transfer-protocol.ts';
import { isSha256Digest } from '#contracts/shared/ai-tasks/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { distinct, listOf, optional, shape, oneOf, type Tested } from '#contracts/shared/records/shapes.ts';
import type { Vault } from '#contracts/shared/shell/index.ts';
import { SharedJournal } from '../../../filesystem/durable/shared-journal.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import type { ApplicationInstances } from '../../../workspace/instances.ts';
import { transferFault } from '../sidecar/errors.ts';
import {
  isRemoteStagingAuditRow,
  isRemoteStagingJournalRow,
  type RemoteStagingAuditRow,
  type RemoteStagingJournalRow as Row,
  type RemoteStagingMaterial,
  type RemoteStagingObservation,
  type RemoteStagingPinStore,
  type RemoteStagingSubject,
} from './contract.ts';
import * as limits from './limits.ts';
import { assertStagingVault, openStagingMaterial, sealStagingMaterial } from './sealing.ts';

const VERSION = 1;

/**
 * The document is accepted or refused as a whole: one malformed row, or two rows with the same
 * transfer, make it unreadable.
 */
const isDocument = shape({
  version: oneOf(VERSION),
  rows: distinct(listOf(isRemoteStagingJournalRow, 0, limits.MAX_STAGING_ROWS), ({ transfer }) => transfer),
  audit: optional(listOf(isRemoteStagingAuditRow, 0, limits.MAX_STAGING_AUDIT_ROWS)),
});
type Document = Tested<typeof isDocument>;

const EMPTY: Document = Object.freeze({ version: VERSION, rows: [], audit: [] });

export interface RemoteStagingJournalOptions {
  readonly storage: Vault;
  readonly instances: Pick<ApplicationInstances, 'claim' | 'abandoned'>;
  readonly now?: () => number;
  readonly pins?: RemoteStagingPinStore | undefined;
}

/**
 * The multipart uploads that sidecars have open on storage services. Each step that could leave one behind is on the
 * disk before the sidecar may take it. What a dead process has left is reviewable: it can be aborted, looked up or left.
 */
export class PluginRemoteStagingJournal {
  readonly #storage: Vault;
  readonly #instances: RemoteStagingJournalOptions['instances'];
  readonly #now: () => number;
  readonly #pins: RemoteStagingPinStore | undefined;
  readonly #journal: SharedJournal<Document>;
  /**
   * Installations that are being updated or removed. The set is in memory, so a hold counts for
   * this journal object and ends with the process.
   */
  readonly #held = new Set<string>();
  /**
   * Tells a file that could not be read from one that was read and made no sense; #guarded answers
   * differently for the two.
   */
  #isUnreadable = false;
  #isClosed = false;

  constructor(file: string, { storage, instances, now = Date.now, pins }: RemoteStagingJournalOptions) {
    this.#storage = storage;
    this.#instances = instances;
    this.#now = now;
    this.#pins = pins;
    this.#journal = new SharedJournal<Document>({
      file,
      maxBytes: limits.MAX_STAGING_JOURNAL_BYTES,
      mode: 0o600,
      empty: EMPTY,
      onReadError: () => (this.#isUnreadable = true),
      serialize: ({ rows, audit = [] }) => JSON.stringify({ version: VERSION, rows, audit }),
      schema: {
        version: VERSION,
        // Looks at the version before the rest is checked, so that a newer document can be told
        // from a damaged one. A version that is no number gives null.
        storedVersion(stored) {
          const version: unknown = (JSON.parse(stored) as { version?: unknown } | null)?.version;
          return typeof version === 'number' ? version : null;
        },
        parse(stored) {
          const document: unknown = JSON.parse(stored);
          return isDocument(document) ? document : null;
        },
      },
    });
  }

  /** At the start: says what dead processes have left, and drops the sidecars that nothing needs any more. */
  load(): void {
    // The empty decision is enough, because #change itself marks the lost intents and sweeps the
    // pins.
    this.#change((current) => current);
  }

  reserve(input: {
    readonly transfer: string;
    readonly subject: RemoteStagingSubject;
    readonly inputDigest: string;
    readonly displayTarget: string;
  }): void {
    const { transfer, subject, inputDigest, displayTarget } = input;
    const { installationId } = subject;
    if (this.#held.has(installationId)) throw transferFault('staging_installation_mutating');
    // Asked before the row is written: without the vault the receipt could not be sealed later,
    // and the upload would be open with nothing to abort it by.
    assertStagingVault(this.#storage);
    this.#change((current) => {
      const { rows } = current;
      if (rows.some((row) => row.transfer === transfer)) throw transferFault('staging_intent_duplicate');
      if (!isSha256Digest(inputDigest) || utf8Length(displayTarget) > limits.MAX_DISPLAY_TARGET_BYTES) {
        throw transferFault('staging_intent_invalid');
      }
      const own = rows.filter((row) => row.subject.installationId === installationId);
      if (own.length >= limits.MAX_STAGING_ROWS_PER_INSTALLATION || rows.length >= limits.MAX_STAGING_ROWS) {
        throw transferFault('staging_intent_capacity');
      }
      // Pinned inside the change, so that a sweep by another process cannot fall between the pin
      // and its row. Without an artifact the row is still written; it just cannot be carried
      // through an update once it has a receipt.
      const artifact = noneOnFailure(() => this.#pins?.pinFor(subject.generation));
      const row = this.#instances.claim({
        transfer,
        subject,
        inputDigest,
        displayTarget,
        createdAt: this.#now(),
        state: 'intent' as const,
        ...(artifact !== undefined && { artifact }),
      });
      // The finished row is tested against the schema that reading uses. A bad one let through
      // here would make the entire document unreadable next time.
      if (!isRemoteStagingJournalRow(row)) throw transferFault('staging_intent_invalid');
      return { ...current, rows: [...rows, row] };
    });
  }

  /** Before the sidecar hears that it may send parts. */
  recordReceipt(transfer: string, subject: RemoteStagingSubject, receipt: RemoteStagingReceipt): void {
    this.#replace(transfer, subject, (row) => {
      if (row.sealedReceipt !== undefined) {
        // Returning the same row object tells #replace that nothing changed. Both sides are spread
        // into plain objects because the strict comparison also looks at prototypes.
        if (isDeepStrictEqual({ ...this.#open(row)?.receipt }, { ...receipt })) return row;
        throw transferFault('staging_receipt_changed');
      }
      if (!isRemoteStagingReceipt(receipt)) throw transferFault('staging_receipt_invalid');
      const { inputDigest, artifact } = row;
      // Taken now, while the connection is known, and sealed with the receipt, so that a later
      // process can connect the same way. If it cannot be had, the receipt is recorded without it.
      const connection = noneOnFailure(() => this.#pins?.connectionFor(subject.generation, receipt.connId));
      const sealedReceipt = sealStagingMaterial(this.#storage, {
        transfer,
        subject: row.subject,
        inputDigest,
        receipt,
        ...(artifact !== undefined && { artifact }),
        ...(connection && { connection }),
      });
      return { ...row, sealedReceipt, state: 'cleanup-pending', recoveryAttempts: 0 };
    });
  }

  /** Before the sidecar may complete the upload. What that will produce proves it later, should nobody see the end. */
  markCommitPending(
    transfer: string,
    subject: RemoteStagingSubject,
    uploadId: string,
    expected?: RemoteStagingExpectation,
  ): void {
    this.#replace(transfer, subject, (row) => {
      const material = this.#open(row);
      // Material that is missing has no upload id and fails here too, so a commit is not announced
      // without a receipt.
      if (material?.receipt.uploadId !== uploadId) throw transferFault('staging_receipt_invalid');
      // A repeat leaves the seal alone, even if it brings another expectation than the first call.
      if (row.state === 'commit-pending') return row;
      if (row.state !== 'cleanup-pending') throw transferFault('staging_commit_invalid');
      // Without an expectation the earlier seal stays. Such a row can be completed, but reconcile
      // cannot confirm it later, since that takes an expected etag.
      const sealed = expected && {
        sealedReceipt: sealStagingMaterial(this.#storage, { ...material, expected }),
      };
      return { ...row, ...sealed, state: 'commit-pending' };
    });
  }

  /** The stage is gone. */
  settle(transfer: string, subject: RemoteStagingSubject): void {
    this.#replace(transfer, subject, () => null);
  }

  /** Its sidecar was never asked. */
  releaseUndispatched(transfer: string, subject: RemoteStagingSubject): void {
    this.#replace(transfer, subject, (row) => {
      // Once a receipt was recorded an upload exists, and the row may no longer vanish as if
      // nothing had been asked.
      if (row.state !== 'intent') throw transferFault('staging_commit_invalid');
      return null;
    });
  }

  /** What dead processes have left. */
  reviewablePending(): readonly Row[] {
    // #read has already turned the intents of dead processes into 'cleanup-unresolved', so that is
    // how they are listed.
    return this.#instances.abandoned(this.#read().rows);
  }

  audit(): readonly RemoteStagingAuditRow[] {
    return this.#read().audit ?? [];
  }

  receiptForRecovery(transfer: string, subject: RemoteStagingSubject): RemoteStagingReceipt | undefined {
    return this.recoveryMaterial(transfer, subject)?.receipt;
  }

  /** Never leaves the host. */
  recoveryMaterial(transfer: string, subject: RemoteStagingSubject): RemoteStagingMaterial | undefined {
    return this.#open(rowOf(this.#read(), transfer, subject));
  }

  /** Before the abort is sent. */
  claimAbortAttempt(transfer: string, subject: RemoteStagingSubject): RemoteStagingReceipt {
    let receipt: RemoteStagingReceipt | undefined;
    this.#replace(transfer, subject, (row) => {
      if (row.state !== 'cleanup-pending') throw transferFault('staging_recovery_not_abortable');
      // Opened before the counter is touched, so a receipt that cannot be opened costs no attempt.
      receipt = this.#open(row)?.receipt;
      if (!receipt) throw transferFault('staging_receipt_invalid');
      const { recoveryAttempts = 0 } = row;
      if (recoveryAttempts >= limits.MAX_RECOVERY_ATTEMPTS) throw transferFault('staging_recovery_exhausted');
      // The count is in the journal before the caller gets the receipt. A crash right after the
      // abort was sent therefore still counts, and endless restarts cannot retry forever.
      return { ...row, recoveryAttempts: recoveryAttempts + 1 };
    });
    // Set whenever this line is reached: #replace either ran the decision to its end or threw.
    return receipt!;
  }

  /** Believes an observation only as far as it proves something. */
  reconcile(
    transfer: string,
    subject: RemoteStagingSubject,
    observed: RemoteStagingObservation,
  ): 'staged' | 'committed' | 'aborted' | 'unknown' {
    let answer: 'staged' | 'committed' | 'aborted' | 'unknown' = 'unknown';
    this.#replace(transfer, subject, (row) => {
      const isPending = row.state === 'cleanup-pending' || row.state === 'commit-pending';
      // A row whose process is alive is refused, because that process may still move it on, and so
      // is an unresolved one, which has no receipt to look up.
      if (!isPending || !this.#isReviewable(row)) throw transferFault('staging_recovery_not_reviewable');
      if (observed === 'staged') {
        if (row.state === 'cleanup-pending') {
          answer = 'staged';
          return row;
        }
        // A completion that is still under way there could win after this look.
        if (!this.#pins || this.#pins.isLive(subject.generation)) return row;
        answer = 'staged';
        // Back to the state in which an abort may be claimed. The attempts already used are kept.
        return { ...row, state: 'cleanup-pending' };
      }
      // The commit must have been permitted and an etag expected. A 'committed' seen for a row
      // that is still 'cleanup-pending' fits nothing the host allowed and proves nothing.
      const isCommitted =
        observed === 'committed' && row.state === 'commit-pending' && this.#open(row)?.expected?.etag !== undefined;
      // The host never let such a one commit, so its stage can only have been aborted.
      const isAborted = observed === 'absent' && row.state === 'cleanup-pending';
      // Whatever proves neither end, 'unknown' included, keeps the row for another look.
      if (!isCommitted && !isAborted) return row;
      answer = isCommitted ? 'committed' : 'aborted';
      return null;
    });
    return answer;
  }

  /** The person's decision. The stage itself stays where it is. */
  leave(transfer: string, subject: RemoteStagingSubject): RemoteStagingAuditRow {
    let left: RemoteStagingAuditRow | undefined;
    this.#change((current) => {
      const row = rowOf(current, transfer, subject);
      const { displayTarget, state: priorState, recoveryAttempts = 0 } = row;
      // Read through #change, the intent of a dead process is already unresolved. One that still
      // says 'intent' belongs to a living process and is not for a person to give up.
      if (priorState === 'intent' || !this.#isReviewable(row)) throw transferFault('staging_leave_not_reviewable');
      left = Object.freeze({
        code: 'remote-staging-left',
        transfer,
        installationId: subject.installationId,
        displayTarget,
        priorState,
        recoveryAttempts,
        leftAt: this.#now(),
      });
      // The newest entries are kept and the oldest fall out: with a limit of 3, a fourth entry
      // pushes out the first. The row goes and its entry comes in the same change, so a crash
      // cannot lose both.
      const audit = [...(current.audit ?? []), left].slice(-limits.MAX_STAGING_AUDIT_ROWS);
      return { ...current, rows: current.rows.filter((one) => one !== row), audit };
    });
    return left!;
  }

  /** Throws while the package is needed to clean up behind it. Answers what releases the hold. */
  holdInstallationMutation(
    installationId: string | null,
    { kind, packageDigest }: { readonly kind: 'update' | 'uninstall'; readonly packageDigest?: string | undefined },
  ): () => void {
    if (!installationId || this.#held.has(installationId)) throw transferFault('staging_installation_mutating');
    const { rows } = this.#read();
    const own = rows.filter((row) => row.subject.installationId === installationId);
    // An uninstall never carries rows over, nor does an update that does not name its package.
    const mayCarry = kind === 'update' && packageDigest !== undefined && this.#mayCarry(own, rows, packageDigest);
    // An installation without rows passes whatever is planned for it.
    if (own.length > 0 && !mayCarry) throw transferFault('staging_cleanup_pending');
    this.#held.add(installationId);
    // Makes the release work once. A second call must not lift a hold that somebody else has taken
    // on the same installation since.
    let isHeld = true;
    return () => {
      if (isHeld) this.#held.delete(installationId);
      isHeld = false;
    };
  }

  close(): void {
    this.#isClosed = true;
  }

  /**
   * Whether an update may go ahead with rows still open. It has to bring the same package, the
   * rows must belong to dead processes, and those with a receipt need a pinned sidecar that still
   * verifies.
   */
  #mayCarry(own: readonly Row[], all: readonly Row[], packageDigest: string): boolean {
    const pins = this.#pins;
    // Counts the different artifacts of all installations, since they share one limit. Three rows
    // with artifacts A, A and none count as one.
    const artifacts = new Set(all.flatMap(({ artifact }) => artifact ?? []));
    if (!pins || artifacts.size > limits.MAX_RETAINED_ARTIFACTS) return false;
    return own.every(({ state, subject, artifact, ...row }) => {
      if (state === 'intent' || subject.packageDigest !== packageDigest) return false;
      if (!this.#isReviewable(row)) return false;
      // An unresolved row has no receipt, so no sidecar could clean up behind it and none has to
      // be kept.
      return state === 'cleanup-unresolved' || (artifact !== undefined && pins.verify(artifact));
    });
  }

  /**
   * Asks about a single row by way of a list of one: a result that is not empty means that its
   * process is dead.
   */
  #isReviewable({ instance }: Pick<Row, 'instance'>): boolean {
    return this.#instances.abandoned([{ ...(instance !== undefined && { instance }) }]).length > 0;
  }

  #open(row: Row): RemoteStagingMaterial | undefined {
    return openStagingMaterial(this.#storage, row);
  }

  /** Nobody can tell whether the sidecar of a dead process had got as far as to make a stage. */
  #withUnresolved(current: Document): Document {
    const lost = this.#instances.abandoned(current.rows.filter(({ state }) => state === 'intent'));
    // The same object goes back when nothing was lost. #change compares by identity and would
    // otherwise check the budget for a document that did not change.
    if (lost.length === 0) return current;
    // The rows are matched as objects, so this relies on `abandoned` handing back the very rows it
    // was given.
    const rows = current.rows.map((row) =>
      lost.includes(row) ? { ...row, state: 'cleanup-unresolved' as const } : row,
    );
    return { ...current, rows };
  }

  #read(): Document {
    // The reinterpretation is for the reader alone; the file gets it with the next change.
    return this.#guarded(() => this.#withUnresolved(this.#journal.read()));
  }

  /** Null removes the row. */
  #replace(transfer: string, subject: RemoteStagingSubject, decide: (row: Row) => Row | null): void {
    this.#change((current) => {
      const row = rowOf(current, transfer, subject);
      const next = decide(row);
      // A decision that returns its row unchanged must not produce a new document.
      if (next === row) return current;
      // flatMap replaces and removes in one pass: a row takes the place of the old one, and null
      // becomes an empty list, which leaves nothing. The order of the others stays.
      return { ...current, rows: current.rows.flatMap((one) => (one === row ? (next ?? []) : one)) };
    });
  }

  #change(decide: (current: Document) => Document): void {
    this.#guarded(() => {
      this.#journal.change((stored) => {
        // Decides on the document as it is stored at this moment and not on an earlier read, so
        // changes by other processes are taken into account.
        const next = decide(this.#withUnresolved(stored));
        // An untouched document is not measured, so a journal that is already over the limit can
        // still be loaded.
        if (next !== stored) assertBudget(next.rows);
        return next;
      });
      if (!this.#pins) return;
      // Under the lease: another process may just be keeping a sidecar for a row that it is about to write.
      this.#journal.change((stored) => {
        // Collects the artifacts of every row, whichever process or installation it belongs to; a
        // sidecar left out here would be dropped while somebody still needs it.
        this.#pins?.sweep(new Set(stored.rows.flatMap(({ artifact }) => artifact ?? [])));
        return stored;
      });
    });
  }

  #guarded<Answer>(work: () => Answer): Answer {
    if (this.#isClosed) throw transferFault('staging_journal_unavailable');
    // Reset for each call, or one failed read would make a later damaged document look merely
    // unavailable.
    this.#isUnreadable = false;
    try {
      return work();
    } catch (cause) {
      const code = errorCode(cause) ?? '';
      // The journal's own refusals, such as a duplicate or an exhausted row, pass through with
      // their code; the other errors are narrowed down to two.
      if (code.startsWith('staging_')) throw cause;
      // A newer document counts as corrupt, and so does one that was read but not understood. If
      // reading itself failed, the content may be fine and the journal is just unavailable.
      const isCorrupt = code === 'document_future_schema' || (code === 'document_unreadable' && !this.#isUnreadable);
      throw transferFault(isCorrupt ? 'staging_journal_corrupt' : 'staging_journal_unavailable', { cause });
    }
  }
}

/**
 * For pins and connections, which make recovery easier but must not stop an upload from being
 * recorded.
 */
function noneOnFailure<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

function rowOf({ rows }: Document, transfer: string, subject: RemoteStagingSubject): Row {
  const row = rows.find((one) => one.transfer === transfer);
  // The subject must match in every field, the generation included. A wrong one gets the same
  // answer as a missing row.
  if (!row || !isDeepStrictEqual({ ...row.subject }, { ...subject })) throw transferFault('staging_row_unknown');
  return row;
}

function assertBudget(rows: readonly Row[]): void {
  const used = new Map<string, number>();
  let all = 0;
  for (const row of rows) {
    const { installationId } = row.subject;
    // Measured as JSON in UTF-8 bytes, not in characters, because the limits are about the size on
    // the disk.
    const bytes = utf8Length(JSON.stringify(row));
    all += bytes;
    used.set(installationId, (used.get(installationId) ?? 0) + bytes);
  }
  // Rows of 300 and 500 bytes for one installation and 400 for another give 800 and 400 against
  // the limit of each, and 1200 against the common one. Going over either refuses the change.
  const isOver = used.values().some((bytes) => bytes > limits.MAX_STAGING_ROW_BYTES_PER_INSTALLATION);
  if (isOver || all > limits.MAX_STAGING_ROW_BYTES) throw transferFault('staging_intent_capacity');
}
