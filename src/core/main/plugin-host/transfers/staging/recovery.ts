/*
 * Settles uploads that the journal still lists as staged, over one of two routes: a running
 * sidecar that has opened the same connection, or a kept one that the host starts for the purpose.
 * Answered open calls feed the session map and set off aborts by themselves, while the other entry
 * points act on a single row at a person's request. An abort claims its attempt in the journal
 * before the call and settles the row only after a confirmed answer. The set of running transfers
 * admits one action per transfer, and the closed flag is checked again after waits.
 */
import { randomUUID } from 'node:crypto';
import { admittedPluginSidecarTransferById, pluginSidecars } from '#contracts/plugin-api/sidecars/declarations.ts';
import { S3_PRIVATE_TRANSFER_CONTROLS as CONTROLS } from '#contracts/plugin-api/sidecars/private-controls.ts';
import type {
  RemoteStagingReconciliation,
  RemoteStagingRetry,
  RemoteStagingRow,
  RemoteStagingStatus,
} from '#contracts/plugin-api/sidecars/transfer-jobs.ts';
import {
  S3_STAGING_PROTOCOL,
  type PluginSidecarTransferOperation,
} from '#contracts/plugin-api/sidecars/transfer-operations.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ServiceProcessManager } from '../../runtime/sidecars/manager.ts';
import { sidecarEnvelopeOf } from '../sidecar/answers.ts';
import { transferFault } from '../sidecar/errors.ts';
import { connectionSnapshot, openCoordinate } from './connection.ts';
import type {
  RemoteStagingAuditRow,
  RemoteStagingConnection,
  RemoteStagingJournalRow as Row,
  RemoteStagingMaterial,
  RemoteStagingObservation,
  RemoteStagingPinStore,
} from './contract.ts';
import type { PluginRemoteStagingJournal } from './journal.ts';
import {
  callRecoveryControl,
  type RecoveryLaunch,
  type RemoteStagingLauncher,
  type SidecarProcess,
} from './launcher.ts';
import { MAX_RECOVERY_ATTEMPTS } from './limits.ts';
import type { CleanupArtifact } from './pins.ts';

type SidecarServices = Pick<
  ServiceProcessManager,
  'isDeclaredSidecar' | 'sidecarReady' | 'sidecarRequest' | 'sidecarCancel'
>;

export interface RemoteStagingRecoveryPorts {
  readonly staging: PluginRemoteStagingJournal;
  /** Undefined while no sidecar has ever run. */
  readonly services: () => SidecarServices | undefined;
  /** Throws for a plugin that may not run. */
  readonly subjectFor: (pluginId: string) => { readonly installationId: string; readonly packageDigest: string };
  readonly manifestFor: (pluginId: string) => unknown;
  /** Without all four the host can start no sidecar by itself. */
  readonly pins?: RemoteStagingPinStore<CleanupArtifact>;
  readonly host?: Pick<RemoteStagingLauncher, 'run' | 'close'>;
  readonly pluginForInstallation?: (installationId: string) => string | null;
  /** `folder` is the project whose secret it is, if the package keeps it there. */
  readonly secretFor?: (pluginId: string, key: string, folder: string | null) => string | null;
  readonly projectOf: (window: Page) => string | null;
}

/** A sidecar that has opened a connection. */
interface Session extends SidecarProcess {
  readonly sidecarId: string;
  readonly connId: string;
  readonly openOperation: string;
}

/**
 * What a start by the host needs, apart from the window, which is added when the launch is made.
 */
interface LaunchTarget extends Omit<RecoveryLaunch, 'sender'> {
  readonly connection: RemoteStagingConnection;
}

/**
 * With 'unavailable' no abort was sent. With 'unknown' it stays open whether the stage still
 * exists.
 */
type Outcome = 'aborted' | 'unknown' | 'unavailable';

const OBSERVATIONS: readonly unknown[] = ['staged', 'committed', 'absent'];

function observationOf(answer: Readonly<Record<string, unknown>> | undefined): RemoteStagingObservation {
  const outcome = answer?.['outcome'];
  // A missing answer or an unfamiliar word becomes 'unknown', so a failed call can never pass for
  // 'absent'.
  return OBSERVATIONS.includes(outcome) ? (outcome as RemoteStagingObservation) : 'unknown';
}

