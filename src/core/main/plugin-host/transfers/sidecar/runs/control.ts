/** How the host talks to a sidecar that runs a declared transfer. */
import { randomUUID } from 'node:crypto';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import { PLUGIN_SIDECAR_DECLARED_TRANSFER_LIMITS } from '#contracts/plugin-api/sidecars/limits.ts';
import { PRIVATE_TRANSFER_CONTROLS } from '#contracts/plugin-api/sidecars/private-controls.ts';
import type { PluginSidecarTransferOperation } from '#contracts/plugin-api/sidecars/transfer-operations.ts';
import {
  SIDECAR_TRANSFER_STATUSES,
  type SidecarTransferStatus,
} from '#contracts/plugin-api/sidecars/transfer-protocol.ts';
import { isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  PLUGIN_SIDECAR_TRANSFER_TERMINAL_STATUSES,
  pluginSidecarTransferJobOf,
} from '#contracts/plugin-api/workers/sidecar-transfer.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { delay, systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import type { ServiceProcessManager } from '../../../runtime/sidecars/manager.ts';
import { sidecarEnvelopeOf } from '../answers.ts';
import type { PluginTransferBroker, TransferBindingHandle } from '../broker.ts';
import type { PluginTransferCreditServer } from '../credit-server.ts';
import { transferFault } from '../errors.ts';
import type { PluginSidecarTransferJobs } from '../jobs/jobs.ts';
import { CANCEL_GRACE_MS, CONTROL_TIMEOUT_MS, STATUS_INTERVAL_MS } from '../limits.ts';
import { PluginTransferDeadline } from './deadline.ts';

/**
 * Both directions extend this with fields of their own. startedAt is when the total time began,
 * which may be before the controls are built. Without a clock the system clock is used.
 */
export interface DeclaredRun {
  readonly window: Page;
  readonly processId: string;
  readonly pluginId: string;
  readonly operation: PluginSidecarTransferOperation;
  /** The frozen input. */
  readonly payload: Readonly<Record<string, unknown>>;
  readonly binding: TransferBindingHandle;
  readonly jobs: PluginSidecarTransferJobs;
  readonly transfer: string;
  readonly services: Pick<ServiceProcessManager, 'sidecarReady' | 'sidecarRequest' | 'sidecarCancel'>;
  readonly broker: PluginTransferBroker;
  readonly creditServer: PluginTransferCreditServer;
  readonly signal: AbortSignal;
  readonly startedAt: number;
  readonly onDispatchedEffect?: (pluginId: string) => void;
  readonly clock?: Clock;
}

/**
 * Looks at own keys only, so a status named like an inherited object member can't pass for a final
 * one.
 */
export function isFinalStatus({ status }: SidecarTransferStatus): boolean {
  return Object.hasOwn(PLUGIN_SIDECAR_TRANSFER_TERMINAL_STATUSES, status);
}

/**
 * A sidecar may leave a count out, but one that it sends has to be a whole number from 0 up.
 */
const optionalCount = (value: unknown): boolean => value === undefined || isWholeNumber(value, 0);

/** The whole value of a status answer. */
export function jobValue({ ok, body }: Pick<SidecarResponse, 'ok' | 'body'>): SidecarTransferStatus {
  // A failed response becomes a null envelope, so it ends at the same protocol error as a
  // malformed one.
  const envelope = ok ? sidecarEnvelopeOf(body) : null;
  const value = pluginSidecarTransferJobOf(envelope) && envelope?.['value'];
  if (isRecord(value)) {
    const { status, loaded, total, cleanupConfirmed } = value;
    // Only these four fields are checked. The receipt and the commit request pass through as they
    // came, so whoever uses them has to check them first, as RemoteStage.advance does.
    const isSound =
      (SIDECAR_TRANSFER_STATUSES as readonly unknown[]).includes(status) &&
      optionalCount(loaded) &&
      optionalCount(total) &&
      (cleanupConfirmed === undefined || typeof cleanupConfirmed === 'boolean');
    if (isSound) return value as unknown as SidecarTransferStatus;
  }
  throw transferFault('transfer_protocol_error');
}

