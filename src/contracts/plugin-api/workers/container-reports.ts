/** What the host tells a window about containers: the answer to an open, and the capacity report. */
import type { PluginContainerHold } from './container-session.ts';
import type { PluginContainerCode } from './container.ts';
import type { PluginLaneGrants } from './lanes/grants.ts';

export type PluginContainerDomainKind = 'product' | 'package';

export interface PluginContainerRefusal {
  readonly ok: false;
  readonly code: PluginContainerCode;
  readonly error: string;
}

export interface PluginContainerOpened {
  readonly ok: true;
  readonly sessionId: string;
  readonly containerId: string;
  readonly pid: number;
  readonly domain: PluginContainerDomainKind;
  /** Of the window's own lanes. */
  readonly grants: PluginLaneGrants;
}

export type PluginContainerOpenAnswer = PluginContainerOpened | PluginContainerRefusal;

export interface PluginContainerUsage {
  /** Sessions. */
  readonly mainWorkers: number;
  /** Container processes of installed packages. */
  readonly unsignedContainers: number;
}

export type PluginContainerState = 'starting' | 'warming' | 'ok' | 'shedding' | 'unresponsive';

export interface PluginContainerCapacityRow {
  readonly containerId: string;
  readonly domain: PluginContainerDomainKind;
  readonly thisWindow: boolean;
  readonly pid: number | null;
  readonly cpuPercent: number | null;
  readonly memoryMiB: number | null;
  readonly state: PluginContainerState;
  readonly plugins: readonly { readonly pluginId: string; readonly holds: readonly PluginContainerHold[] }[];
}

export interface PluginContainerCapacityDiagnostic {
  readonly at: number;
  readonly code: string;
  readonly containerId: string;
  readonly domain: PluginContainerDomainKind;
  readonly plugins: readonly string[];
  readonly message: string;
}

export interface PluginRuntimeBudgetSnapshot {
  /** "normal" while the budget is not reduced. */
  readonly state: string;
  readonly reason: string;
  readonly laneBytes: number;
  readonly backgroundSlots: number;
  readonly observerSlots: number;
  readonly revision: number;
}

export interface PluginContainerCapacityReport {
  readonly runtimeBudget?: PluginRuntimeBudgetSnapshot & {
    readonly profile: string;
    readonly applicationBytes: number;
    readonly rpcCapacity: number;
  };
  readonly limits: PluginContainerUsage;
  readonly used: PluginContainerUsage;
  readonly profile: { readonly platform: string; readonly version: number; readonly ratified: boolean };
  /** The asking window's first. */
  readonly containers: readonly PluginContainerCapacityRow[];
  /** Oldest first. */
  readonly diagnostics: readonly PluginContainerCapacityDiagnostic[];
}

/** How a container's page is walled in. Null is what can't be found out. */
export interface PluginContainerContainment {
  readonly partition: string;
  readonly sandboxed: boolean;
  readonly servedCsp: string | null;
  readonly fetchBlocked: boolean | null;
}
