/** The live work of a plugin in this window, by which the host tells an idle session from a busy one. */
import {
  isPluginContainerHoldList,
  PLUGIN_CONTAINER_HOLDS,
  type PluginContainerHold,
} from '#contracts/plugin-api/workers/container-session.ts';

type Holds = readonly PluginContainerHold[];

const HOLDING_PORTS = [
  'views',
  'services',
  'processes',
  'editor',
  'titleBar',
  'statusBar',
  'agents',
  'agentLedger',
  'agentTasks',
  'terminalAssistant',
  'terminalLaunches',
  'tunnels',
  'httpStreams',
  'pdf',
] as const;

export type PluginLiveHoldsRequest = { readonly [Port in (typeof HOLDING_PORTS)[number]]?: unknown } & {
  readonly refs?: { readonly hasLiveCapacityHandle: boolean } | undefined;
  readonly scopes?: { readonly hasPendingCapacityCall: boolean; readonly hasLiveCapacityHandle: boolean } | undefined;
};

/** A port that can't say what it holds counts as busy. */
export function portHolds(port: unknown): Holds {
  if (port == null) return [];
  const holder = port as { capacityHolds?: unknown };
  const holds: unknown = typeof holder.capacityHolds === 'function' ? holder.capacityHolds() : null;
  return isPluginContainerHoldList(holds) ? holds : ['unreported'];
}

export function pluginContainerLiveHolds(
  request: PluginLiveHoldsRequest,
  runtime: { readonly hasPendingCapacityCall: boolean } | null | undefined,
): Holds {
  if (!runtime) return ['call'];
  try {
    const { views, refs, scopes } = request;
    const holds = new Set(HOLDING_PORTS.flatMap((port) => portHolds(request[port])));
    if (!views || !refs || !scopes) holds.add('unreported');
    if (refs?.hasLiveCapacityHandle) holds.add('handle');
    if (scopes?.hasPendingCapacityCall || runtime.hasPendingCapacityCall) holds.add('call');
    if (scopes?.hasLiveCapacityHandle) holds.add('handle');
    return [...holds];
  } catch {
    return ['unreported'];
  }
}

/** Tells the host of a session's holds whenever they differ from what it has accepted. */
export class PluginContainerCensusReporter {
  readonly #read: () => unknown;
  readonly #report: (holds: Holds) => Promise<boolean>;
  #state: 'new' | 'active' | 'closed' = 'new';
  #draining = false;
  #dirty = false;
  #accepted: string | null = null;

  constructor(read: () => unknown, report: (holds: Holds) => Promise<boolean>) {
    this.#read = read;
    this.#report = report;
  }

  start(): void {
    if (this.#state !== 'new') return;
    this.#state = 'active';
    this.changed();
  }

  changed(): void {
    if (this.#state !== 'active') return;
    this.#dirty = true;
    if (this.#draining) return;
    this.#draining = true;
    queueMicrotask(() => void this.#drain());
  }

  snapshot(): Holds {
    try {
      const holds = this.#read();
      if (isPluginContainerHoldList(holds)) return PLUGIN_CONTAINER_HOLDS.filter((kind) => holds.includes(kind));
    } catch {
      // As for an answer that is no list of holds.
    }
    return ['unreported'];
  }

  close(): void {
    this.#state = 'closed';
    this.#dirty = false;
  }

  async #drain(): Promise<void> {
    while (this.#dirty) {
      this.#dirty = false;
      const holds = this.snapshot();
      const fingerprint = holds.join();
      if (fingerprint === this.#accepted) continue;
      // After a failure it is not known what the host has: the next change reports again in any case.
      const isAccepted = await Promise.try(this.#report, holds).catch(() => false);
      this.#accepted = isAccepted ? fingerprint : null;
    }
    this.#draining = false;
  }
}
