/** A declared upload. One that is staged remotely moves on only when the journal has recorded the step before. */
import { S3_PRIVATE_TRANSFER_CONTROLS as STAGING } from '#contracts/plugin-api/sidecars/private-controls.ts';
import {
  isRemoteStagingReceipt,
  type RemoteStagingReceipt,
  type SidecarTransferStatus,
} from '#contracts/plugin-api/sidecars/transfer-protocol.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { RemoteStagingSubject } from '../../staging/contract.ts';
import type { PluginRemoteStagingJournal } from '../../staging/journal.ts';
import { transferFault } from '../errors.ts';
import { CANCEL_GRACE_MS } from '../limits.ts';
import { type DeclaredRun, DeclaredTransferControls, isFinalStatus, pause } from './control.ts';

/**
 * Without the two staging fields the upload runs the same loop, but no step of it is recorded or
 * waited for.
 */
export interface DeclaredUploadRun extends DeclaredRun {
  /** Both of an upload that is staged remotely. */
  readonly staging?: PluginRemoteStagingJournal;
  readonly subject?: RemoteStagingSubject;
}

/** Reports and answers the bytes that the sidecar has fetched. */
export function progress(run: DeclaredRun, { status }: Pick<SidecarTransferStatus, 'status'>, atLeast = 0): number {
  const { broker, binding, jobs, transfer, operation } = run;
  const receipt = broker.receipt(binding.id);
  const served = broker.sourceProgress(binding.id, operation.byteSlotId);
  // A completed receipt has the last word. Otherwise the count never falls: with 300 served and
  // atLeast 500 the answer is 500, which keeps the deadline from refusing a smaller number.
  const transferredBytes = receipt?.outcome === 'completed' ? receipt.bytes : Math.max(served, atLeast);
  const isDone = status === 'done';
  jobs.report(transfer, {
    state: isDone ? 'committing' : 'transferring',
    phase: isDone ? 'remote-commit' : 'remote-transfer',
    transferredBytes,
  });
  return transferredBytes;
}

/** Where a remotely staged upload stands. */
class RemoteStage {
  /**
   * Set only after the journal has recorded it, so its presence means that the stage can be found
   * again.
   */
  receipt: RemoteStagingReceipt | undefined;
  /**
   * Once true, the remote file may exist whatever happens next, so clean no longer tries to abort.
   */
  isCommitPermitted = false;
  readonly #run: DeclaredUploadRun;
  readonly #controls: DeclaredTransferControls;
  readonly #journal: PluginRemoteStagingJournal;
  readonly #subject: RemoteStagingSubject;

  constructor(
    run: DeclaredUploadRun,
    controls: DeclaredTransferControls,
    journal: PluginRemoteStagingJournal,
    subject: RemoteStagingSubject,
  ) {
    this.#run = run;
    this.#controls = controls;
    this.#journal = journal;
    this.#subject = subject;
  }

  /** Records what the sidecar waits for, then lets it go on. */
  async advance({ id, receipt, commit }: SidecarTransferStatus, servedBytes: number): Promise<void> {
    const { transfer, binding } = this.#run;
    // Only the first receipt counts, though later statuses may repeat it. One status may bring the
    // receipt and the commit request together, and then both steps run in this call.
    if (receipt !== undefined && !this.receipt) {
      if (!isRemoteStagingReceipt(receipt)) throw transferFault('transfer_protocol_error');
      // Recorded before it is acknowledged. If the journal throws, the sidecar never gets leave to
      // go on with a stage that nobody wrote down.
      this.#journal.recordReceipt(transfer, this.#subject, receipt);
      this.receipt = receipt;
      await this.#controls.control(STAGING.acknowledgeReceipt, { id, uploadId: receipt.uploadId });
    }
    if (commit === undefined || this.isCommitPermitted) return;
    // A commit needs a recorded receipt and the whole source. With a source of 1,000 bytes and 900
    // served it is refused.
    if (!this.receipt || !isRecord(commit) || servedBytes !== binding.sourceBytes)
      throw transferFault('transfer_protocol_error');
    const { etag } = commit;
    const expected = { bytes: servedBytes, ...(typeof etag === 'string' && { etag }) };
    this.#journal.markCommitPending(transfer, this.#subject, this.receipt.uploadId, expected);
    // Set before the request, because a permission whose answer got lost may still have led to a
    // commit.
    this.isCommitPermitted = true;
    await this.#controls.control(STAGING.permitCommit, { id, uploadId: this.receipt.uploadId });
  }

