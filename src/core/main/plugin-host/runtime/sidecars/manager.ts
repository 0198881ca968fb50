/** The one owner of every service process that plugins start, and the only way to their sidecars. */
import { randomBytes, randomUUID } from 'node:crypto';
import type { ServiceStartAnswer, SidecarReadiness, SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import type { SidecarRequest } from '#contracts/plugin-api/sidecars/requests.ts';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { sidecarError, type FillRequest } from './calls/proxy.ts';
import type { DeclaredSidecar, ServiceCaller, ServiceManagerPorts, ServiceOwner, ServiceRecord } from './contract.ts';
import { GatewayAttempts } from './gateway.ts';
import { sidecarFailure, SidecarHandshakeBroker } from './handshake.ts';
import { admitServiceProcess } from './launch/admission.ts';
import type { SidecarTarget } from './loopback.ts';
import { ServiceRedactionSet } from './output/redaction.ts';
import { ServiceRun } from './service-run.ts';

const MANAGER = 'main:service-manager';
/**
 * This path is answered by `relayNext` and not by an ordinary request.
 */
const RELAY_STREAM_PATH = '/__host/relay-next';
/**
 * Paths are compared whole, so `/relay/ping?x=1` is refused.
 */
const GATEWAY_PATHS = ['/relay/tools', '/relay/result', '/relay/ping'];
/**
 * Each entry holds the operation, the code and the message, in the order in which `#report` takes
 * them apart.
 */
const FAILURES = {
  stop: ['service.process.stop', 'service_stop_failed', 'Service process stop failed'],
  owner: ['service.owner.dispose', 'service_owner_cleanup_failed', 'Service owner cleanup failed'],
  manager: ['service.manager.dispose', 'service_manager_cleanup_failed', 'Service manager cleanup failed'],
} as const;

async function allOrAggregate(work: readonly Promise<unknown>[], message: string): Promise<void> {
  // Waits for all the work before it throws, so one failed stop does not hide others still
  // running. The set drops repeated reasons: a stop that is listed twice rejects with the same
  // error object and counts once.
  const failures = (await Promise.allSettled(work)).filter((outcome) => outcome.status === 'rejected');
  if (failures.length > 0) throw new AggregateError(new Set(failures.map(({ reason }): unknown => reason)), message);
}

/**
 * A record is in `#services` while its service counts as running, moves to `#stopping` when a stop
 * begins, and leaves that once its scope is disposed. Lookups by window and plugin see only the
 * first map, so a service being stopped is already unreachable for its plugin. Each record also
 * belongs to the owner of its window, whose end stops all of that owner's services.
 */
export class ServiceProcessManager {
  readonly gatewayAttempts = new GatewayAttempts();
  readonly #ports: ServiceManagerPorts;
  readonly #handshakes = new SidecarHandshakeBroker();
  readonly #owners = new Map<number, ServiceOwner>();
  readonly #services = new Map<string, ServiceRecord>();
  readonly #stopping = new Map<ServiceRecord, Promise<void>>();
  /**
   * Sets apart the scope names of successive owners of one window id.
   */
  #ownerGeneration = 0;
  #isDisposed = false;

  constructor(ports: ServiceManagerPorts) {
    this.#ports = ports;
  }

  get services(): ReadonlyMap<string, ServiceRecord> {
    return this.#services;
  }

  ownerFor(window: Page): ServiceOwner {
    const known = this.#owners.get(window.id);
    // A window id alone is not enough: another page object under the same id, or a disposed scope,
    // gets a new owner, and the old one's services are stopped.
    if (known?.sender === window && !known.scope.disposed) return known;
    if (known) void this.#beginOwnerDisposal(known, 'window-page-replaced');
    const scope = createResourceScope(`main:service-owner:${window.id}:${(this.#ownerGeneration += 1)}`);
    const owner: ServiceOwner = { sender: window, scope, ids: new Set() };
    this.#owners.set(window.id, owner);
    scope.own(this.#ports.watchWindowEnd(window, () => void this.#beginOwnerDisposal(owner, 'window-page-ended')));
    // A replaced owner may finish its disposal after its successor is registered, so it removes
    // the entry only if that is still its own.
    scope.own(() => this.#owners.get(window.id) === owner && this.#owners.delete(window.id));
    scope.own(() => {
      // Stops are begun with the newest service first, but none waits for another.
      const stops = [...owner.ids].toReversed().map((id) => this.stopService(id, {}, 'service-owner-disposed'));
      // `stopService` has already emptied `owner.ids`, so the second list is what covers stops
      // that were begun before this disposal.
      return allOrAggregate(
        [...stops, ...this.#stopsOf((record) => record.owner === owner)],
        'Service owner cleanup failed',
      );
    });
    return owner;
  }

  /** For a declared sidecar the command is its script. */
  async start(
    caller: ServiceCaller,
    command: string,
    args: readonly string[],
    launch: ServiceStartOptions,
    declared?: DeclaredSidecar,
  ): Promise<ServiceStartAnswer> {
    const { page, pluginId } = caller;
    const ports = this.#ports;
    // Admission comes before any secret is resolved, so a refused start reads none.
    const admission = admitServiceProcess(page, pluginId, launch, declared, ports, this.gatewayAttempts);
    if (admission.refusal) return admission.refusal;
    const secrets: [string, string][] = [];
    for (const [env, { key, scope }] of Object.entries(launch.envSecrets ?? {})) {
      const secret = await ports.resolveSecret(pluginId, key, scope);
      // An empty secret counts as missing. The answer names the variable, and nothing has been
      // registered yet that would need cleaning up.
      if (!secret) return { ok: false, code: 'secret_missing', env };
      secrets.push([env, secret]);
    }
    const program = launch.runAsNode ? command : await ports.locate(command);
    // The window or the manager may have gone during the awaits above. From here to the
    // registration there is no further await, so a disposal can't slip in between and miss the new
    // record.
    caller.assertCurrent();
    if (this.#isDisposed || page.destroyed) throw new Error('A window that is gone cannot start a service');

    const id = `service-${randomUUID()}`;
    const owner = this.ownerFor(page);
    // The gateway token is 32 random bytes written as 43 base64url characters, and the buffer
    // holds those characters rather than the raw bytes. It exists only when admission granted an
    // attempt gateway.
    const record: ServiceRecord = {
      id,
      owner,
      pluginId,
      command: program,
      args,
      launch,
      scope: createResourceScope(`main:${id}`),
      immediate: new AbortController(),
      redaction: new ServiceRedactionSet(),
      profile: admission.profile,
      declared,
      gatewayAttempt: launch.gatewayAttempt,
      gatewayToken: admission.attemptGateway ? Buffer.from(randomBytes(32).toString('base64url')) : undefined,
    };
    // Registered before the process starts, so that a stop or a window's end during the start
    // finds it.
    this.#services.set(id, record);
    owner.ids.add(id);
    const run = new ServiceRun(record, {
      ...ports,
      handshakes: this.#handshakes,
      stop: (reason) => this.stopService(id, {}, reason),
      disposeOwner: () => void this.#beginOwnerDisposal(owner, 'service-output-undeliverable'),
    });
    try {
      await run.start(args, launch, Object.fromEntries(secrets));
    } catch (error) {
      // The failed stop is already reported by then, so it is swallowed here and the caller gets
      // the error of the start itself.
      await this.#stopAndReport(record, true).catch(() => undefined);
      throw error;
    }
    return { id };
  }

  /** The record, when it is this window's and this plugin's and still runs. */
  owned(window: Page, id: string, pluginId: string): ServiceRecord | undefined {
    const record = this.#services.get(id);
    return record?.owner.sender === window && record.pluginId === pluginId ? record : undefined;
  }

  async stop(window: Page, id: string, pluginId: string): Promise<void> {
    const record = this.owned(window, id, pluginId);
    if (record) await this.#stopAndReport(record);
  }

  /** The record goes first, so that a stop is neither told as an exit nor counted as a crash. */
  stopService(id: string, { immediate = false } = {}, reason = 'service-stopped'): Promise<void> {
    // A service already being stopped is found too, so that a later immediate call can cut short a
    // gentle stop. An unknown id resolves at once, as does one whose stop has finished, even with
    // a failure.
    const record = this.#services.get(id) ?? this.#stopping.keys().find((one) => one.id === id);
    if (!record) return Promise.resolve();
    // The signal is raised before the disposal begins, so cleanup that looks at it sees it from
    // the start.
    if (immediate) record.immediate.abort();
    this.#services.delete(id);
    record.owner.ids.delete(id);
    // A stop under way is shared, so the scope is disposed once and all callers get the same
    // outcome.
    const stop =
      this.#stopping.get(record) ?? record.scope.dispose(reason).finally(() => this.#stopping.delete(record));
    this.#stopping.set(record, stop);
    return stop;
  }

  /** Never rejects: failures are reported. */
  async stopPlugin(window: Page, pluginId: string): Promise<void> {
    const isMeant = (record: ServiceRecord): boolean => record.owner.sender === window && record.pluginId === pluginId;
    this.gatewayAttempts.forget(window, pluginId);
    const stops = [...this.#services.values()].filter(isMeant).map((record) => this.#stopAndReport(record));
    // The second list adds stops that others began earlier. Those begun just above appear in both,
    // which does no harm.
    await Promise.allSettled([...stops, ...this.#stopsOf(isMeant)]);
  }

  async disposeWindow(window: Page): Promise<void> {
    const owner = this.#owners.get(window.id);
    this.gatewayAttempts.forget(window);
    // A stale page whose id now belongs to another page must not end that page's services.
    if (owner?.sender === window) await this.#beginOwnerDisposal(owner, 'window-page-ended');
  }

  async disposeAll(reason = 'service-manager-disposed'): Promise<void> {
    // Set first, so that a start still waiting for its secrets or its program fails at its own
    // check instead of registering a service.
    this.#isDisposed = true;
    const records = [...this.#services.values(), ...this.#stopping.keys()];
    // Stops under way are included so that they become immediate. Each call takes its id from the
    // owner at once, so the owners' cleanup below finds stops to wait for rather than begin.
    const stops = records.map(({ id }) => this.stopService(id, { immediate: true }, reason));
    const owners = Array.from(this.#owners.values(), ({ scope }) => scope.dispose(reason));
    await allOrAggregate([...stops, ...owners], 'Service process cleanup failed');
  }

  killAll(): void {
    // Nobody waits for this, so the failure has to be reported here.
    this.disposeAll('application-quit').catch((error: unknown) => this.#report(MANAGER, 'manager', error));
  }

  isDeclaredSidecar(window: Page, id: string, pluginId: string, sidecarId: string): boolean {
    return this.owned(window, id, pluginId)?.declared?.sidecarId === sidecarId;
  }

  /** Answers whether the service is theirs; `onEnd` then runs when it ends. */
  ownSidecarEffect(window: Page, id: string, pluginId: string, onEnd: () => unknown): boolean {
    return this.owned(window, id, pluginId)?.scope.own(() => onEnd()) !== undefined;
  }

  /** For the host's own use: it holds the token. */
  sidecarTarget(window: Page, id: string, pluginId: string, path: string): SidecarTarget | null {
    const record = this.owned(window, id, pluginId);
    // A gateway whose attempt is over gets no target, but unlike in `sidecarReady` it is not
    // stopped by this call.
    return record && !this.#hasLostAttempt(record) ? (record.sidecar?.target(path) ?? null) : null;
  }

  async sidecarReady(window: Page, id: string, pluginId: string): Promise<SidecarReadiness> {
    // Ownership is asked again after the wait, since the service may have been stopped meanwhile.
    // A failed handshake is answered first, so its reason is kept even when the record is gone.
    const outcome = await this.owned(window, id, pluginId)?.sidecarReady;
    if (outcome?.ok === false) return outcome;
    const record = this.owned(window, id, pluginId);
    if (!outcome || !record) return sidecarFailure('sidecar_unavailable', 'Sidecar is unavailable');
    if (this.#endsWithAttempt(record)) return sidecarFailure('gateway_attempt_refused', 'Attempt ended');
    const { protocol, protocolVersion, capabilities } = outcome.ref;
    const ready = { ok: true, protocol, protocolVersion, ...(capabilities && { capabilities }) } as const;
    // An ordinary sidecar's address is not disclosed to the plugin; only a gateway's `/mcp`
    // endpoint is.
    if (!record.gatewayAttempt) return ready;
    const endpointUrl = record.sidecar?.target('/mcp')?.url;
    return endpointUrl
      ? { ...ready, endpointUrl }
      : sidecarFailure('sidecar_unavailable', 'Attempt endpoint unavailable');
  }

  async sidecarRequest(
    window: Page,
    id: string,
    pluginId: string,
    path: string,
    request: SidecarRequest,
    requestId: string,
    fill?: FillRequest,
  ): Promise<SidecarResponse> {
    const record = this.owned(window, id, pluginId);
    if (!record?.sidecar) throw sidecarError('sidecar_unavailable');
    if (this.#endsWithAttempt(record)) throw sidecarError('gateway_attempt_refused');
    if (path === RELAY_STREAM_PATH) {
      // The relay needs an attempt, the method GET and no body, so for an ordinary sidecar this
      // path is refused.
      const mayRelay = record.gatewayAttempt && request.method === 'GET' && request.body === undefined;
      if (!mayRelay) throw sidecarError('sidecar_stream_refused');
      return await record.sidecar.relayNext(requestId);
    }
    // Beyond the relay a gateway takes only POST on the listed paths: a GET of `/relay/ping` is
    // refused. A sidecar without an attempt skips this check.
    if (record.gatewayAttempt && (request.method !== 'POST' || !GATEWAY_PATHS.includes(path))) {
      throw sidecarError('sidecar_gateway_path_refused');
    }
    return await record.sidecar.request(requestId, path, request, fill);
  }

  sidecarCancel(window: Page, id: string, pluginId: string, requestId: string): void {
    this.owned(window, id, pluginId)?.sidecar?.cancel(requestId);
  }

  #hasLostAttempt({ owner, pluginId, gatewayAttempt }: ServiceRecord): boolean {
    // A service that was started without an attempt has none to lose.
    return gatewayAttempt !== undefined && !this.gatewayAttempts.live(owner.sender, pluginId, gatewayAttempt);
  }

  /** Stops a gateway whose attempt is over, and says so. */
  #endsWithAttempt(record: ServiceRecord): boolean {
    const isOver = this.#hasLostAttempt(record);
    // The stop is not awaited, so the caller can refuse at once, yet the record has left
    // `#services` before this returns. The rejection is already reported and is caught only so
    // that it does not go unhandled.
    if (isOver) this.#stopAndReport(record, true, 'gateway-attempt-ended').catch(() => undefined);
    return isOver;
  }

  #stopsOf(isMeant: (record: ServiceRecord) => boolean): Promise<void>[] {
    return [...this.#stopping].filter(([record]) => isMeant(record)).map(([, stop]) => stop);
  }

  async #stopAndReport({ id, scope }: ServiceRecord, immediate = false, reason?: string): Promise<void> {
    try {
      await this.stopService(id, { immediate }, reason);
    } catch (error) {
      this.#report(scope.ownerId, 'stop', error);
      // Thrown again after the report, so that a caller awaiting the stop learns of the failure,
      // while others may drop it.
      throw error;
    }
  }

  #beginOwnerDisposal({ scope }: ServiceOwner, reason: string): Promise<void> {
    // The promise resolves even after a failure, which lets callers leave it unawaited.
    return scope.dispose(reason).catch((error: unknown) => this.#report(scope.ownerId, 'owner', error));
  }

  #report(ownerId: string, kind: keyof typeof FAILURES, error: unknown): void {
    const [operationId, code, message] = FAILURES[kind];
    this.#ports.reportFailure({ ownerId, operationId, code, message, error });
  }
}