function recoverableOperation(
  manifest: unknown,
  sidecarId: string,
  operationId: string,
): PluginSidecarTransferOperation | undefined {
  const operation = admittedPluginSidecarTransferById(manifest, sidecarId, operationId);
  // Downloads, and uploads with another staging protocol, are left out, since the controls used
  // here belong to this one.
  return operation?.direction === 'upload' && operation.stagingProtocol === S3_STAGING_PROTOCOL ? operation : undefined;
}

function controlPayload({ receipt, expected }: RemoteStagingMaterial): object {
  // Size and etag go together or not at all: expected bytes of 5 without an etag add nothing,
  // because spreading false yields no fields.
  const proof = expected?.etag !== undefined && { expectedBytes: expected.bytes, expectedEtag: expected.etag };
  return { ...receipt, ...proof };
}

/** Settles the uploads that an application which ended early has left staged: through a sidecar of the same package. */
export class PluginRemoteStagingRecovery {
  readonly #ports: RemoteStagingRecoveryPorts;
  /**
   * Transfers with an action under way, whether it began by itself or on request.
   */
  readonly #running = new Set<string>();
  /**
   * Requests under way over sessions, kept so that close can cancel them. Calls to a sidecar
   * started by the host are not listed; closing the launcher ends those.
   */
  readonly #requests = new Map<string, SidecarProcess>();
  /**
   * One entry per plugin, process and sidecar, holding the connection opened last. Entries of
   * ended processes remain until close, so each use has to check them again.
   */
  readonly #sessions = new Map<string, Session>();
  #isClosed = false;

  constructor(ports: RemoteStagingRecoveryPorts) {
    this.#ports = ports;
  }

