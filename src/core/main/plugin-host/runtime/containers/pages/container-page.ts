/*
 * Runs one container from the creation of its page to its end. The constructor registers the
 * origin, hands the loader one end of a channel and loads the document; the loader's first frame
 * must then prove that it got the bootstrap. The state only moves forward, from starting to
 * running to ended or straight to ended, and the other methods decide by it what is still
 * possible. Each way to end runs the same cleanup once, but only a loss that nobody asked for is
 * told to the listeners.
 */
import {
  PLUGIN_CONTAINER_BOOTSTRAP,
  type PluginContainerBootstrap,
} from '#contracts/plugin-api/workers/container-bootstrap.ts';
import { isPluginContainerLoaderToMain } from '#contracts/plugin-api/workers/container-messages.ts';
import { mintPluginContainerClaim } from '#contracts/plugin-api/workers/container.ts';
import { PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import type { HiddenPage, Port, Session, Shell } from '#contracts/shared/shell/index.ts';
import {
  type PluginContainerAssetSources,
  PluginContainerOriginAssets,
  type PluginSessionModules,
} from '../assets/origin-assets.ts';
import { containerSession, type PluginContainerAuthority, type PluginContainerSession } from './container-session.ts';
import { createPluginContentsRetirement, type PluginContentsRetirement } from './contents-retirement.ts';
import type { PluginContainerFacts, PluginContainerProcess, PluginContainerSpawnSpec } from './contract.ts';
import { pluginContainerDevToolsAllowed, pluginContainerWebPreferences } from './page-settings.ts';

/** Developer tools on one container. */
export interface PluginContainerInspection {
  allows(address: string, requester: number): boolean;
  open(): void;
  dispose(): void;
}

export interface PluginContainerDevelopment {
  inspectionAllowed(pluginId: string, packaged: boolean): boolean;
  /**
   * `current` turns false once the container has ended. After a null answer nothing is kept, so a
   * later `inspect` asks again.
   */
  createInspection(page: HiddenPage, session: Session, current: () => boolean): PluginContainerInspection | null;
}

export interface PluginContainerPagePorts extends PluginContainerAssetSources {
  readonly shell: Pick<Shell, 'info' | 'session' | 'createPage' | 'channel'>;
  /** The built loader: one plain script, which gets a `PluginContainerBootstrap`. */
  readonly loader: string;
  /** Absent outside a development session. */
  readonly development?: PluginContainerDevelopment | undefined;
}

/** One container: a hidden page with its origin and the port to its loader. It starts when it is made. */
export class PluginContainerPage implements PluginContainerProcess {
  readonly page: HiddenPage;
  readonly ready: Promise<number>;
  readonly stopped: Promise<void>;
  readonly inspect?: () => void;
  readonly #spec: PluginContainerSpawnSpec;
  readonly #container: PluginContainerSession;
  readonly #assets: PluginContainerOriginAssets;
  readonly #authority: PluginContainerAuthority;
  readonly #retirement: PluginContentsRetirement;
  readonly #port: Port;
  readonly #bootstrap: PluginContainerBootstrap;
  /**
   * Settled by the first valid frame or by the end of the container, whichever comes first, so
   * `ready` can't wait forever for a loader that is gone.
   */
  readonly #announced = Promise.withResolvers<void>();
  readonly #messageListeners: ((message: unknown) => void)[] = [];
  readonly #goneListeners: ((reason: string) => void)[] = [];
  #inspection: PluginContainerInspection | null = null;
  #state: 'starting' | 'running' | 'ended' = 'starting';

  constructor(spec: PluginContainerSpawnSpec, ports: PluginContainerPagePorts) {
    const { shell, loader, development } = ports;
    this.#spec = spec;
    this.#assets = new PluginContainerOriginAssets(`${PLUGIN_CONTAINER_SCHEME}://${spec.host}`, ports);
    this.#container = containerSession(shell, spec.partition);
    const { session, authorities } = this.#container;
    this.page = shell.createPage({ session, preferences: { script: loader } });
    // Kept as a field because the cleanup compares it by identity. `inspection` looks the tools up
    // at each request, since none exist yet at this point.
    this.#authority = {
      assets: this.#assets,
      inspection: (url, pageId) => this.#inspection?.allows(url, pageId) ?? false,
    };
    // Must come before the load below: the session refuses the document of a host without an
    // authority.
    authorities.set(spec.host, this.#authority);
    this.#retirement = createPluginContentsRetirement(this.page);
    this.stopped = this.#retirement.stopped;
    // Several of these events can follow one failure; the first gives the reason and the later
    // ones do nothing.
    this.page.onGone((reason) => this.#lose(reason));
    this.page.on('destroyed', () => this.#lose('the page was closed'));

    const [port, loaderPort] = shell.channel();
    this.#port = port;
    // Both handlers are attached before the port starts, so an early frame or close finds them in
    // place.
    port.onMessage((message, along) => this.#receive(message, along));
    port.onClose(() => this.#lose('the loader closed its port'));
    port.start();
    const { containerId } = spec;
    const { sandboxed } = this.page;
    this.#bootstrap = { type: PLUGIN_CONTAINER_BOOTSTRAP, containerId, nonce: mintPluginContainerClaim(), sandboxed };
    this.page.postMessage(this.#bootstrap, [loaderPort]);
    this.ready = this.#start();
    // Turns a failed load into a loss, and keeps the rejection handled when nobody awaits `ready`.
    // After `kill` it finds the container ended and stays silent.
    this.ready.catch((error: Error) => this.#lose(error.message));

    const isAllowed = pluginContainerDevToolsAllowed(shell.info.packaged, spec, development?.inspectionAllowed);
    if (development && pluginContainerWebPreferences(isAllowed).devTools) {
      // Assigned only where the tools are allowed, so callers can tell by its absence.
      this.inspect = () => {
        if (this.#inspection || this.#state !== 'running') return;
        this.#inspection = development.createInspection(this.page, session, () => this.#state === 'running');
        this.#inspection?.open();
      };
    }
  }

  get documentUrl(): string {
    return `${this.#assets.origin}/`;
  }

  get session(): Session {
    return this.#container.session;
  }

  post(message: unknown, ports?: readonly Port[]): void {
    // Only the end forbids posting; a frame may be sent before the loader has announced itself.
    if (this.#state === 'ended') throw new Error('the container is gone');
    this.#port.post(message, ports);
  }

  onMessage(listener: (message: unknown) => void): void {
    this.#messageListeners.push(listener);
  }

  /**
   * A listener added after the loss is not called.
   */
  onGone(listener: (reason: string) => void): void {
    this.#goneListeners.push(listener);
  }

  /**
   * Skips the gone listeners by going straight to the cleanup. A `ready` that is still pending
   * rejects with this text.
   */
  kill(): void {
    this.#end('the container is gone');
  }

  publishSession(modules: PluginSessionModules): () => void {
    return this.#assets.publishSession(modules);
  }

  ping(): Promise<void> | undefined {
    return this.#state === 'running' ? this.page.ping() : undefined;
  }

  facts(): PluginContainerFacts {
    return { partition: this.#spec.partition, sandboxed: this.page.sandboxed };
  }

  async #start(): Promise<number> {
    // The announcement and the end of the load may come in either order; both are needed.
    await Promise.all([this.#announced.promise, this.page.load(this.documentUrl)]);
    const processId = await this.page.processId();
    // The container can end after the announcement, when rejecting that promise no longer has an
    // effect.
    if (this.#state === 'ended') throw new Error('the container is gone');
    return processId ?? 0;
  }

  #receive(message: unknown, along: readonly Port[]): void {
    // No frame of the loader brings any.
    for (const port of along) port.close();
    // Only the first frame is checked. A wrong one ends the container and reaches no listener; the
    // valid announcement is passed on like any later frame.
    if (this.#state === 'starting') {
      if (!this.#isAnnouncement(message)) {
        this.#lose('the loader did not announce itself');
        return;
      }
      // Changed before the listeners run, so one that calls `ping` in answer to the announcement
      // gets a round trip.
      this.#state = 'running';
      this.#announced.resolve();
    }
    for (const listener of this.#messageListeners) listener(message);
  }

  #isAnnouncement(message: unknown): boolean {
    const { containerId, nonce } = this.#bootstrap;
    if (!isPluginContainerLoaderToMain(message) || message.type !== 'loader-ready') return false;
    // The nonce is minted anew for each page, so the right id alone is not enough.
    return message.containerId === containerId && message.nonce === nonce;
  }

  #lose(reason: string): void {
    if (this.#state === 'ended') return;
    // The cleanup comes first: a listener that calls `kill` finds nothing left to do, and one that
    // posts gets an error.
    this.#end(reason);
    for (const listener of this.#goneListeners) listener(reason);
  }

  #end(reason: string): void {
    if (this.#state === 'ended') return;
    // Set before the cleanup, because closing the port and the page can raise the very events that
    // lead back here.
    this.#state = 'ended';
    this.#announced.reject(new Error(reason));
    const { session, authorities } = this.#container;
    // A later page with the same host may have replaced the entry, which must then stay.
    if (authorities.get(this.#spec.host) === this.#authority) authorities.delete(this.#spec.host);
    // Containers of one partition share the session: with two, the first end leaves one authority
    // and keeps it, the second releases it.
    if (authorities.size === 0) session.release();
    this.#assets.dispose();
    this.#port.close();
    // Not awaited, as the outcome is told through `stopped`.
    void this.#retirement.close();
    this.#inspection?.dispose();
  }
}
