/** The tunnels of one plugin generation. The host holds them; here is only whose they are. */
import type { SidecarEndpoint } from '#contracts/plugin-api/sidecars/network-endpoints.ts';
import type { PluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import type { PluginTunnelSnapshot } from '#contracts/plugin-api/tunnels/snapshot.ts';
import type { TunnelServiceProof } from '#contracts/plugin-api/services/control-requests.ts';
import { endQuietly } from '../../api/facades/contract.ts';
import { PLUGIN_NOT_RUNNING } from '../worker-link.ts';
import type { WorkerBridgeOptions } from './process-bridge.ts';
import type { DelegatedTunnelToken } from './services/delegated-tunnels.ts';
import type { WorkerTunnelPort } from './tunnels.ts';

/**
 * Passes tunnel calls to the host under the plugin's principal and remembers which handles are
 * open. The three ways to start share #open, which records the handle; closing it or a failed
 * start removes it. After dispose no further tunnel can be opened.
 */
export class WorkerTunnelBridge implements WorkerTunnelPort {
  readonly #api: WorkerBridgeOptions['api'];
  readonly #principal: WorkerBridgeOptions['principal'];
  /** The consumer of each, or null for the plugin's own. */
  readonly #tunnels = new Map<string, string | null>();
  #disposed = false;

  constructor({ api, principal }: WorkerBridgeOptions) {
    this.#api = api;
    this.#principal = principal;
  }

  capacityHolds(): readonly string[] {
    // One entry stands for any number of tunnels: three open ones still give a single 'handle'.
    return this.#tunnels.size > 0 ? ['handle'] : [];
  }

  start(handle: string, request: PluginTunnelRequest): Promise<PluginTunnelSnapshot> {
    return this.#open(handle, null, () => this.#api.pluginTunnelStart(this.#principal, handle, request));
  }

  startDelegated(handle: string, request: PluginTunnelRequest, token: unknown): Promise<PluginTunnelSnapshot> {
    const { consumerPluginId, delegation } = token as DelegatedTunnelToken;
    // The consumer is recorded with the handle, so that delegatedTo can name it later.
    return this.#open(handle, consumerPluginId, () =>
      this.#api.pluginTunnelStartDelegated(this.#principal, handle, request, delegation),
    );
  }

  /** The host knows the consumer, and gives it the endpoint itself. */
  startService(handle: string, request: PluginTunnelRequest, proof: unknown): Promise<PluginTunnelSnapshot> {
    return this.#open(handle, null, () =>
      this.#api.pluginTunnelStartService(this.#principal, handle, request, proof as TunnelServiceProof),
    );
  }

  snapshot(handle: string): Promise<PluginTunnelSnapshot> {
    return this.#api.pluginTunnelSnapshot(this.#principal, handle);
  }

  watch(handle: string, observedRevision: number): Promise<PluginTunnelSnapshot> {
    return this.#api.pluginTunnelWatch(this.#principal, handle, observedRevision);
  }

  /**
   * A stopped tunnel stays in the map and still counts as a capacity hold until it is closed.
   */
  stop(handle: string): Promise<PluginTunnelSnapshot> {
    return this.#api.pluginTunnelStop(this.#principal, handle);
  }

  async close(handle: string): Promise<void> {
    // The handle is forgotten before the host answers, so it no longer counts even if the host's
    // close fails.
    this.#tunnels.delete(handle);
    await this.#api.pluginTunnelClose(this.#principal, handle);
  }

  delegatedTo(handle: string): string | null {
    // Null means either the plugin's own tunnel or a handle that isn't recorded here; the two
    // can't be told apart by this answer.
    return this.#tunnels.get(handle) ?? null;
  }

  delegatedEndpoint(handle: string, consumerPluginId: string): Promise<SidecarEndpoint> {
    return this.#api.pluginTunnelEndpoint(this.#principal, handle, consumerPluginId);
  }

  dispose(): void {
    // Set before the closing begins, so #open refuses whatever comes after. Each close deletes its
    // handle during the loop, which a Map allows without skipping the remaining keys.
    this.#disposed = true;
    for (const handle of this.#tunnels.keys()) void endQuietly(() => this.close(handle));
  }

  async #open(
    handle: string,
    consumerId: string | null,
    start: () => Promise<PluginTunnelSnapshot>,
  ): Promise<PluginTunnelSnapshot> {
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    // Recorded before the host is asked, so a dispose during the start closes this tunnel too, and
    // delegatedTo already knows its consumer.
    this.#tunnels.set(handle, consumerId);
    try {
      return await start();
    } catch (error) {
      // A start that failed must not go on counting as a held tunnel. The error itself is passed
      // on unchanged.
      this.#tunnels.delete(handle);
      throw error;
    }
  }
}
