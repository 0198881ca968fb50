/** What a window gets from the host to activate its plugins. */
import type { PluginPackageEntry } from '../packages/list-entry.ts';

/** An entry that can execute carries its `principal` and its `installationTag`. */
export interface PluginRuntimeEntry extends PluginPackageEntry {
  readonly principal?: string;
}

/** The order of activation, by ids. */
export interface ProjectedPluginActivationPlan<Blocked = unknown, Awaited = unknown> {
  /** Each after those that it depends on. */
  readonly ordered: readonly string[];
  readonly blocked: readonly (readonly [id: string, error: Blocked])[];
  readonly awaiting: readonly (readonly [id: string, awaited: Awaited])[];
  /** Those of `ordered` that wait for an event. */
  readonly deferred: readonly string[];
  readonly dependencies: readonly (readonly [id: string, dependencies: readonly string[]])[];
}

export interface PluginRuntimePlan {
  /** Declarations only: none of them may run before it is prepared. */
  readonly entries: readonly PluginPackageEntry[];
  readonly plan: ProjectedPluginActivationPlan;
  /** To be proved with `isPluginActivationFacts`. Absent when the host prepares no activations, or has no plugin. */
  readonly facts?: object;
}
