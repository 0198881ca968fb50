/** A plugin's network tunnels. Their refs have no closer: whoever gives a generation its port disposes it with it. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { PluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import { resolveNativeEntityBindings } from './native-output.ts';

/**
 * Minting, resolving, releasing and closing all pass this one kind, so they have to keep agreeing
 * on it.
 */
const KIND = 'NetworkTunnelRef';
const NO_DELEGATED_ROUTE = 'delegated_effect_not_bound: no delegated tunnel route here';

/** Knows a tunnel by the handle of its ref. Each start answers the first snapshot. */
export interface WorkerTunnelPort {
  /**
   * The handle is minted before the port hears of the tunnel, so `close` can already name a start
   * that is still pending.
   */
  start(handle: string, request: PluginTunnelRequest): Promise<unknown>;
  /**
   * Optional like `startService`: on a port without it, a start that holds a token fails and its
   * ref is closed again.
   */
  startDelegated?(handle: string, request: PluginTunnelRequest, token: unknown): Promise<unknown>;
  startService?(handle: string, request: PluginTunnelRequest, proof: unknown): Promise<unknown>;
  snapshot(handle: string): unknown;
  watch(handle: string, observedRevision: number): unknown;
  stop(handle: string): unknown;
  close(handle: string): unknown;
  delegatedEndpoint?(handle: string, consumerPluginId: string): Promise<SidecarEndpoint>;
  /**
   * Compared with the consumer's id. Null, undefined or a missing method matches no consumer.
   */
  delegatedTo?(handle: string): string | null | undefined;
}

/** What pays for a tunnel that a provider opens for its consumer, in the place of a gesture of its own. */
export interface TunnelDelegationPort {
  /**
   * A truthy answer picks the service route, and `take` isn't asked at all.
   */
  takeService(invocation: string | undefined): unknown;
  take(request: PluginTunnelRequest, invocation: string | undefined): unknown;
  recordStart(token: unknown, handle: string): void;
}

export interface TunnelTokenStore<Token> {
  /** May answer what closes the token again. */
  open(token: Token, invocation: string): (() => void) | void;
  startedFor(token: Token): string | null | undefined;
}

export interface TunnelCall {
  readonly registry: PluginRefRegistry;
  readonly port: WorkerTunnelPort;
  /**
   * Needed only for a start with neither proof nor token. Without it such a start fails with
   * `action_context_required`.
   */
  readonly spend?: (() => void) | undefined;
  readonly delegated?: TunnelDelegationPort | undefined;
  readonly invocation?: string | undefined;
  /** Of a start: nobody waits for the tunnel any longer. */
  readonly signal?: AbortSignal | undefined;
}

/**
 * Resolves the bindings, asks for a proof or a token, mints the ref and then starts by exactly one
 * route: service, delegated or the plugin's own. Whatever throws before the mint leaves no ref
 * behind, and whatever throws after it closes the ref.
 */
export async function startWorkerTunnel(
  { registry, port, spend, delegated, invocation, signal }: TunnelCall,
  given: PluginTunnelRequest,
): Promise<{ readonly tunnel: PluginRef; readonly snapshot: unknown }> {
  const bindings = resolveNativeEntityBindings(registry, given.bindings) as PluginTunnelRequest['bindings'];
  const request = { ...given, ...(bindings && { bindings }) };
  const proof = delegated?.takeService(invocation);
  const token = proof ? undefined : delegated?.take(request, invocation);
  // The payload is null because the port keeps the tunnel's state under the handle. The plugin
  // gets only the handle and revision.
  const { handle, dto } = registry.mint(KIND, (handle, revision) => ({ dto: { handle, revision }, payload: null }));
  async function start(): Promise<unknown> {
    if (proof) {
      if (!port.startService) throw new Error('delegated_effect_not_bound: no native service tunnel route');
      return port.startService(handle, request, proof);
    }
    if (token) {
      if (!port.startDelegated) throw new Error(NO_DELEGATED_ROUTE);
      // Awaited here, so that a delegated start that fails is never recorded under its token.
      const snapshot = await port.startDelegated(handle, request, token);
      delegated?.recordStart(token, handle);
      return snapshot;
    }
    if (!spend) throw new Error('action_context_required');
    // Spent directly before the port is called, after the check above, so a start without a route
    // costs nothing.
    spend();
    return port.start(handle, request);
  }
  // It also ends a start that still waits for the person.
  const abandon = (): void => void endQuietly(() => port.close(handle));
  signal?.addEventListener('abort', abandon, { once: true });
  try {
    const snapshot = await start();
    // An abort during the start has closed the tunnel, even if the port still answered a snapshot.
    // Throwing keeps a ref to it from going out.
    signal?.throwIfAborted();
    return { tunnel: dto, snapshot };
  } catch (error) {
    registry.close(KIND, handle);
    throw error;
  } finally {
    // Once the start has settled, a later abort must not close a tunnel that the plugin already
    // holds.
    signal?.removeEventListener('abort', abandon);
  }
}

