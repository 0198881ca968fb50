/*
 * Declares the shapes that the supervisor's parts share, from the request for a session to the
 * report of a container's end. An open request brings a window and a placement; admission finds or
 * starts a domain for it and registers a session there, after which domain and session point at
 * each other. Both are live records whose mutable fields change in place, so a value read before
 * an `await` may be stale after it. Rows and end reports, in contrast, are built for the moment at
 * which they are given out.
 */
import type {
  PluginContainerDomainKind,
  PluginContainerRefusal,
  PluginRuntimeBudgetSnapshot,
} from '#contracts/plugin-api/workers/container-reports.ts';
import type { PluginContainerHold } from '#contracts/plugin-api/workers/container-session.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import type { PluginRuntimeProfile } from '#contracts/plugin-api/workers/runtime-profiles.ts';
import type { Port, ProcessMetrics } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginLivenessCode } from '#core/shared/plugin-api/lanes/liveness.ts';
import type { PluginSessionBroker, PluginSessionLink } from '../../broker/contract.ts';
import type { PluginMainSessionRouter } from '../../broker/router.ts';
import type { PluginFeatureSources } from '../assets/feature-assets.ts';
import type { PluginContainerBudgetProfile } from '../pages/budget-profile.ts';
import type { PluginContainerFacts, PluginContainerProcess, PluginContainerSpawnSpec } from '../pages/contract.ts';

/**
 * Both the release of a whole container and that of a single session give this reason, and the
 * window is told it.
 */
export const PLUGIN_CONTAINER_RELEASED_REASON = 'it was idle and its slot was needed';

export interface PluginContainerPlacement {
  readonly product: boolean;
  /** "product", "standard" or "dedicated"; without it the flag decides between the first two. */
  readonly containment?: string | undefined;
  /** Names the package and its digest. */
  readonly packageKey: string;
  /**
   * Admission asks again after its waits, since a placement that was current at the start can
   * lapse in the meantime.
   */
  isCurrent(): boolean;
}

/** One life of a window's page. */
export interface PluginContainerWorkbench {
  readonly id: number;
  pid(): number | null;
  /**
   * Once this is true, an admission for the window releases no further containers.
   */
  isDestroyed(): boolean;
  deliver(delivery: { readonly claim: string; readonly sessionId: string }, ports: readonly Port[]): void;
}

export interface PluginContainerOpenRequest {
  readonly workbench: PluginContainerWorkbench;
  readonly pluginId: string;
  /** Becomes the session's generation. */
  readonly claim: string;
  readonly placement: PluginContainerPlacement;
  readonly builtinStd?: string;
  readonly features: PluginFeatureSources;
  createBroker(link: PluginSessionLink): PluginSessionBroker;
  readSource(): Promise<string | null>;
  /**
   * Can answer `null` at once or through the promise, so a caller has to handle both.
   */
  readComputeSource(name: string): Promise<string | null> | null;
}

export type PluginContainerPrewarmAnswer =
  | { readonly ok: true; readonly containerId: string; readonly pid: number }
  | PluginContainerRefusal;

/**
 * Taken before the session exists. Admission gives it back if no place is found; after
 * registration it belongs to the session, whose end releases it.
 */
export interface PluginLaneReservation {
  readonly grants: PluginLaneGrants;
  readonly projectionGrants?: PluginLaneGrants;
  release(): void;
}

/** One page process. All its sessions end with it. */
export interface PluginContainerDomain {
  /**
   * The key in the map of live containers. After the end a new container may take the same key, so
   * only `containerId` tells the two apart.
   */
  readonly key: string;
  readonly containerId: string;
  readonly product: boolean;
  /**
   * The window whose request started the container; each session has its own in
   * `request.workbench`.
   */
  readonly windowId: number;
  readonly process: PluginContainerProcess;
  /**
   * Resolves after `pid` and `coldStartMs` are filled in, which waiting for `process.ready`
   * wouldn't promise.
   */
  readonly ready: Promise<number>;
  readonly sessions: Set<PluginContainerSession>;
  /**
   * Speaks for the placement with which the container was started, not for those of sessions that
   * joined later.
   */
  admissionCurrent(): boolean;
  pid: number | null;
  coldStartMs: number | null;
  /**
   * Goes from false to true once, before the process is killed. Whoever held the domain across a
   * wait must look at it again.
   */
  gone: boolean;
}

export interface PluginContainerSession {
  readonly sessionId: string;
  readonly pluginId: string;
  readonly request: PluginContainerOpenRequest;
  readonly domain: PluginContainerDomain;
  readonly laneReservation: PluginLaneReservation;
  readonly openedAt: number;
  /** Runs when the session ends. */
  readonly cleanups: (() => void)[];
  opening: boolean;
  reportedHolds: readonly PluginContainerHold[] | null;
  /**
   * Resolved with false when the session ends, so that whoever waits for the answer isn't left
   * hanging.
   */
  challenge: { readonly id: string; resolve(idle: boolean): void } | null;
  /** Waits for the loader's word on the open. */
  opened: ((opened: boolean) => void) | null;
  /** Leads to the window, once that has the session. */
  control: Port | null;
  router: PluginMainSessionRouter | null;
  ended: boolean;
  /** Why the host ended it. */
  terminalReason: string | null;
}

export interface PluginContainerIdentity {
  readonly containerId: string;
  readonly domain: PluginContainerDomainKind;
  readonly windowId: number;
  readonly pid: number | null;
}

export interface PluginContainerRow extends PluginContainerIdentity, Partial<PluginContainerFacts> {
  readonly coldStartMs: number | null;
  readonly sessions: readonly {
    readonly sessionId: string;
    readonly pluginId: string;
    readonly windowId: number;
    readonly holds: readonly PluginContainerHold[];
    readonly unresponsive?: true;
  }[];
}

export interface PluginContainerEnded extends PluginContainerIdentity {
  /**
   * Taken before the sessions are removed. If the container goes with its last session, this names
   * that session's plugin.
   */
  readonly plugins: readonly string[];
  readonly reason: string;
}

export interface PluginRuntimeBudget {
  readonly profile: PluginRuntimeProfile;
  snapshot(): PluginRuntimeBudgetSnapshot;
  /** Answers how to end the subscription. */
  subscribe(listener: () => void): () => void;
  dispose(): void;
}

export interface PluginContainerSupervisorPorts {
  readonly clock: Clock;
  readonly profile: PluginContainerBudgetProfile;
  readonly runtimeBudget?: PluginRuntimeBudget;
  readonly readyTimeoutMs?: number;
  spawn(spec: PluginContainerSpawnSpec): PluginContainerProcess;
  channel(): [Port, Port];
  metrics(): readonly ProcessMetrics[];
  /**
   * Made from the placement's key and not from the container's ID.
   */
  partitionToken(key: string): string;
  /** A lower-case UUID. */
  randomId(): string;
  hostPids?(): readonly number[];
  /** Settles when the window's handle can answer its process id. It is read while the container starts. */
  identifyWindow?(windowId: number): unknown;
  sessionLiveness?(sessionId: string, code: PluginLivenessCode, deadlineAt: number | null): void;
}