  settle(): void {
    this.#journal.settle(this.#run.transfer, this.#subject);
  }

  release(): void {
    this.#journal.releaseUndispatched(this.#run.transfer, this.#subject);
  }

  /** Removes the stage while its sidecar still runs. Answers the code of what is left. */
  async clean(isConfirmed: boolean): Promise<string | undefined> {
    // The order matters: a permitted commit can't be taken back, and without a receipt there is no
    // upload to name. Only what remains is worth an abort.
    if (!isConfirmed) {
      if (this.isCommitPermitted) return 'remote_commit_unknown';
      if (!this.receipt) return 'cleanup_unresolved';
      const answer = await this.#controls
        .control(STAGING.abortRecorded, this.receipt, CANCEL_GRACE_MS)
        .catch(() => undefined);
      // A failed request and any other outcome are treated alike, and the journal entry stays
      // unsettled.
      if (answer?.['outcome'] !== 'aborted') return 'cleanup_pending';
    }
    this.settle();
    return undefined;
  }
}

export async function runDeclaredUpload(run: DeclaredUploadRun): Promise<void> {
  const { binding, broker, jobs, transfer, operation, signal, creditServer, staging, subject, clock } = run;
  const field = operation.byteSlotId;
  const controls = new DeclaredTransferControls(run);
  const stage = staging && subject && new RemoteStage(run, controls, staging, subject);
  let served = 0;
  let last: SidecarTransferStatus | undefined;
  try {
    jobs.report(transfer, { state: 'preparing', phase: 'verifying-source' });
    binding.verify();
    last = await controls.begin(await creditServer.expose(binding.id, field));
    // Source credits open only after the sidecar has answered with a job that is still going.
    if (!isFinalStatus(last)) broker.enableSourceCredits(binding.id, field);
    for (;;) {
      served = progress(run, last, served);
      controls.deadline.observe(served);
      // Comes before assertBound, which would throw for a job that ended well and has its receipt.
      if (isFinalStatus(last)) break;
      controls.assertBound();
      // Comes before the pause, since the sidecar may be waiting for this very permission.
      await stage?.advance(last, served);
      await pause(signal, clock);
      last = await controls.status();
    }
    if (last.status !== 'done') throw broker.reasonOf(binding.id) ?? transferFault('transfer_failed');
  } catch (error) {
    // Picks up bytes served since the last look, before the binding is settled. failureOf compares
    // this count with the size of the source.
    served = Math.max(served, broker.sourceProgress(binding.id, field));
    if (!controls.isDispatched) {
      // Nothing has reached the sidecar, so the reservation can go without any cleanup. Dispose
      // won't do it, as the work has already begun.
      stage?.release();
      throw error;
    }
    // When the cancel learns nothing, the last known status stays.
    if (!last || !isFinalStatus(last)) last = (await controls.cancel()) ?? last;
    broker.settle(binding.id, signal.aborted ? 'cancelled' : 'failed');
    // The job may turn out to be done after all. Then the error is dropped and the checks below
    // decide, as for an upload without trouble.
    if (last?.status !== 'done') throw await failureOf(run, stage, last, served, error);
  }
  // Without the whole source nobody knows what has been committed.
  const isWhole = broker.receipt(binding.id)?.outcome === 'completed';
  // A staged upload that says done without having been permitted to commit isn't believed either.
  if (!isWhole || (stage && !stage.isCommitPermitted)) throw transferFault('remote_commit_unknown');
  stage?.settle();
  jobs.setOutput(transfer, { result: last.result ?? null });
}

async function failureOf(
  { binding }: DeclaredUploadRun,
  stage: RemoteStage | undefined,
  last: SidecarTransferStatus | undefined,
  served: number,
  error: unknown,
): Promise<unknown> {
  // Only a final status with an explicit true counts. A missing flag means unconfirmed.
  const isConfirmed = last !== undefined && isFinalStatus(last) && last.cleanupConfirmed === true;
  // Without a stage the byte count decides. Of 1,000 bytes with nothing confirmed, 1,000 served
  // may have been committed and give 'remote_commit_unknown', while 600 served keep the original
  // error.
  const left = stage
    ? await stage.clean(isConfirmed)
    : !isConfirmed && served === binding.sourceBytes
      ? 'remote_commit_unknown'
      : undefined;
  return left === undefined ? error : transferFault(left, { cause: error });
}
