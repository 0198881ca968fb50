/** The records that all parts of a window's plugin activation share. */
import type { PluginRuntimeEntry } from '#contracts/plugin-api/activation/runtime-plan.ts';
import { PLUGIN_CONTAINER_LATE } from '#contracts/plugin-api/workers/container.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';

/** A row of the catalogue. The admission of its code writes three members into it, and takes them out at the end. */
export type PluginEntry = Omit<PluginRuntimeEntry, 'runtime' | 'principal' | 'attestation'> & {
  -readonly [
    Member in keyof Pick<PluginRuntimeEntry, 'runtime' | 'principal' | 'attestation'>
  ]: PluginRuntimeEntry[Member];
};

export type PluginActivationPriority = 'foreground' | 'background';

/** Stands for one turn of the lifecycle, by identity. */
export interface PluginLifecycleTurn {
  readonly generation: number;
  readonly deadlineAt: number;
}

/** Plugin id → why it doesn't run. One for a window. */
export type PluginFailures = Map<string, string>;

export const PLUGIN_ACTIVATION_FACTS_FENCED = 'plugin_activation_facts_fenced';

/** The declarations behind a plan have changed: the same request may succeed under a new plan. */
export function isPluginActivationFactsMoved(error: unknown): boolean {
  return pluginErrorText(error).includes(PLUGIN_ACTIVATION_FACTS_FENCED);
}

/** The machine was too busy for the start. That says nothing of the plugin, so the same start may succeed later. */
export function isLatePluginStart(failure: string | undefined): boolean {
  return Object.values(PLUGIN_CONTAINER_LATE).some((reason) => failure?.includes(reason));
}
