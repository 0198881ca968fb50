/**
 * How a feature joins the plugin host: a function `composeThing(host: PluginHostServices): HostFeature` in a file
 * `plugins/compose-thing.ts`, and one statement in `plugins/features.ts`. It is a feature of the host like any other,
 * with channels, `release`, `revoke` and `provides`, but none of it loads while there is no plugin.
 */
import type { ChannelFamily } from '#contracts/shared/channels/channel.ts';
import type { DebugFeature } from '../developer/compose-debug.ts';
import type { DeveloperWorkflowFeature } from '../developer/compose-developer-workflow.ts';
import type { LanguageServicesFeature } from '../compose-language-services.ts';
import type { ProfilingFeature } from '../developer/compose-profiling.ts';
import type { RunsFeature } from '../developer/compose-runs.ts';
import type { TestsFeature } from '../developer/compose-tests.ts';
import type { HostFeature, HostServices, LazyFeature } from '../feature.ts';
import type { HostServicesFeature } from './services/compose-host-services.ts';
import type { PluginHttp } from './services/compose-http.ts';
import type { PluginCore } from './compose-manager.ts';
import type { PluginProcessRights } from './compose-process-rights.ts';
import type { PluginStorage } from './compose-storage.ts';

/** The host's services, and beside them `manager`, `principals` and the rest of the plugin host's core. */
export interface PluginHostServices extends HostServices, PluginCore {}

/** The features of the core that those of the plugin host build on. */
export interface PluginNeighbours {
  readonly workflow: LazyFeature<DeveloperWorkflowFeature>;
  readonly languages: LazyFeature<LanguageServicesFeature>;
  readonly runs: LazyFeature<RunsFeature>;
  readonly tests: LazyFeature<TestsFeature>;
  readonly profiling: LazyFeature<ProfilingFeature>;
  readonly debugging: LazyFeature<DebugFeature>;
}

/** The features of the plugin host that a product's own build on. */
export interface ProductNeighbours {
  /** These load with the manager. */
  readonly http: LazyFeature<PluginHttp>;
  readonly storage: LazyFeature<PluginStorage>;
  readonly processRights: LazyFeature<PluginProcessRights>;
  /** It is there in every call of a host service, and in every question about one. */
  readonly hostServices: LazyFeature<HostServicesFeature>;
}

export type JoinPluginFeature = <Feature extends HostFeature>(
  families: readonly ChannelFamily[],
  compose: (host: PluginHostServices) => Promise<Feature>,
) => LazyFeature<Feature>;

/** Both answer the feature, to be loaded by a later one. */
export interface PluginFeatures {
  /**
   * Loads before any plugin is listed, in the order of the statements: for what sets a port or a hook of the manager,
   * `provides` something or recovers. While it composes it may await only others of this kind, never a `lazy` one,
   * which waits for it.
   */
  readonly withManager: JoinPluginFeature;
  /** Loads with the first call on one of its channels, or with `load`. The rule for everything else. */
  readonly lazy: JoinPluginFeature;
}