  /** Told of every answered sidecar call. A sidecar that opens a connection cleans up behind its predecessor. */
  notice(window: Page, processId: string, pluginId: string, requestBody: unknown, responseBody: string): void {
    const opened = this.#isClosed ? undefined : openCoordinate(requestBody);
    // An open that the sidecar did not confirm gives no connection to clean up over.
    if (!opened || sidecarEnvelopeOf(responseBody)?.['ok'] !== true) return;
    // Looking up the subject throws for a plugin that may not run. That is logged here and does
    // not disturb the sidecar call being reported.
    try {
      const { installationId, packageDigest } = this.#ports.subjectFor(pluginId);
      const manifest = this.#ports.manifestFor(pluginId);
      for (const { id: sidecarId, operations = [] } of pluginSidecars(manifest)) {
        if (!this.#ports.services()?.isDeclaredSidecar(window, processId, pluginId, sidecarId)) continue;
        // Finds an upload whose recovery uses the very operation that was just called; other open
        // calls are ignored.
        const upload = operations
          .map(({ id }) => recoverableOperation(manifest, sidecarId, id))
          .find((operation) => operation?.recoveryOpenOperation === opened.operation);
        if (!upload) continue;
        const connection = connectionSnapshot(opened, upload.recoverySecrets, this.#ports.projectOf(window));
        // Noted for this process so that its own stages can later be settled by a sidecar that
        // must open the connection anew.
        if (connection) this.#ports.pins?.noteConnection(processId, opened.connId, connection);
        const { connId, operation: openOperation } = opened;
        const session = { window, processId, pluginId, sidecarId, connId, openOperation };
        // Opening another connection in the same sidecar replaces the session, and rows of the
        // earlier connection no longer fit it.
        this.#sessions.set([pluginId, processId, sidecarId].join(':'), session);
        for (const row of this.#ports.staging.reviewablePending()) {
          const { subject } = row;
          const isOwn = subject.installationId === installationId && subject.packageDigest === packageDigest;
          // Only rows waiting for cleanup are aborted unasked. One in 'commit-pending' may already
          // have been committed, so it is left for a reconciliation.
          if (row.state !== 'cleanup-pending' || !isOwn || !this.#fits(session, row) || this.#running.has(row.transfer))
            continue;
          // Not awaited, so several rows can be cleaned up side by side. The transfer is marked as
          // running before the first wait, and errors are caught inside, so no rejection escapes.
          void this.#exclusively(row.transfer, () => this.#abortThrough(session, row));
        }
      }
    } catch (error) {
      console.warn('[plugins] an opened connection could not be used to clean up:', error);
    }
  }

  list(window: Page): readonly RemoteStagingRow[] {
    return this.#ports.staging.reviewablePending().flatMap((row) => {
      const { transfer, subject, displayTarget, createdAt, state, recoveryAttempts = 0 } = row;
      // An empty list makes flatMap drop the row: a mere intent is not shown.
      if (state === 'intent') return [];
      const { installationId } = subject;
      const retryStatus = this.#retryStatus(row, window);
      const reconcileStatus = this.#reconcileStatus(row, window);
      return Object.freeze({
        transfer,
        installationId,
        displayTarget,
        createdAt,
        state,
        recoveryAttempts,
        retryStatus,
        reconcileStatus,
      });
    });
  }

  async retry(transfer: string, window: Page): Promise<RemoteStagingRetry> {
    const row = this.#row(transfer);
    if (!row) return 'unavailable';
    // Worked out afresh, since the status a person saw in the list may have passed by now.
    const status = this.#retryStatus(row, window);
    // The list tells a missing connection apart, but the answer to a retry has no such word.
    if (status === 'no-connection') return 'unavailable';
    if (status !== 'available' && status !== 'recovery-launch') return status;
    return await this.#exclusively(transfer, async () => {
      if (status === 'available') {
        const session = this.#session(row);
        return session ? await this.#abortThrough(session, row) : 'unavailable';
      }
      const target = this.#launchTarget(row, window);
      if (!target) return 'unavailable';
      return await this.#abortByHost(target, row, window);
    });
  }

  /** Only looks. */
  async reconcile(transfer: string, window: Page): Promise<RemoteStagingReconciliation> {
    const row = this.#row(transfer);
    if (!row) return 'unavailable';
    const status = this.#reconcileStatus(row, window);
    if (status === 'busy') return status;
    if (status !== 'available' && status !== 'recovery-launch') return 'unavailable';
    return await this.#exclusively(transfer, async () => {
      // Read once the transfer is reserved, so that no other recovery action changes the row
      // between reading and asking.
      const material = this.#ports.staging.recoveryMaterial(transfer, row.subject);
      if (!material) return 'unavailable';
      const payload = controlPayload(material);
      let observed: RemoteStagingObservation;
      // A session already holds the open connection, so the receipt and proof are enough. A
      // freshly started sidecar has none and is sent the configuration with its secrets as well.
      if (status === 'available') {
        const session = this.#session(row);
        if (!session) return 'unavailable';
        observed = observationOf(await this.#call(session, CONTROLS.reconcileRecorded, payload));
      } else {
        const target = this.#launchTarget(row, window);
        if (!target) return 'unavailable';
        const config = this.#configOf(target, window);
        const answer = await this.#ports.host?.run({ ...target, sender: window }, (call) =>
          call(CONTROLS.reconcileRecorded, { ...payload, config }),
        );
        observed = observationOf(answer);
      }
      // The journal decides what the observation means for the row. After close nothing more is
      // written to it.
      return this.#isClosed ? 'unavailable' : this.#ports.staging.reconcile(transfer, row.subject, observed);
    });
  }

  leave(transfer: string): RemoteStagingAuditRow {
    if (this.#isClosed) throw transferFault('staging_recovery_unavailable');
    // While an abort is under way the row must stay, because a confirmed abort still has to settle
    // it.
    if (this.#running.has(transfer)) throw transferFault('staging_recovery_busy');
    const row = this.#row(transfer);
    if (!row || row.state === 'intent') throw transferFault('staging_recovery_unavailable');
    return this.#ports.staging.leave(transfer, row.subject);
  }

  close(): void {
    // Set before the cancelling, so that answers which still arrive are dropped instead of being
    // written to the journal.
    this.#isClosed = true;
    this.#sessions.clear();
    for (const [requestId, { window, processId, pluginId }] of this.#requests) {
      this.#ports.services()?.sidecarCancel(window, processId, pluginId, requestId);
    }
    this.#requests.clear();
    this.#ports.host?.close();
  }

  /** Whatever fails on the way leaves the stage as it was, or unknown. */
  async #exclusively<Answer>(transfer: string, work: () => Promise<Answer>): Promise<Answer | 'busy' | 'unknown'> {
    // No wait lies between this check and the entry in the set, so two callers cannot both get
    // through.
    if (this.#running.has(transfer)) return 'busy';
    this.#running.add(transfer);
    try {
      return await work();
    } catch (error) {
      console.warn('[plugins] the recovery of a remote stage failed:', error);
      // The error may have come after an abort was sent, so nothing definite can be said about the
      // stage.
      return 'unknown';
    } finally {
      this.#running.delete(transfer);
    }
  }

  #row(transfer: string): Row | undefined {
    return this.#ports.staging.reviewablePending().find((row) => row.transfer === transfer);
  }

  /**
   * The order of the checks decides the answer: a row on its third attempt reads 'busy' while that
   * runs and 'exhausted' afterwards.
   */
  #retryStatus(row: Row, window: Page): RemoteStagingRow['retryStatus'] {
    if (this.#isClosed) return 'unavailable';
    if (this.#running.has(row.transfer)) return 'busy';
    if (row.state !== 'cleanup-pending') return 'not-abortable';
    // With a limit of 3, a row with 2 attempts may be tried again and one with 3 may not. A
    // missing count is zero.
    if ((row.recoveryAttempts ?? 0) >= MAX_RECOVERY_ATTEMPTS) return 'exhausted';
    return this.#way(row, window);
  }

  #reconcileStatus(row: Row, window: Page): RemoteStagingStatus {
    // Wider than for a retry: 'commit-pending' rows may be looked at too, and used-up attempts do
    // not matter, since looking costs none.
    if (this.#isClosed || (row.state !== 'cleanup-pending' && row.state !== 'commit-pending')) return 'unavailable';
    return this.#running.has(row.transfer) ? 'busy' : this.#way(row, window);
  }

  #way(row: Row, window: Page): 'available' | 'recovery-launch' | 'no-connection' {
    // A running sidecar is preferred; starting one is the fallback.
    if (this.#session(row)) return 'available';
    return this.#launchTarget(row, window) ? 'recovery-launch' : 'no-connection';
  }

  /** Whether the sidecar has opened the connection over which another one had staged this. */
  #fits({ processId, pluginId, sidecarId, connId, openOperation }: Session, { transfer, subject }: Row): boolean {
    // The process that staged the upload does not qualify; it has to be another process of the
    // same sidecar.
    if (subject.sidecarId !== sidecarId || subject.generation === processId) return false;
    const operation = recoverableOperation(this.#ports.manifestFor(pluginId), sidecarId, subject.operationId);
    if (operation?.recoveryOpenOperation !== openOperation) return false;
    // The connection id in the receipt must match as well, or the control would go over a
    // connection that never held this stage.
    return this.#ports.staging.receiptForRecovery(transfer, subject)?.connId === connId;
  }

  #session(row: Row): Session | undefined {
    if (row.state !== 'cleanup-pending' && row.state !== 'commit-pending') return undefined;
    return this.#sessions.values().find((session) => {
      // The plugin may have been switched off or updated since the session was noted, so its
      // package and process are checked each time. An error rules out this session alone, and the
      // search goes on.
      try {
        const { window, processId, pluginId, sidecarId } = session;
        const { installationId, packageDigest } = this.#ports.subjectFor(pluginId);
        return (
          installationId === row.subject.installationId &&
          packageDigest === row.subject.packageDigest &&
          this.#ports.services()?.isDeclaredSidecar(window, processId, pluginId, sidecarId) === true &&
          this.#fits(session, row)
        );
      } catch {
        return false;
      }
    });
  }

  #launchTarget({ transfer, subject }: Row, window: Page): LaunchTarget | undefined {
    const { pins, host, pluginForInstallation, secretFor, staging, subjectFor } = this.#ports;
    // A start needs all four optional ports and a window that still exists.
    if (!pins || !host || !pluginForInstallation || !secretFor || window.destroyed) return undefined;
    try {
      const { artifact: id, connection } = staging.recoveryMaterial(transfer, subject) ?? {};
      const pluginId = pluginForInstallation(subject.installationId);
      const artifact = id === undefined ? undefined : pins.open(id);
      // A missing artifact fails here too, as its sidecar id is then undefined and cannot equal
      // that of the row.
      if (!connection || pluginId === null || artifact?.pin.sidecarId !== subject.sidecarId) return undefined;
      const { installationId, packageDigest } = subjectFor(pluginId);
      if (installationId !== subject.installationId) return undefined;
      // Unlike a session, a start by the host may serve a row of an older package. The differing
      // digest is passed on, so that the kept authority is applied.
      return { pluginId, artifact, pinnedAuthority: packageDigest !== subject.packageDigest, connection };
    } catch {
      return undefined;
    }
  }

  #configOf({ pluginId, connection }: LaunchTarget, window: Page): object {
    // The fallback to the window's project holds only when no folder was recorded. A recorded null
    // stays null.
    const { config, secrets, folder = this.#ports.projectOf(window) } = connection;
    const secretOf = (key: string): string => this.#ports.secretFor?.(pluginId, key, folder) ?? '';
    const filled = Object.entries(secrets).map(([name, key]) => [name, secretOf(key)]);
    // The connection maps field names to secret keys. With config { region } and secrets {
    // password: 'k' }, the result has region and the secret stored under 'k' as password; on equal
    // names the secret wins.
    return { ...config, ...Object.fromEntries(filled) };
  }

  async #abortThrough(session: Session, { transfer, subject }: Row): Promise<Outcome> {
    const { window, processId, pluginId } = session;
    const ready = await this.#ports.services()?.sidecarReady(window, processId, pluginId);
    // Checked before the claim, so a sidecar that is not ready uses up no attempt.
    if (!ready?.ok || this.#isClosed) return 'unavailable';
    // Claimed before the call, so an attempt whose answer is lost still counts and the limit
    // holds.
    const receipt = this.#ports.staging.claimAbortAttempt(transfer, subject);
    const answer = await this.#call(session, CONTROLS.abortRecorded, receipt);
    // The row keeps its place in the journal here, with the attempt spent, since the abort was not
    // confirmed in time.
    if (answer?.['outcome'] !== 'aborted' || this.#isClosed) return 'unknown';
    this.#ports.staging.settle(transfer, subject);
    return 'aborted';
  }

  /** Looks first, which costs no attempt. */
  async #abortByHost(target: LaunchTarget, { transfer, subject }: Row, sender: Page): Promise<Outcome> {
    const { staging, host } = this.#ports;
    const material = staging.recoveryMaterial(transfer, subject);
    if (!material) return 'unavailable';
    const config = this.#configOf(target, sender);
    const outcome = await host?.run({ ...target, sender }, async (call): Promise<Outcome> => {
      const look = await call(CONTROLS.reconcileRecorded, { ...controlPayload(material), config });
      const observed = observationOf(look);
      if (this.#isClosed) return 'unavailable';
      // Nothing is left to abort, so the journal is told and no attempt is claimed.
      if (observed === 'absent') {
        return staging.reconcile(transfer, subject, 'absent') === 'aborted' ? 'aborted' : 'unknown';
      }
      // A committed upload or an unclear answer ends here, before an abort could be sent.
      if (observed !== 'staged') return 'unknown';
      const receipt = staging.claimAbortAttempt(transfer, subject);
      const answer = await call(CONTROLS.abortRecorded, { ...receipt, config });
      if (this.#isClosed || answer?.['outcome'] !== 'aborted') return 'unknown';
      staging.settle(transfer, subject);
      return 'aborted';
    });
    // The launcher answers undefined when no sidecar came up, which tells nothing about the stage.
    return outcome ?? 'unknown';
  }

  async #call(
    session: Session,
    operation: string,
    payload: object,
  ): Promise<Readonly<Record<string, unknown>> | undefined> {
    const services = this.#ports.services();
    if (!services || this.#isClosed) return undefined;
    // Made here rather than left to the default, because close needs the id to cancel the request.
    const requestId = randomUUID();
    this.#requests.set(requestId, session);
    try {
      const answer = await callRecoveryControl(services, session, operation, payload, requestId);
      // An answer that arrives after close counts as none, so callers do not act on it.
      return this.#isClosed ? undefined : answer;
    } finally {
      this.#requests.delete(requestId);
    }
  }
}
