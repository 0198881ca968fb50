/** What a plugin hands to a visual: its model and resources, and how one model follows another. */
import { ownRow } from '../../contracts/own.ts';
import type { PluginRef } from '../../contracts/refs.ts';
import { pluginValueMatches } from '../../contracts/value-matching.ts';
import { hasOnlyKeys, isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { shape, text, textLike } from '../../workers/argument-primitives/shapes.ts';
import { boundedJsonText } from '../json-size.ts';
import { isCompiledPluginVisualContract } from './contract.ts';
import { PLUGIN_VISUAL_LIMITS as LIMITS } from './limits.ts';
import { NOT_COMPILED, PLUGIN_VISUAL_CODES as CODES, visualRefusal, type PluginVisualRefusal } from './refusals.ts';
import { boundedDataIssue } from './value-shape.ts';

export interface PluginVisualModelState {
  readonly visualId: string;
  readonly model: unknown;
  readonly modelRevision: number;
}

export interface PluginVisualNodeProps extends PluginVisualModelState {
  readonly resources?: Readonly<Record<string, PluginRef>>;
  readonly accessibleLabel: string;
}

/**
 * The null `code` sets a step apart from a refusal, whose code is a string.
 */
export interface PluginVisualModelStep {
  readonly code: null;
  readonly detail: '';
  readonly status: 'start' | 'restart' | 'noop' | 'update';
}

const NODE_FIELDS = ['visualId', 'model', 'modelRevision', 'resources', 'accessibleLabel'];
/**
 * One control character, such as a line break, spoils the whole label, and an empty label fails
 * because the pattern needs at least one character.
 */
const isLabel = textLike(/^\P{Cc}+$/u, LIMITS.labelLength);
/**
 * A handle without its revision is no reference.
 */
const isReference = shape({ handle: text(1, Infinity), revision: text(1, Infinity) });

/**
 * Size is judged before shape, and the schema last, so the matcher sees only bounded plain data. A
 * string's quotes count: 1,048,574 letters make exactly 1 MiB and pass, while one more makes
 * 1,048,577 bytes and is too large.
 */
export function pluginVisualModelIssue(contract: unknown, model: unknown): PluginVisualRefusal | null {
  if (!isCompiledPluginVisualContract(contract)) return NOT_COMPILED;
  const issue = boundedDataIssue(model, CODES.modelTooLarge, CODES.modelNotData);
  return issue ?? (pluginValueMatches(model, contract.model) ? null : visualRefusal(CODES.modelMismatch, 'model'));
}

export function pluginVisualResourcesIssue(contract: unknown, resources: unknown): PluginVisualRefusal | null {
  if (!isCompiledPluginVisualContract(contract)) return NOT_COMPILED;
  if (resources === undefined) return null;
  if (!isRecord(resources)) return visualRefusal(CODES.resourceMalformed, 'resources');
  // Walks what was given, not what the contract declares, so a slot left unfilled is no fault
  // here. An undeclared slot is refused before its reference is looked at.
  for (const [slotId, reference] of Object.entries(resources)) {
    if (!ownRow(contract.resources, slotId)) return visualRefusal(CODES.resourceUndeclared, slotId);
    if (!isReference(reference)) return visualRefusal(CODES.resourceMalformed, slotId);
  }
  return null;
}

/**
 * The small fields are checked first, so a wrong id or label is refused before a large model is
 * measured and walked.
 */
export function pluginVisualNodeIssue(contract: unknown, props: unknown): PluginVisualRefusal | null {
  if (!isCompiledPluginVisualContract(contract)) return NOT_COMPILED;
  if (!isRecord(props) || !hasOnlyKeys(props, NODE_FIELDS)) return visualRefusal(CODES.nodeInvalid, 'props');
  const { visualId, model, modelRevision, resources, accessibleLabel } = props;
  if (visualId !== contract.id) return visualRefusal(CODES.nodeInvalid, visualId);
  if (!isWholeNumber(modelRevision)) return visualRefusal(CODES.nodeInvalid, 'modelRevision');
  if (!isLabel(accessibleLabel)) return visualRefusal(CODES.nodeInvalid, 'accessibleLabel');
  return pluginVisualModelIssue(contract, model) ?? pluginVisualResourcesIssue(contract, resources);
}

/** Decides by revisions alone. The caller commits nothing on "noop", and checks the model before any other step. */
export function pluginVisualModelStep(
  current: PluginVisualModelState | null | undefined,
  next: unknown,
): PluginVisualModelStep | PluginVisualRefusal {
  // Anything but a record becomes an empty object, whose missing revision the next check refuses.
  const { visualId, model, modelRevision } = isRecord(next) ? next : {};
  const step = (status: PluginVisualModelStep['status']) => Object.freeze({ code: null, detail: '', status } as const);
  if (!isWholeNumber(modelRevision)) return visualRefusal(CODES.nodeInvalid, 'modelRevision');
  // The limit itself is already refused, so the highest usable revision is 2 ** 48 - 1. This comes
  // before the start and restart cases, so even a first model can't begin there.
  if (modelRevision >= LIMITS.maxRevision) return visualRefusal(CODES.modelRevisionExhausted, modelRevision);
  if (!current) return step('start');
  // Revisions of different visuals aren't compared: revision 1 of another visual after revision 4
  // of this one is a restart, not a stale model.
  if (visualId !== current.visualId) return step('restart');
  if (modelRevision > current.modelRevision) return step('update');
  // Only an equal revision needs the models compared. With 4 current, another 4 is a noop if the
  // text is the same and stale if it differs; a 3 is stale whatever it holds.
  const text = modelRevision === current.modelRevision ? boundedJsonText(model) : undefined;
  // Two models without a text would both give undefined, and the first test keeps them from
  // counting as the same.
  const isSame = text !== undefined && text === boundedJsonText(current.model);
  return isSame ? step('noop') : visualRefusal(CODES.modelRevisionStale, modelRevision);
}
