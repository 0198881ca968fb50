import type { DebugProfileArtifact, DebugProfileKind, DebugSessionState } from '#contracts/shared/debug/records.ts';
import { JS_DEBUG_ADAPTER_ID } from '#core/shared/developer/default-debug-adapters.ts';
import type { DebugHost } from '../contract.ts';

export interface LiveProfilePorts {
  readonly host: Pick<DebugHost, 'debugProfileStart' | 'debugProfileStop'>;
  /** The session that is presented, as long as it runs. */
  readonly session: () => DebugSessionState | undefined;
  readonly show: (session: DebugSessionState, artifact: DebugProfileArtifact) => Promise<unknown>;
  readonly changed: () => void;
}

/** Measures the presented Node.js session while it runs, one profile at a time. */
export class LiveProfiles {
  readonly #ports: LiveProfilePorts;
  /** The sessions that are measured. */
  readonly #running = new Set<string>();

  constructor(ports: LiveProfilePorts) {
    this.#ports = ports;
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
    this.#running.add(session.sessionId);
    this.#ports.changed();
  }

  async finish(): Promise<void> {
    const session = this.#ports.session();
    if (!session || !this.canFinish) return;
    const artifact = await this.#ports.host.debugProfileStop(session.sessionId);
    this.#running.delete(session.sessionId);
    this.#ports.changed();
    await this.#ports.show(session, artifact);
  }
}