/** Between two looks at the sidecar. A cancellation ends it at once. */
export async function pause(signal: AbortSignal, clock: Clock = systemClock): Promise<void> {
  try {
    // The signal makes the delay reject early, and the caller then gets 'revoked' with the
    // rejection as its cause.
    await delay(clock, STATUS_INTERVAL_MS, signal);
  } catch (cause) {
    throw transferFault('revoked', { cause });
  }
}

/** One declared transfer's conversation with its sidecar. */
export class DeclaredTransferControls {
  /**
   * The transfer loops feed it the bytes that the host counted. Requests here take their timeouts
   * from it, except those that clean up.
   */
  readonly deadline: PluginTransferDeadline;
  /** The sidecar's job, once it has named one. */
  jobId: string | undefined;
  /** Whether the sidecar may have begun. */
  isDispatched = false;
  readonly #run: DeclaredRun;

  constructor(run: DeclaredRun) {
    const { clock = systemClock, startedAt, operation } = run;
    const limits = PLUGIN_SIDECAR_DECLARED_TRANSFER_LIMITS;
    // The operation's own limits win, and a default fills in only for one that is left out.
    const { idleTimeoutMs = limits.idleTimeoutMs, totalTimeoutMs = limits.totalTimeoutMs } = operation;
    this.#run = run;
    // The two limits start at different moments. With 60,000 ms in total and 10,000 ms idle,
    // controls built 2,000 ms after startedAt go idle at 12,000 ms after it, while the total still
    // ends at 60,000 ms.
    this.deadline = new PluginTransferDeadline(clock, startedAt, idleTimeoutMs, totalTimeoutMs);
  }

  /** Calls the declared operation itself, with the credit URL in its payload. */
  async begin(url: string): Promise<SidecarTransferStatus> {
    const { operation, payload, binding, broker, signal, pluginId, onDispatchedEffect } = this.#run;
    // Getting the envelope waits for the sidecar to be ready. The URL goes in afterwards, under
    // the field of the byte slot.
    const body = binding.fill(await this.#envelope(operation.id, payload), { [operation.byteSlotId]: url });
    // The signal may have aborted during that wait. Stopping here leaves isDispatched false, so an
    // upload can still release its reserved stage.
    if (signal.aborted) throw transferFault('revoked');
    onDispatchedEffect?.(pluginId);
    // Set before the request goes out, because one that fails or times out may still have reached
    // the sidecar. From here on an upload has to cancel and clean up instead of just releasing.
    this.isDispatched = true;
    const response = await this.#send(body, this.deadline.requestTimeoutMs(CONTROL_TIMEOUT_MS), signal);
    const status = jobValue(response);
    // Kept before the broker is told, so that cancel can still name the job if that call throws.
    this.jobId = status.id;
    broker.started(binding.id, response);
    return status;
  }

  async status(): Promise<SidecarTransferStatus> {
    // Throws when the transfer has run out of time, so no further status is asked for.
    const timeoutMs = this.deadline.requestTimeoutMs(CONTROL_TIMEOUT_MS);
    return this.#status(PRIVATE_TRANSFER_CONTROLS.status, timeoutMs, this.#run.signal);
  }

  /** Throws once a request for bytes has ended the transfer: the sidecar can't go on, whatever it says. */
  assertBound(): void {
    const { broker, binding } = this.#run;
    // Any receipt counts here, whatever its outcome. The loops therefore look for a final status
    // first, and a transfer that ended well doesn't fail at this point.
    if (broker.receipt(binding.id)) throw broker.reasonOf(binding.id) ?? transferFault('transfer_closed');
  }

  /** The value of one control. */
  async control(operation: string, payload: object, timeoutMs?: number): Promise<Readonly<Record<string, unknown>>> {
    // A timeout of its own marks a cleanup call. It runs without the signal, which may already
    // have aborted, and its timeout isn't cut to what the deadline has left.
    const isCleanup = timeoutMs !== undefined;
    const response = await this.#send(
      await this.#envelope(operation, payload),
      timeoutMs ?? this.deadline.requestTimeoutMs(CONTROL_TIMEOUT_MS),
      isCleanup ? undefined : this.#run.signal,
    );
    const envelope = response.ok ? sidecarEnvelopeOf(response.body) : null;
    // Stricter than a good response alone: the envelope itself must say ok and carry a record.
    if (envelope?.['ok'] !== true || !isRecord(envelope['value'])) throw transferFault('transfer_protocol_error');
    return envelope['value'];
  }

