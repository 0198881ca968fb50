import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ChannelFamily } from '#contracts/shared/channels/channel.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { runCleanupSequence, runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { FileEvent } from '../filesystem/watch/known-tree.ts';
import type { ChannelHandlers } from '../ipc/typed/channel-handlers.ts';
import type { HostFeature, HostServices, LazyFeature, ProjectSteps } from './feature.ts';
import type { PageRooms } from '../windows/page-rooms.ts';
import type { PluginCollaborators } from './plugin-collaborators.ts';
import { releaseOwnerResources, revokePluginResources } from './release.ts';
import { joinMainShutdownResources, SHUTDOWN_ORDER } from './shutdown.ts';

export interface HostFeaturePorts {
  readonly host: HostServices;
  readonly channels: Pick<ChannelHandlers, 'defer'>;
  readonly rooms: PageRooms;
  readonly provide: (collaborators: Partial<PluginCollaborators>) => void;
}

/** The features that have joined so far, and the calls that go to all of them. */
export class HostFeatures {
  readonly #ports: HostFeaturePorts;
  readonly #joined: HostFeature[] = [];
  /** Loads under way, which never reject. */
  readonly #loading = new Set<Promise<unknown>>();
  /** One call may load several features: each reads its code in a turn of its own. */
  #turns: Promise<void> = Promise.resolve();
  #started = false;
  #shutdown: Promise<void> | undefined;

  constructor(ports: HostFeaturePorts) {
    this.#ports = ports;
  }

  join<Feature extends HostFeature>(feature: Feature): Feature {
    if (feature.provides) this.#ports.provide(feature.provides);
    this.#joined.push(feature);
    if (this.#started) this.#start(feature);
    return feature;
  }

  /** Serves the families from now on, and composes and joins the feature at its first use. A failed load is tried anew. */
  lazy<Feature extends HostFeature>(
    families: readonly ChannelFamily[],
    compose: (host: HostServices) => Promise<Feature>,
  ): LazyFeature<Feature> {
    const { host } = this.#ports;
    let loaded: Feature | undefined;
    let loading: Promise<Feature> | undefined;
    const load = (): Promise<Feature> => {
      if (this.#shutdown) return Promise.reject(new Error('The application is ending'));
      if (loading) return loading;
      // What the feature sets up serves all windows, and must not belong to the one that happened to ask first.
      loading = host.contexts.outside(async () => {
        const channels = registrar();
        await (this.#turns = this.#turns.then(() => nextTurn()));
        const feature = this.join(await compose({ ...host, channels }));
        const unserved = channels.unserved(families);
        if (unserved.length > 0) this.#report('load', new Error(`no handler serves ${unserved.join(', ')}`));
        loaded = feature;
        return feature;
      });
      const settled = loading
        .catch((error: unknown) => {
          loading = undefined;
          this.#report('load', error);
        })
        .finally(() => this.#loading.delete(settled));
      this.#loading.add(settled);
      return loading;
    };
    const registrar = this.#ports.channels.defer(families, { isDone: () => loaded !== undefined, load });
    return {
      load,
      get loaded() {
        return loaded;
      },
    };
  }

  /** The steps of all features as one. A failure before the change is complete takes the change back. */
  readonly project: ProjectSteps = {
    beginProjectTransition: (window) => {
      const begun: { release(): void }[] = [];
      const release = (): void => {
        for (const transition of begun.splice(0).toReversed()) this.#attempt('project', () => transition.release());
      };
      try {
        for (const { beginProjectTransition } of this.#all('project')) {
          if (beginProjectTransition) begun.push(beginProjectTransition(window));
        }
      } catch (error) {
        release();
        throw error;
      }
      return { release };
    },
    revokeProjectSessions: (window) => this.#all('project').forEach((steps) => steps.revokeProjectSessions?.(window)),
    syncRoots: (window, roots) => this.#all('project').forEach((steps) => steps.syncRoots?.(window, roots)),
    forgetProductRoots: (window) => this.#all('project').forEach((steps) => steps.forgetProductRoots?.(window)),
    onProjectActivated: (window) => {
      for (const steps of this.#all('project')) this.#attempt('project', () => steps.onProjectActivated?.(window));
    },
  };

  onStarted(): void {
    this.#started = true;
    for (const feature of this.#joined.slice()) this.#start(feature);
  }

  onSettingsChanged(): void {
    for (const follow of this.#all('onSettingsChanged')) this.#attempt('settings', follow);
  }

  onFilesChanged(page: Page, events: readonly FileEvent[]): void {
    for (const follow of this.#all('onFilesChanged')) this.#attempt('files', () => follow(page, events));
  }

  onQuitCancelled(): void {
    for (const follow of this.#all('onQuitCancelled')) this.#attempt('quit', follow);
  }

  /** One life of a page has ended: it was closed, lost or loaded anew. A second call finds nothing left. */
  releasePage(page: Page): Promise<void> {
    const { host, rooms } = this.#ports;
    const lifecycleId = rooms.resourcesOf(page)?.lifecycleId ?? page.documentId;
    return runConcurrentCleanup('Workbench window cleanup', [
      () => releaseOwnerResources({ ...host, steps: this.#all('release') }, page, lifecycleId),
      () => rooms.clear(page),
      ...this.#all('releaseWindow').map((release) => () => release(page)),
    ]);
  }

  revokePluginResources(page: Page, pluginId: string, reason: string): Promise<void> {
    const { host, rooms } = this.#ports;
    const { installationIdOf, isGatewayConsumer } = host.plugins;
    const resourcesOf = (owner: Page) => rooms.resourcesOf(owner);
    const ports = { ...host, steps: this.#all('revoke'), resourcesOf, installationIdOf, isGatewayConsumer };
    return revokePluginResources(ports, page, pluginId, reason);
  }

  async flushHistory(): Promise<void> {
    await runConcurrentCleanup('Flushing the history', this.#all('flushHistory')).catch((error: unknown) =>
      this.#report('flush', error),
    );
  }

  disposeHistory(): void {
    this.#attempt('dispose', () => runCleanupSequence('Closing the history', this.#all('disposeHistory')));
  }

  /** Starts the shutdown once; every call answers the same promise. */
  finishMainShutdown(): Promise<void> {
    this.#shutdown ??= this.#shutDown();
    return this.#shutdown;
  }

  async #shutDown(): Promise<void> {
    const { reportFailure, processes, instances } = this.#ports.host;
    await Promise.all(this.#loading);
    const owners = SHUTDOWN_ORDER.flatMap((name) =>
      this.#all('shutdown').map((owner) => () => owner[name]?.('application-quit')),
    );
    await joinMainShutdownResources(owners, reportFailure, () => processes.disposeProcessExecThread());
    // From here on other processes take what this one left in shared journals for a dead one's.
    instances.dispose();
  }

  #all<Key extends keyof HostFeature>(key: Key): NonNullable<HostFeature[Key]>[] {
    return this.#joined.map((feature) => feature[key]).filter((member) => member != null);
  }

  #start({ onStarted }: HostFeature): void {
    if (onStarted) this.#attempt('start', onStarted);
  }

  #attempt(operation: string, work: () => unknown): void {
    Promise.try(work).catch((error: unknown) => this.#report(operation, error));
  }

  #report(operation: string, error: unknown): void {
    this.#ports.host.reportFailure({
      ownerId: 'main:application',
      operationId: `application.features.${operation}`,
      code: 'main_feature_failed',
      message: 'A feature of the host failed',
      error,
    });
  }
}
