/*
 * Defines what the parts of the container watchdog exchange. Figures go in, a judge or probe turns
 * them into verdicts, and a diagnostic adds the container's identity, a time and its plugins to
 * such a finding. The ports are the watchdog's access to the clock, the containers and their
 * processes.
 */
import type { PluginContainerState } from '#contracts/plugin-api/workers/container-reports.ts';
import type { ProcessMetrics } from '#contracts/shared/shell/index.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginContainerBudgetProfile } from '../pages/budget-profile.ts';
import type { PluginContainerIdentity, PluginContainerRow } from '../supervisor/contract.ts';

export const PLUGIN_CONTAINER_WATCHDOG_CODES = Object.freeze({
  oom: 'plugin_container_oom',
  released: 'plugin_container_released',
  unresponsive: 'plugin_container_unresponsive',
  shedding: 'plugin_container_shedding',
  calm: 'plugin_container_calm',
  memoryExceeded: 'plugin_container_memory_exceeded',
  cpuExceeded: 'plugin_container_cpu_exceeded',
} as const);

export type PluginContainerSignal = 'cpu' | 'memory' | 'lag';

/** What was found about a container. */
export interface PluginContainerFinding {
  /**
   * A plain string, because the probe also passes on termination codes from the liveness helper,
   * which are not in the table above.
   */
  readonly code: string;
  readonly signal?: PluginContainerSignal;
  readonly value?: number;
  readonly threshold?: number;
  readonly message: string;
}

/**
 * A verdict without `fatal` is a report and leaves the container running.
 */
export interface PluginContainerVerdict extends PluginContainerFinding {
  /** The container must be ended for it. */
  readonly fatal?: boolean;
}

export interface PluginContainerDiagnostic extends PluginContainerIdentity, PluginContainerFinding {
  readonly at: number;
  readonly plugins: readonly string[];
}

/**
 * Null means that there is no figure. The judge counts it as 0, so a missing measurement does not
 * add to an excess.
 */
export interface PluginContainerFigures {
  readonly cpuPercent: number | null;
  readonly memoryMiB: number | null;
  readonly lagMs: number | null;
}

export interface PluginContainerReading extends PluginContainerFigures {
  /**
   * `starting` is excluded because the capacity report derives it from a missing pid, without a
   * reading.
   */
  readonly state: Exclude<PluginContainerState, 'starting'>;
}

/** `lagMs` is how late the host's own timer was. */
export type PluginWatchdogSampleHook = (
  metrics: readonly ProcessMetrics[],
  now: number,
  lagMs: number,
  slept: boolean,
) => void;

export interface PluginContainerWatchdogPorts {
  readonly clock: Clock;
  readonly profile: PluginContainerBudgetProfile;
  containers(): readonly PluginContainerRow[];
  metrics(): readonly ProcessMetrics[];
  /** A round trip to the page; nothing when none can be made. */
  ping(containerId: string): Promise<void> | undefined;
  deadlineAt(containerId: string): number | null;
  kill(containerId: string, reason: string): void;
  publish(diagnostic: PluginContainerDiagnostic): void;
  /** Runs at every tick while there are containers. */
  sampled?(): void;
}
