/*
 * Starts and stops profiles of running debug sessions and hands each finished artifact to the
 * `show` port. The shared state is a map from session id to running profile: a start adds an
 * entry, and a completed stop or the end of the session removes it. An `ending` event from the
 * host goes through the same path as a call to `finish`, while an `ended` event that still finds
 * an entry reports the profile as lost.
 */
import type {
  DebugProfileArtifact,
  DebugProfileKind,
  DebugSessionEvent,
  DebugSessionState,
} from '#contracts/shared/debug/records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { JS_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import type { DebugHost } from '../contract.ts';

export interface LiveProfilePorts {
  readonly host: Pick<DebugHost, 'debugProfileStart' | 'debugProfileStop' | 'onDebugEvent'>;
  /** The session that is presented, as long as it runs. */
  readonly session: () => DebugSessionState | undefined;
  readonly show: (session: DebugSessionState, artifact: DebugProfileArtifact) => Promise<unknown>;
  readonly changed: () => void;
  readonly failed: (error: unknown) => void;
}

interface RunningProfile {
  readonly session: DebugSessionState;
  taking?: Promise<void> | undefined;
}

/** Measures Node.js sessions while they run, one profile of each at a time. One whose program ends is finished then. */
export class LiveProfiles {
  readonly #ports: LiveProfilePorts;
  readonly #running = new Map<string, RunningProfile>();
  readonly #unsubscribe: () => void;

  constructor(ports: LiveProfilePorts) {
    this.#ports = ports;
    this.#unsubscribe = ports.host.onDebugEvent((events) => events.forEach((event) => this.#hear(event)));
  }

  get canStart(): boolean {
    const session = this.#ports.session();
    return session?.adapterId === JS_DEBUG_ADAPTER_ID && session.status !== 'starting' && !this.canFinish;
  }

  get canFinish(): boolean {
    return this.#running.has(this.#ports.session()?.sessionId ?? '');
  }

  async start(kind: DebugProfileKind): Promise<void> {
    const session = this.#ports.session();
    if (!session || !this.canStart) return;
    await this.#ports.host.debugProfileStart(session.sessionId, kind);
    // Entered only after the host has accepted the start, so a start that rejects leaves nothing
    // to finish.
    this.#running.set(session.sessionId, { session });
    this.#ports.changed();
  }

  async finish(sessionId = this.#ports.session()?.sessionId ?? ''): Promise<void> {
    const profile = this.#running.get(sessionId);
    if (!profile) return;
    // A second call during the stop waits for the same promise, so the host is asked once.
    // Clearing it when it settles lets a later call try again after a failed stop, because the
    // entry is then still in the map.
    profile.taking ??= this.#take(profile.session).finally(() => (profile.taking = undefined));
    await profile.taking;
  }

  dispose(): void {
    this.#unsubscribe();
  }

  async #take(session: DebugSessionState): Promise<void> {
    const artifact = await this.#ports.host.debugProfileStop(session.sessionId);
    // Removed before `show` is awaited, so an `ended` event that arrives meanwhile does not count
    // the profile as lost.
    this.#running.delete(session.sessionId);
    this.#ports.changed();
    await this.#ports.show(session, artifact);
  }

  #hear(event: DebugSessionEvent): void {
    if (event.kind === 'ending') this.finish(event.sessionId).catch(this.#ports.failed);
    if (event.kind !== 'ended') return;
    // Read before the delete, because the message needs the session's name.
    const profile = this.#running.get(event.sessionId);
    if (this.#running.delete(event.sessionId))
      this.#ports.failed(new Error(t('debug.profileLost', { name: profile!.session.configurationName })));
  }
}
