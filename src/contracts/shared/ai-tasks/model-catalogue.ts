/*
 * Turns the loosely typed rows that a provider reports into a frozen catalogue of models. Rows are
 * filtered and clipped to the shared limits one by one, so an unusable id costs only its own row.
 * The current choice is added last, and only if it is well formed.
 */
import {
  AGENT_MODEL_CATALOGUE_LIMITS as LIMITS,
  type AgentModelCatalogue,
  type AgentModelRow,
  isSelectionToken,
} from './session-models.ts';

/** What a provider says of one of its models, as far as it says it. */
export interface ReportedModel {
  readonly id: unknown;
  readonly label?: unknown;
  readonly description?: unknown;
  readonly efforts?: readonly unknown[] | undefined;
  readonly resolvedModel?: unknown;
}

/**
 * Blankness is tested on the trimmed text, but the untrimmed text is cut: with a max of 3, " abcd"
 * gives " ab".
 */
function clipped(text: unknown, max: number): string | null {
  return typeof text === 'string' && text.trim() !== '' ? text.slice(0, max) : null;
}

/** Takes what is usable, in the provider's order. Null when no model is. */
export function agentModelCatalogue(
  rows: Iterable<ReportedModel>,
  switchable: boolean,
  current?: { readonly model: unknown; readonly effort: unknown },
): AgentModelCatalogue | null {
  const models = new Map<string, AgentModelRow>();
  for (const { id, label, description, efforts = [], resolvedModel } of rows) {
    if (models.size >= LIMITS.models) break;
    // Skipped rows do not count towards the limit, and the first usable row with an id wins.
    if (!isSelectionToken(id) || models.has(id)) continue;
    const row = {
      id,
      label: clipped(label, LIMITS.labelChars) ?? id,
      description: clipped(description, LIMITS.descriptionChars),
      efforts: Object.freeze([...new Set(efforts.filter(isSelectionToken))].slice(0, LIMITS.efforts)),
      ...(isSelectionToken(resolvedModel) && { resolvedModel }),
    };
    models.set(id, Object.freeze(row));
  }
  if (models.size === 0) return null;
  const { model, effort } = current ?? {};
  const isChoice = isSelectionToken(model) && (effort === null || isSelectionToken(effort));
  return Object.freeze({
    models: Object.freeze([...models.values()]),
    switchable,
    ...(isChoice && { current: Object.freeze({ model, effort }) }),
  });
}
