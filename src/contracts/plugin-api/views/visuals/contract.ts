/**
 * A visual's contract: the model it is handed, the files it may be given, the events it may send and what it can
 * render. The file is `{ model, resources?, events?, render? }`, the last three being records by id.
 */
import type { ActionSlotClass } from '../../contracts/action-slots.ts';
import { mapRows, ownRow } from '../../contracts/own.ts';
import type { PluginValueSchema } from '../../contracts/value-schema.ts';
import { manifestValues } from '../../packages/manifest-reading.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { unknownMember } from '../closed.ts';
import { freezeState } from '../state.ts';
import { pluginVisualDeclarationIssue, type PluginVisualDeclaration } from './declarations.ts';
import { eventIssue, renderIssue, schemaIssue, slotIssue } from './entries.ts';
import { PLUGIN_VISUAL_LIMITS as LIMITS, type PluginVisualLatencyClass } from './limits.ts';
import { NOT_COMPILED, PLUGIN_VISUAL_CODES as CODES, visualRefusal, type PluginVisualRefusal } from './refusals.ts';

export interface PluginVisualResourceSlot {
  readonly mediaTypes: readonly string[];
  readonly maxBytes: number;
}

export interface PluginVisualEventRule {
  readonly payload: PluginValueSchema;
  readonly latencyClass: PluginVisualLatencyClass;
  /**
   * An empty list when the contract file leaves it out.
   */
  readonly allowedActionSlots: readonly ActionSlotClass[];
}

export interface PluginVisualRenderEnvelope {
  readonly mediaType: string;
  readonly maxBytes: number;
  /** Present exactly for a raster. */
  readonly maxPixels?: number;
  readonly deadlineMs: number;
}

export interface PluginVisualRenderOperation {
  readonly input: PluginValueSchema;
  /**
   * Ids of slots under `resources` of the same contract; an empty list when the file leaves it
   * out.
   */
  readonly resources: readonly string[];
  readonly output: PluginVisualRenderEnvelope;
}

/**
 * Joins the manifest row, which gives `id`, `entry` and `maxInstances`, with the contract file,
 * which gives the rest. Defaults are filled in, so readers need not handle an absent record or
 * list.
 */
export interface CompiledPluginVisualContract {
  readonly id: string;
  readonly entry: string;
  readonly maxInstances: number;
  readonly model: PluginValueSchema;
  readonly resources: Readonly<Record<string, PluginVisualResourceSlot>>;
  readonly events: Readonly<Record<string, PluginVisualEventRule>>;
  readonly render: Readonly<Record<string, PluginVisualRenderOperation>>;
}

/** Only what this module has checked and frozen counts: a copy, or a record that looks like one, does not. */
const compiled = new WeakSet<object>();

/** `capabilities` is what the plugin holds; it decides which action slots its events may name. */
export function compilePluginVisualContract(
  row: unknown,
  asset: unknown,
  options?: { readonly capabilities?: unknown },
): { readonly contract: CompiledPluginVisualContract } | PluginVisualRefusal {
  // The check takes the whole manifest field, hence the list around the row. It also matters for
  // an undefined row, which would pass as an absent field if it were handed over bare.
  const rowIssue = pluginVisualDeclarationIssue([row]);
  if (rowIssue) return rowIssue;
  if (!isRecord(asset)) return NOT_COMPILED;
  const stranger = unknownMember(asset, ['model', 'resources', 'events', 'render']);
  if (stranger !== undefined) return visualRefusal(CODES.contractMalformed, stranger);

  // Defaults stand in for undefined only. A member that is null stays null and is refused by
  // `entriesIssue`.
  const { model, resources = {}, events = {}, render = {} } = asset;
  const held = new Set(manifestValues(options?.capabilities).filter((name) => typeof name === 'string'));
  // Collected before `resources` has been checked, so it must bear any value. Render operations
  // are checked last, by which time the slots behind these ids have passed.
  const slotIds = new Set(isRecord(resources) ? Object.keys(resources) : []);
  // The chain stops at the first refusal. The casts and copies below rely on all four checks
  // having passed.
  const issue =
    schemaIssue(model, CODES.modelSchemaInvalid, 'model') ??
    entriesIssue('resources', resources, LIMITS.resourceSlots, slotIssue) ??
    entriesIssue('events', events, LIMITS.events, (id, event) => eventIssue(id, event, held)) ??
    entriesIssue('render', render, LIMITS.renderOperations, (id, operation) => renderIssue(id, operation, slotIds));
  if (issue) return issue;

  // The cast rests on the row check above, which applies the same default of 1 instance.
  const { id, entry, maxInstances = 1 } = row as PluginVisualDeclaration;
  const contract: CompiledPluginVisualContract = Object.freeze({
    id,
    entry,
    maxInstances,
    model: freezeState(model as PluginValueSchema),
    resources: frozenEntries<PluginVisualResourceSlot>(resources, {}),
    events: frozenEntries<PluginVisualEventRule>(events, { allowedActionSlots: [] }),
    render: frozenEntries<PluginVisualRenderOperation>(render, { resources: [] }),
  });
  // The contract is registered, not the object returned around it, so callers must pass on
  // `contract` itself.
  compiled.add(contract);
  return Object.freeze({ contract });
}

function entriesIssue(
  name: string,
  entries: unknown,
  max: number,
  entryIssue: (id: string, entry: unknown) => PluginVisualRefusal | null,
): PluginVisualRefusal | null {
  // The count is tested before any entry is read; exactly `max` entries are still allowed.
  if (!isRecord(entries) || Object.keys(entries).length > max) return visualRefusal(CODES.contractMalformed, name);
  for (const [id, entry] of Object.entries(entries)) {
    const issue = entryIssue(id, entry);
    if (issue) return issue;
  }
  return null;
}

function frozenEntries<Entry>(entries: unknown, defaults: Partial<Entry>): Readonly<Record<string, Entry>> {
  // Through text, since an optional member may be there without a value, which `freezeState` does not take.
  const copies: Record<string, Entry> = JSON.parse(JSON.stringify(entries));
  // Values of the entry win over the defaults. A member that was undefined is already gone after
  // the trip through text, so it can't overwrite a default: an event with `allowedActionSlots:
  // undefined` ends up with an empty list.
  return mapRows(copies, (entry) => freezeState({ ...defaults, ...entry }));
}

export function isCompiledPluginVisualContract(value: unknown): value is CompiledPluginVisualContract {
  // Membership goes by object identity, so a contract that was cloned or parsed from text has to
  // be compiled again.
  return isRecord(value) && compiled.has(value);
}

export function pluginVisualRenderEnvelope(
  contract: unknown,
  operationId: unknown,
): PluginVisualRenderEnvelope | undefined {
  // An uncompiled contract gives undefined just as an unknown operation does, so callers can't
  // tell the two apart.
  return isCompiledPluginVisualContract(contract) ? ownRow(contract.render, operationId)?.output : undefined;
}