  /** Asks the sidecar to end its job, and waits a while for how that ended. Undefined when nobody can tell. */
  async cancel(): Promise<SidecarTransferStatus | undefined> {
    const { clock = systemClock } = this.#run;
    // This bounds when another look may start, not the whole wait. A request begun just before the
    // end still has the full grace as its own timeout.
    const endsAt = clock.monotonic() + CANCEL_GRACE_MS;
    // Without a job id there is nothing that the sidecar could be asked to end.
    if (this.jobId === undefined) return undefined;
    try {
      // No signal is passed, since a cancel often follows an abort and #send would refuse at once.
      let status = await this.#status(PRIVATE_TRANSFER_CONTROLS.cancel, CANCEL_GRACE_MS);
      while (!isFinalStatus(status) && clock.monotonic() < endsAt) {
        await delay(clock, STATUS_INTERVAL_MS);
        status = await this.#status(PRIVATE_TRANSFER_CONTROLS.status, CANCEL_GRACE_MS);
      }
      return isFinalStatus(status) ? status : undefined;
    } catch {
      // A failed cancel is swallowed, so the caller goes on with the error that made it cancel.
      return undefined;
    }
  }

  async #status(operation: string, timeoutMs: number, signal?: AbortSignal): Promise<SidecarTransferStatus> {
    const { broker, processId } = this.#run;
    const response = await this.#send(await this.#envelope(operation, { id: this.jobId }), timeoutMs, signal);
    const status = jobValue(response);
    // An answer about another job is refused before the broker gets to see it.
    if (status.id !== this.jobId) throw transferFault('transfer_protocol_error');
    broker.observe(processId, response.body);
    return status;
  }

  async #envelope(operation: string, payload: object): Promise<string> {
    const { services, window, processId, pluginId } = this.#run;
    // Asked again for every message, so each one carries the protocol name and version that the
    // sidecar reports at that time.
    const ready = await services.sidecarReady(window, processId, pluginId);
    if (!ready.ok) throw transferFault('sidecar_unavailable');
    const protocol = { name: ready.protocol, version: ready.protocolVersion };
    return JSON.stringify({ version: 1, protocol, operation, correlationId: randomUUID(), payload });
  }

  async #send(body: string, timeoutMs: number, signal?: AbortSignal): Promise<SidecarResponse> {
    const { services, window, processId, pluginId } = this.#run;
    const requestId = randomUUID();
    // The request id ties this cancellation to the one request below and leaves others alone.
    const cancel = (): void => services.sidecarCancel(window, processId, pluginId, requestId);
    // A listener added to a signal that has already aborted never fires, so that case needs its
    // own check.
    if (signal?.aborted) throw transferFault('revoked');
    signal?.addEventListener('abort', cancel, { once: true });
    try {
      const request = { method: 'POST', body, timeoutMs } as const;
      // The await matters: without it the listener would be removed while the request is still
      // running, and its rejection would skip the catch.
      return await services.sidecarRequest(window, processId, pluginId, '/rpc', request, requestId);
    } catch (error) {
      // Also a request that ran into the transfer's own end of time.
      this.deadline.check();
      throw error;
    } finally {
      // The signal outlives the request. Left in place, a listener would pile up with each status
      // look, and a later abort would cancel requests long finished.
      signal?.removeEventListener('abort', cancel);
    }
  }
}
