import type { ActionSlotClass } from '#contracts/plugin-api/contracts/action-slots.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginValueMatches, pluginValueSchemaRefUse } from '#contracts/plugin-api/contracts/value-matching.ts';
import { mintActionContext } from './action-slots.ts';
import type { PluginRefRegistry } from './ref-registry.ts';

export const DIALOG_RESULT_INVALID = 'dialog_result_invalid';

/** An answer is an action of the person like any other: it pays for the next step of the same call. */
export const DIALOG_CONTINUATION_SLOTS: readonly ActionSlotClass[] = Object.freeze(['dialog', 'picker', 'clipboard']);

/** The gesture that an answered dialog leaves behind. It closes with its invocation. */
export function mintDialogContinuation(
  registry: PluginRefRegistry,
  invocationId: string,
  slots: readonly ActionSlotClass[],
  answer: unknown,
  schema: unknown,
  now = Date.now(),
): { readonly handle: string; readonly dto: PluginRef } {
  if (!pluginValueMatches(answer, schema) || pluginValueSchemaRefUse(schema).size > 0) {
    throw new Error(DIALOG_RESULT_INVALID);
  }
  const { handle, dto } = mintActionContext(registry, slots, now);
  registry.rescope('ActionContext', handle, invocationId, 'call');
  return { handle, dto };
}
