import { randomUUID } from 'node:crypto';
import { type FSWatcher, watch } from 'node:fs';
import path from 'node:path';
import type { PluginDevSessionDescriptor, PluginDevSessionReceipt } from '#contracts/plugin-api/development/session.ts';
import type { PluginQuiesceNotice, PluginQuiesceReport } from '#contracts/plugin-api/updates/quiesce.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { PluginQuiesce } from '../permissions/quiesced-change.ts';
import { verifyPluginDevelopmentArtifacts } from './artifacts.ts';
import { publishReceipt } from './receipt.ts';
import type { PluginDevelopmentSession } from './session-selection.ts';

export interface PluginDevelopmentPorts {
  /** Its `onQuiesce` must be set already: the host wraps it. */
  readonly packages: { onQuiesce: PluginQuiesce | undefined; configPackageDigest(id: string): string | null };
  /** Installs the built output, switches it on and rejects unless it can run. `check` gets the copy that is installed. */
  link(descriptor: PluginDevSessionDescriptor, packageDigest: string, check: (copy: string) => void): Promise<void>;
  disable(pluginId: string): Promise<void>;
  /** Runs the check about once a second, until the answered function is called. */
  bindOwnerCheck(check: () => void): () => void;
  /** The session is over: quits the application. */
  ended(): void;
  report(error: unknown): void;
}

/** A turn that waits for its plugin's runtime. */
interface ActiveTurn {
  readonly pluginId: string;
  /** The quiesce that replaces the plugin, once there is one. */
  opId: string | null;
  ready(): void;
  fail(error: Error): void;
}

function isSound(report: PluginQuiesceReport | undefined, pluginId: string): boolean {
  return !report || (report.complete && report.windows.every((window) => window[pluginId] !== 'failed'));
}

/** Follows an author's session file: each revision is linked in a turn of its own, and answered with a receipt. */
export class PluginDevelopmentHost {
  readonly #session: PluginDevelopmentSession;
  readonly #ports: PluginDevelopmentPorts;
  readonly #previousQuiesce: PluginQuiesce | undefined;
  readonly #unbindOwner: () => void;
  readonly #inspections = new Set<{ dispose(): void }>();
  #watcher: FSWatcher | undefined;
  #running: Promise<void> | undefined;
  #closing: Promise<void> | undefined;
  #activeTurn: ActiveTurn | undefined;
  #closed = false;
  #dirty = false;
  /** The last that was applied. */
  #revision = 0;
  /** Revision and digest of the last turn: one write of the file comes as several events. */
  #answered = '';
  #linkedDigest: string | undefined;
  #candidateDigest: string | undefined;

  constructor(session: PluginDevelopmentSession, ports: PluginDevelopmentPorts) {
    this.#session = session;
    this.#ports = ports;
    this.#previousQuiesce = ports.packages.onQuiesce;
    ports.packages.onQuiesce = this.#quiesce;
    this.#unbindOwner = ports.bindOwnerCheck(() => this.checkOwner());
  }

  get closed(): boolean {
    return this.#closed;
  }

  start(): void {
    if (this.#closed || this.#watcher) return;
    const { directory, file } = this.#session;
    try {
      this.#watcher = watch(directory, (_kind, name) => {
        if (!name || name === path.basename(file)) this.changed();
      }).on('error', (error) => this.#refuse(error));
    } catch (error) {
      this.#refuse(error);
    }
    this.changed();
  }

