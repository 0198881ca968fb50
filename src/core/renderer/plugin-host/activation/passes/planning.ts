/*
 * Fetches the plugin catalogue with an activation plan and returns both only while the lifecycle
 * generation captured at the start is live. With native services the request goes to the host's
 * runtime plan, otherwise to the plain runtime list. The observed entries then pass through a
 * check of the facts, the adoption of host actions and the adoption of command metadata, in that
 * order. The plan comes last: it is either computed here from the entries, the available contracts
 * and the selection journal, or adopted from the host's projection.
 */
import type { PluginRuntimePlan } from '#contracts/plugin-api/activation/runtime-plan.ts';
import { isPluginActivationFacts, type PluginActivationFacts } from '#core/shared/plugin-api/activation/facts.ts';
import {
  adoptPluginActivationPlan,
  type ProjectedPluginActivationPlan,
} from '#core/shared/plugin-api/activation/plan-projection.ts';
import { planPluginActivation, type PluginActivationPlan } from '#core/shared/plugin-api/activation/planner.ts';
import type { PluginActivationHold } from '#core/shared/plugin-api/activation/provider-choice.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import { adoptOwnedCommandMetadata } from '../../contributions/command-metadata.ts';
import type { PluginHostFeatures } from '../../feature.ts';
import type { PluginHostInternals } from '../../internals.ts';
import { PLUGIN_ACTIVATION_FACTS_FENCED, type PluginEntry } from '../contract.ts';
import type { PluginLifecycleCoordinator } from '../lifecycle/coordinator.ts';
import type { PluginRuntimeManager } from '../runtimes/runtime-manager.ts';
import { observePluginCatalogue, type AnnouncedPlugin } from './catalogue.ts';

export interface PluginPlanningPorts {
  readonly internals: Pick<PluginHostInternals, 'api'>;
  readonly lifecycle: PluginLifecycleCoordinator;
  readonly features: PluginHostFeatures;
  readonly runtimes: PluginRuntimeManager;
  readonly selections: PluginServiceSelectionJournal;
}

export interface PlannedCatalogue {
  readonly entries: readonly PluginEntry[];
  readonly plan: PluginActivationPlan<PluginEntry>;
  readonly facts: PluginActivationFacts | undefined;
}

/** Reads the catalogue with its plan: the host's where that runs the services, else the window's own. */
export async function listRuntime(
  { internals: { api }, lifecycle, features, runtimes, selections }: PluginPlanningPorts,
  progress?: (entry: AnnouncedPlugin) => void,
  signal?: AbortSignal,
): Promise<PlannedCatalogue> {
  // Captured before the first await, so that every later check compares against the generation
  // this call began in.
  const generation = lifecycle.currentGeneration;
  const current = (): boolean => lifecycle.isLive(generation);
  const request = async (
    ...id: [requestId?: string]
  ): Promise<Pick<PluginRuntimePlan, 'entries'> & Partial<PluginRuntimePlan>> =>
    features.ports.nativeServices ? api.pluginsRuntimePlan(...id) : { entries: await api.pluginsRuntimeList(...id) };
  const { entries, plan, facts } = await observePluginCatalogue(api, request, current, progress, signal);
  // The observation stays outside the `try`: until it has succeeded there are no entries to
  // release.
  try {
    if (!current()) throw new Error(PLUGIN_ACTIVATION_FACTS_FENCED);
    // Absent facts are accepted and passed on as undefined; only facts that are present must be
    // well formed.
    if (facts !== undefined && !isPluginActivationFacts(facts)) throw new Error('plugin_activation_facts_invalid');
    await features.ports.adoptHostActions(current, signal);
    if (!(await adoptOwnedCommandMetadata(entries, current))) throw new Error(PLUGIN_ACTIVATION_FACTS_FENCED);
    if (!features.ports.nativeServices) {
      return { entries, facts, plan: planPluginActivation(entries, features.ports.availableContracts(), selections) };
    }
    if (!plan) throw new Error('plugin_activation_projection_missing');
    // The host's plan is typed by strings, so it is adopted against `entries` to give a plan that
    // refers to `PluginEntry` objects.
    const projected = plan as ProjectedPluginActivationPlan<string, PluginActivationHold>;
    return { entries, facts, plan: adoptPluginActivationPlan(entries, projected) };
  } catch (error) {
    // Cleanup is awaited before the error is rethrown. If it fails too, the caller gets both
    // errors in one, with the original as the cause.
    await runtimes.releaseUnowned(entries, []).catch((failure: unknown) => {
      throw new AggregateError([error, failure], 'Plugin metadata adoption cleanup failed', { cause: error });
    });
    throw error;
  }
}
