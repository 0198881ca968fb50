/*
 * Declares the broker rows for configuration targets and their automations, each joining an
 * argument check to what the call requires. Every row spreads one of two shared option sets first,
 * so a field written in the row itself replaces the shared one.
 */
import { isPluginConfigApplyManyCall, isPluginConfigMutationKey } from '../../configuration/apply-many.ts';
import type { PluginConfigApplyOptions, PluginConfigTargetRequest } from '../../configuration/apply-many.ts';
import { isPluginLocalId } from '../../contracts/identity.ts';
import { MAX_PLUGIN_CONFIG_AUTOMATIONS, MAX_PLUGIN_CONFIG_TARGETS } from '../../packages/dependencies/configuration.ts';
import { argumentList, listOf } from '../argument-primitives/shapes.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { method, PRODUCT_ONLY } from './row.ts';

/**
 * All rows here take this, directly or through `asking`, so a change reaches the whole group.
 */
const external = { capability: 'external-config', tiers: PRODUCT_ONLY } as const;
/**
 * `configTargets.applyMany` lists ActionContext again because its own `refs` replaces this array
 * and doesn't add to it.
 */
const asking = { ...external, refs: ['ActionContext'], deadlineMs: DIALOG_DEADLINE_MS } as const;

/**
 * Hands on the value alone, whatever else a caller passes, and narrows it to a string.
 */
const localId = (value: unknown): value is string => isPluginLocalId(value);

/**
 * The two arguments are judged together, which argumentList, with one check for each place, can't
 * do.
 */
function isApplyManyArguments(
  args: readonly unknown[],
): args is readonly [requests: readonly PluginConfigTargetRequest[], options: PluginConfigApplyOptions] {
  // Only two places are read, so without the length test a third argument would go unnoticed.
  return args.length === 2 && isPluginConfigApplyManyCall(args[0], args[1]);
}

/** Other tools' configuration. The plugin names targets and operations that its manifest declares, never a file. */
export const configTargets = {
  'configTargets.inspect': method({ ...external, args: argumentList(listOf(localId, 1, MAX_PLUGIN_CONFIG_TARGETS)) }),
  'configTargets.getMutation': method({ ...external, args: argumentList(isPluginConfigMutationKey) }),
  'configTargets.applyMany': method({
    ...asking,
    args: isApplyManyArguments,
    refs: ['ActionContext', 'SecretRef', 'NativeEntityRef', 'ServiceHandleRef'],
  }),
  'configTargets.inspectAutomations': method({
    ...external,
    args: argumentList(listOf(localId, 1, MAX_PLUGIN_CONFIG_AUTOMATIONS)),
  }),
  'configTargets.configureAutomation': method({ ...asking, args: argumentList(localId) }),
  'configTargets.openRecovery': method({ ...asking, args: argumentList() }),
  'configTargets.open': method({ ...asking, args: argumentList(localId) }),
};