  changed(): void {
    if (this.#closed) return;
    let descriptor: PluginDevSessionDescriptor;
    try {
      descriptor = this.#session.read();
    } catch (error) {
      return this.#refuse(error);
    }
    if (descriptor.status === 'closed') return this.#end();
    this.#dirty = this.#running !== undefined;
    this.#running ??= this.#turn(descriptor)
      .catch(this.#ports.report)
      .finally(() => {
        this.#running = undefined;
        if (this.#dirty) this.changed();
      });
  }

  checkOwner(): void {
    if (!this.#closed && !this.#session.ownerAlive()) this.#end();
  }

  /** It is released when the session closes. */
  ownInspection(inspection: { dispose(): void }): void {
    this.#inspections.add(inspection);
  }

  /** Switches the package off and writes the last receipt, once. Never rejects. */
  dispose(): Promise<void> {
    return (this.#closing ??= this.#close());
  }

  readonly #quiesce = async (notice: PluginQuiesceNotice): Promise<PluginQuiesceReport | undefined> => {
    const turn = this.#activeTurn;
    if (turn && notice.phase === 'draining' && notice.order.includes(turn.pluginId)) turn.opId = notice.opId;
    const report = await this.#previousQuiesce?.(notice);
    if (turn && turn === this.#activeTurn && turn.opId === notice.opId && notice.phase === 'released') {
      if (!notice.committed) turn.opId = null;
      else if (isSound(report, turn.pluginId)) turn.ready();
      else turn.fail(new Error('plugin_dev_runtime_release_refused'));
    }
    return report;
  };

  async #turn(descriptor: PluginDevSessionDescriptor): Promise<void> {
    const build = `${descriptor.revision} ${descriptor.digest}`;
    if (build === this.#answered) return;
    this.#answered = build;
    try {
      const digest = verifyPluginDevelopmentArtifacts(descriptor.builtOutput, descriptor);
      this.#candidateDigest = digest;
      await this.#link(descriptor, digest);
      this.#revision = descriptor.revision;
      this.#linkedDigest = digest;
      await this.#receipt(descriptor, 'applied');
    } catch (error) {
      if (this.#closed) return;
      this.#ports.report(error);
      await this.#receipt(descriptor, 'refused', pluginErrorText(error));
    } finally {
      // A package whose runtime failed is installed all the same, and must be switched off at the end.
      const installed = this.#ports.packages.configPackageDigest(descriptor.pluginId);
      if (installed === this.#candidateDigest) this.#linkedDigest = installed;
    }
  }

  async #link(descriptor: PluginDevSessionDescriptor, digest: string): Promise<void> {
    const { pluginId } = descriptor;
    const runtime = Promise.withResolvers<Error | void>();
    const closed = Promise.withResolvers<never>();
    const turn: ActiveTurn = {
      pluginId,
      opId: null,
      ready: runtime.resolve,
      // A link may wait for a person, and the end of the session waits for nobody.
      fail: (error) => (this.#closed ? closed.reject(error) : runtime.resolve(error)),
    };
    this.#activeTurn = turn;
    try {
      const linking = this.#ports.link(descriptor, digest, (copy) => {
        this.#assertCurrent(descriptor);
        verifyPluginDevelopmentArtifacts(copy, descriptor);
      });
      await Promise.race([linking, closed.promise]);
      // Without a drain nothing ran that had to come back: the package waits for its first use.
      if (turn.opId === null) turn.ready();
      const failure = await Promise.race([runtime.promise, closed.promise]);
      if (failure) throw failure;
      if (this.#ports.packages.configPackageDigest(pluginId) !== digest)
        throw new Error('plugin_dev_generation_changed');
    } finally {
      this.#activeTurn = undefined;
    }
  }

  #assertCurrent({ revision, digest }: PluginDevSessionDescriptor): void {
    if (this.#closed) throw new Error('plugin_dev_session_closed');
    const now = this.#session.read();
    if (now.status !== 'ready' || now.revision !== revision || now.digest !== digest) {
      throw new Error('plugin_dev_generation_changed');
    }
  }

  #receipt(
    descriptor: PluginDevSessionDescriptor,
    status: PluginDevSessionReceipt['status'],
    message?: string,
  ): Promise<void> {
    const { sessionId, revision } = descriptor;
    return publishReceipt(this.#session.directory, { sessionId, revision, status, ...(message && { message }) }, () => {
      if (status === 'applied') this.#assertCurrent(descriptor);
    });
  }

  #refuse(error: unknown): void {
    this.#ports.report(error);
    this.#end();
  }

  #end(): void {
    if (!this.#closed) void this.dispose().then(this.#ports.ended);
  }

  async #close(): Promise<void> {
    const { packages, report } = this.#ports;
    this.#closed = true;
    this.#dirty = false;
    this.#watcher?.close();
    for (const inspection of this.#inspections) inspection.dispose();
    this.#unbindOwner();
    this.#activeTurn?.fail(new Error('plugin_dev_session_closed'));
    await this.#running;
    if (packages.onQuiesce === this.#quiesce) packages.onQuiesce = this.#previousQuiesce;
    const { initial } = this.#session;
    const descriptor = { ...initial, revision: this.#revision || initial.revision };
    await this.#cleanUp(initial.pluginId)
      .then(
        () => this.#receipt(descriptor, 'closed'),
        (error: unknown) => {
          report(error);
          return this.#receipt(descriptor, 'refused', 'plugin_dev_cleanup_incomplete');
        },
      )
      .catch(report);
  }

  async #cleanUp(pluginId: string): Promise<void> {
    const { packages } = this.#ports;
    const digest = packages.configPackageDigest(pluginId);
    if (digest === null || (digest !== this.#linkedDigest && digest !== this.#candidateDigest)) return;
    const quiesce = this.#previousQuiesce;
    const opId = randomUUID();
    try {
      if (!quiesce) throw new Error('plugin_dev_cleanup_unavailable');
      const drained = await quiesce({ opId, phase: 'draining', order: [pluginId] });
      if (!isSound(drained, pluginId)) throw new Error('plugin_dev_cleanup_incomplete');
    } finally {
      try {
        if (packages.configPackageDigest(pluginId) === digest) await this.#ports.disable(pluginId);
      } finally {
        await quiesce?.({ opId, phase: 'released', order: [], committed: false });
      }
    }
  }
}