export async function workerTunnelOperation(
  method: 'snapshot' | 'watch' | 'stop' | 'close',
  { registry, port }: TunnelCall,
  ref: PluginRef,
  observedRevision = 0,
): Promise<unknown> {
  if (method === 'close') {
    // The ref goes first, so it's gone even when the port then fails to close. Without a record
    // the port isn't touched, and the answer is null all the same.
    const record = registry.release(KIND, ref);
    if (record) await port.close(record.handle);
    return null;
  }
  // Resolving keeps the ref, so a stopped tunnel can still be asked for a snapshot and closed
  // later.
  const { handle } = registry.resolve(KIND, ref);
  return method === 'watch' ? port.watch(handle, observedRevision) : port[method](handle);
}

/** How a consumer takes over a tunnel that this generation has opened for it. A claim answers the way to its endpoint. */
export function createWorkerDelegatedTunnelPort<Token>(
  registry: PluginRefRegistry,
  tunnels: () => WorkerTunnelPort | undefined,
  tokens: TunnelTokenStore<Token>,
) {
  // Answers null both when the port has no delegated endpoints and when the tunnel belongs to
  // another consumer. The port is looked up afresh for each claim.
  function endpointFor(handle: string, consumerPluginId: string): (() => Promise<SidecarEndpoint>) | null {
    const port = tunnels();
    if (!port?.delegatedEndpoint || port.delegatedTo?.(handle) !== consumerPluginId) return null;
    // Bound to keep the port as `this`. The endpoint itself is asked for only when the claimer
    // calls the function.
    return port.delegatedEndpoint.bind(port, handle, consumerPluginId);
  }
  return {
    open: (token: Token, invocation: string): (() => void) | void => tokens.open(token, invocation),
    claim(ref: unknown, consumerPluginId: string): () => Promise<SidecarEndpoint> {
      const { handle } = registry.resolve(KIND, ref);
      // Checked apart from `endpointFor`, whose null would otherwise report a missing route as a
      // missing permission.
      if (!tunnels()?.delegatedEndpoint) throw new Error(NO_DELEGATED_ROUTE);
      const endpoint = endpointFor(handle, consumerPluginId);
      if (!endpoint) throw new Error('delegated_effect_not_permitted: that tunnel was not opened for this consumer');
      return endpoint;
    },
    // Claims by token instead of by ref, and answers null where `claim` throws.
    claimStarted(token: Token, consumerPluginId: string): (() => Promise<SidecarEndpoint>) | null {
      const handle = tokens.startedFor(token);
      return handle ? endpointFor(handle, consumerPluginId) : null;
    },
    // Does nothing for a token that has started no tunnel. Otherwise the ref is closed before the
    // port, so it's gone while the port is still closing.
    async abandon(token: Token): Promise<void> {
      const handle = tokens.startedFor(token);
      if (!handle) return;
      registry.close(KIND, handle);
      await tunnels()?.close(handle);
    },
  };
}
