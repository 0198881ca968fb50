/**
 * The public list of configuration targets, as plain values: which there are, and what may be done with each. Where a
 * target lies is never in it. No function here throws.
 */
import { hash } from 'node:crypto';
import {
  isPluginConfigTargetFormat,
  PLUGIN_CONFIG_TARGET_FORMATS,
  type PluginConfigTargetFormat,
} from '#contracts/plugin-api/configuration/formats.ts';
import { safeTitle } from '#contracts/plugin-api/configuration/protected-document.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginLocalId } from '#contracts/plugin-api/contracts/identity.ts';
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import {
  hasOnlyDataMembers,
  isRecord,
  isWholeNumber,
  membersOf,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { oneOf, textLike } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { PLUGIN_CONFIG_TARGET_CATALOGUE_LIMITS as LIMITS } from './limits.ts';

export const PLUGIN_CONFIG_TARGET_CATALOGUE_FACT_KINDS = ['boolean', 'count', 'label'] as const;
/**
 * A plan has exactly these: planOf reports a field outside the list as well as one that is
 * missing.
 */
export const PLUGIN_CONFIG_TARGET_CATALOGUE_PLAN_FIELDS = ['generation', 'signed', 'entries'] as const;
/**
 * The order decides which missing name is reported first. A new field has to be added to
 * freezeEntry and canonicalEntry as well, or it is dropped from answers and left out of the
 * digest.
 */
export const PLUGIN_CONFIG_TARGET_CATALOGUE_ENTRY_FIELDS = [
  'coordinate',
  'contractVersion',
  'contractDigest',
  'operations',
  'label',
  'format',
  'adapterDigest',
  'projectionDigest',
  'facts',
] as const;
/** Names that would say where a target lies, or which part of a file it is. */
export const PLUGIN_CONFIG_TARGET_CATALOGUE_LOCATION_FIELDS: readonly string[] = [
  'path',
  'file',
  'files',
  'filename',
  'relativeFile',
  'projectFile',
  'directory',
  'location',
  'root',
  'scope',
  'selector',
  'selectors',
  'inspectSelector',
  'pointer',
];

/**
 * The shape of a row once pluginConfigTargetCatalogueEntryIssue has returned null; before that,
 * rows are handled as unknown.
 */
export interface ConfigCatalogueEntry {
  readonly coordinate: string;
  readonly contractVersion: number;
  readonly contractDigest: string;
  readonly operations: readonly string[];
  readonly label: string;
  readonly format: PluginConfigTargetFormat;
  readonly adapterDigest: string;
  readonly projectionDigest: string;
  readonly facts: readonly {
    readonly id: string;
    readonly kind: (typeof PLUGIN_CONFIG_TARGET_CATALOGUE_FACT_KINDS)[number];
  }[];
}

/**
 * generation must rise from the plan in force to the next, which is how an older plan is told from
 * a newer one.
 */
export interface ConfigCataloguePlan {
  readonly generation: number;
  readonly signed: boolean;
  readonly entries: readonly ConfigCatalogueEntry[];
}

/**
 * Refusals are told apart by these codes. The message beside a code is for reading and may carry
 * values from the request.
 */
export const PLUGIN_CONFIG_TARGET_CATALOGUE_REFUSALS = {
  catalogueMalformed: 'config_catalogue_malformed',
  catalogueUnsigned: 'config_catalogue_unsigned',
  generationRollback: 'config_catalogue_generation_rollback',
  coordinateUnknown: 'config_catalogue_coordinate_unknown',
  contractUnsupported: 'config_catalogue_contract_unsupported',
  operationUndeclared: 'config_catalogue_operation_undeclared',
} as const;
const REFUSALS = PLUGIN_CONFIG_TARGET_CATALOGUE_REFUSALS;

export interface ConfigCatalogueRefusal {
  readonly ok: false;
  readonly code: string;
  readonly message: string;
}

export function catalogueRefusal(code: string, message: string): ConfigCatalogueRefusal {
  return Object.freeze({ ok: false, code, message });
}

/**
 * A condition that is true when the rule is broken, with the text to report.
 */
type Rule = readonly [fails: boolean, issue: string];
/**
 * The first broken rule wins, so general faults go before those that depend on them. The array is
 * built in full before the search: conditions and messages are worked out even when an earlier
 * rule fails, so they have to cope with values of the wrong type.
 */
const firstOf = (rules: readonly Rule[]): string | null => rules.find(([fails]) => fails)?.[1] ?? null;

/**
 * Starts with a letter, then runs on in lower-case letters and digits, in parts joined by a single
 * dot or hyphen: tool.mcp passes, while Tool, tool..mcp and tool- do not.
 */
const isCoordinate = textLike(/^[a-z][a-z0-9]*(?:[.-][a-z0-9]+)*$/, 160);
/**
 * Starts at 1, which leaves 0 free in admittedPlanOf for a catalogue without a generation.
 */
const isGeneration = (value: unknown): value is number => isWholeNumber(value, 1);
/** A label is shown beside others, so it is shorter than a title. */
const isSafeLabel = (value: unknown): boolean => safeTitle(value) && value.length <= 128;
const isFactKind = oneOf(...PLUGIN_CONFIG_TARGET_CATALOGUE_FACT_KINDS);

/**
 * Asked before the members of a plan, row or fact are read. What fails it is refused as a whole,
 * or read as empty by canonicalEntry.
 */
function isPlain(value: unknown): value is Readonly<Record<string, unknown>> {
  return isRecord(value) && hasOnlyDataMembers(value);
}

/**
 * A catalogue taken apart but not yet judged. generation and signed stay unknown, and entries is
 * null when a plan's entries is not an array.
 */
interface ReadCatalogue {
  readonly isPlan: boolean;
  readonly generation: unknown;
  readonly signed: unknown;
  readonly entries: readonly unknown[] | null;
  readonly issue: string | null;
}

/**
 * Accepts two forms, a bare array of rows and a plan object, and brings them to one shape; null
 * means neither. It judges the names of a plan's fields and leaves their values to
 * pluginConfigTargetCatalogueIssue.
 */
function planOf(catalogue: unknown): ReadCatalogue | null {
  if (Array.isArray(catalogue)) {
    // A bare list counts as unsigned. It can be checked and digested, but not resolved from or
    // admitted.
    return { isPlan: false, generation: undefined, signed: false, entries: catalogue, issue: null };
  }
  if (!isPlain(catalogue)) return null;
  const fields: readonly string[] = PLUGIN_CONFIG_TARGET_CATALOGUE_PLAN_FIELDS;
  const extra = Object.keys(catalogue).find((field) => !fields.includes(field));
  const missing = fields.find((field) => !Object.hasOwn(catalogue, field));
  const { generation, signed, entries } = catalogue;
  const issue = firstOf([
    [extra !== undefined, `a config-target catalogue plan has no field ${extra}`],
    [missing !== undefined, `a config-target catalogue plan needs ${missing}`],
  ]);
  // The issue is returned beside the parts, not instead of them; admittedPlanOf and the digest
  // read the entries without looking at it.
  return { isPlan: true, generation, signed, entries: Array.isArray(entries) ? entries : null, issue };
}

/** Null for a sound plan or list of rows, else its first fault. */
export function pluginConfigTargetCatalogueIssue(catalogue: unknown): string | null {
  const plan = planOf(catalogue);
  if (!plan) return 'a config-target catalogue is an array of entries or a signed plan';
  // Field names come before values: a plan without entries hears that it needs entries, not that
  // they have the wrong form.
  if (plan.issue) return plan.issue;
  if (!plan.entries) return 'a config-target catalogue plan holds rows in entries';
  // The first two rules are for plans alone, as a bare list has neither fact. The size limit comes
  // before the loop, so an overlong list is refused without its rows being read.
  const issue = firstOf([
    [plan.isPlan && !isGeneration(plan.generation), 'a config-target catalogue generation is an integer of at least 1'],
    [plan.isPlan && typeof plan.signed !== 'boolean', 'a config-target catalogue plan needs a boolean signed fact'],
    [plan.entries.length > LIMITS.entries, `a config-target catalogue holds at most ${LIMITS.entries} entries`],
  ]);
  if (issue) return issue;
  const seen = new Set<string>();
  for (const entry of plan.entries) {
    const fault = pluginConfigTargetCatalogueEntryIssue(entry);
    if (fault) return fault;
    // The row has passed its own check, which is what makes this cast hold.
    const { coordinate, contractDigest } = entry as ConfigCatalogueEntry;
    const key = targetKey(entry as ConfigCatalogueEntry);
    // One coordinate may appear several times at different contract digests, but the same pair
    // twice would leave open which row answers.
    if (seen.has(key)) return `a config-target catalogue stocks ${coordinate} twice at ${contractDigest}`;
    seen.add(key);
  }
  return null;
}

/** The one text that names a target. */
export function targetKey({
  coordinate,
  contractDigest,
}: Pick<ConfigCatalogueEntry, 'coordinate' | 'contractDigest'>): string {
  // A sound coordinate cannot contain @, so two different pairs cannot give the same text.
  return `${coordinate}@${contractDigest}`;
}

/**
 * Goes from the row's form to its field names, then to their values, and stops at the first fault.
 * Null means the row is sound.
 */
export function pluginConfigTargetCatalogueEntryIssue(entry: unknown): string | null {
  if (!isPlain(entry)) return 'a config-target catalogue entry must be a plain data object';
  const fields: readonly string[] = PLUGIN_CONFIG_TARGET_CATALOGUE_ENTRY_FIELDS;
  // Just the first unknown name is reported. With colour before selector the message is about
  // colour; with selector first it is the one about locations.
  const extra = Object.keys(entry).find((field) => !fields.includes(field));
  if (extra !== undefined && PLUGIN_CONFIG_TARGET_CATALOGUE_LOCATION_FIELDS.includes(extra)) {
    return `a public config-target entry never carries ${extra}; locations and selectors belong to MAIN`;
  }
  const missing = fields.find((field) => !Object.hasOwn(entry, field));
  const { coordinate, contractVersion, contractDigest, operations, label, format, adapterDigest, projectionDigest } =
    entry;
  // Text for the messages below, which are built even when the coordinate is not a string.
  const name = asText(coordinate);
  // Missing fields are ruled out first, because they would otherwise be reported as badly formed
  // ones.
  const head = firstOf([
    [extra !== undefined, `a config-target catalogue entry has no field ${extra}`],
    [missing !== undefined, `a config-target catalogue entry needs ${missing}`],
    [!isCoordinate(coordinate), 'a config-target catalogue entry needs a lower-case dotted coordinate'],
    [!isGeneration(contractVersion), `a config-target entry needs a contract version of at least 1: ${name}`],
    [!isPluginContractDigest(contractDigest), `a config-target entry must pin its contract by sha256: ${name}`],
  ]);
  const formats = PLUGIN_CONFIG_TARGET_FORMATS.join(', ');
  // Each ?? goes on only after a null, so operationsIssue and factsIssue run when what precedes
  // them is sound.
  return (
    head ??
    operationsIssue(operations, name) ??
    firstOf([
      [!isSafeLabel(label), `a config-target entry needs a bounded safe label: ${name}`],
      [!isPluginConfigTargetFormat(format), `a config-target format must be one of ${formats}: ${name}`],
      [!isPluginContractDigest(adapterDigest), `a config-target entry must pin its adapter IR: ${name}`],
      [!isPluginContractDigest(projectionDigest), `a config-target entry must pin its projection IR: ${name}`],
    ]) ??
    factsIssue(entry['facts'], name)
  );
}

/**
 * Wants unique local ids, from one up to LIMITS.operations. An empty list is a fault here, though
 * not in a request.
 */
function operationsIssue(operations: unknown, coordinate: string): string | null {
  const entry = 'a config-target catalogue entry names';
  if (!Array.isArray(operations) || operations.length === 0) return `${entry} at least one operation: ${coordinate}`;
  if (operations.length > LIMITS.operations) return `${entry} at most ${LIMITS.operations} operations: ${coordinate}`;
  const seen = new Set<unknown>();
  for (const operation of operations as unknown[]) {
    if (!isPluginLocalId(operation)) return `a config-target operation needs a local id: ${coordinate}`;
    if (seen.has(operation)) return `a config-target entry names ${operation} twice: ${coordinate}`;
    seen.add(operation);
  }
  return null;
}

function factsIssue(facts: unknown, coordinate: string): string | null {
  // An empty list of facts is fine, but the field must still be an array.
  if (!Array.isArray(facts) || facts.length > LIMITS.facts) {
    return `a config-target entry names at most ${LIMITS.facts} projection facts: ${coordinate}`;
  }
  const seen = new Set<unknown>();
  for (const fact of facts as unknown[]) {
    if (!isPlain(fact)) return `a projection fact must be an object: ${coordinate}`;
    const { id, kind } = fact;
    // Two keys, with both names present, rules out extra fields as well as missing ones.
    const isExact = Object.keys(fact).length === 2 && Object.hasOwn(fact, 'id') && Object.hasOwn(fact, 'kind');
    // The duplicate rule stands last, so it is reported just for a fact that is otherwise sound.
    const issue = firstOf([
      [!isExact, `a projection fact has exactly id and kind: ${coordinate}`],
      [!isPluginLocalId(id), `a projection fact needs a local id: ${coordinate}`],
      [!isFactKind(kind), `a projection fact kind must be boolean, count or label: ${coordinate}`],
      [seen.has(id), `a config-target entry names projection fact ${asText(id)} twice: ${coordinate}`],
    ]);
    if (issue) return issue;
    seen.add(id);
  }
  return null;
}

/**
 * Call it after pluginConfigTargetCatalogueIssue has returned null: rows are cast here, not
 * checked. What a bare list lacks is filled in as generation 0 and signed false.
 */
function admittedPlanOf(catalogue: unknown): (ConfigCataloguePlan & { readonly isPlan: boolean }) | null {
  const plan = planOf(catalogue);
  if (!plan?.entries) return null;
  const { isPlan, generation, signed } = plan;
  const entries = plan.entries as readonly ConfigCatalogueEntry[];
  return { isPlan, generation: isGeneration(generation) ? generation : 0, signed: signed === true, entries };
}

/**
 * The members are unknown because the resolver judges them while it answers; a wrong type ends in
 * a refusal.
 */
export interface ConfigCatalogueQuestion {
  readonly coordinate?: unknown;
  readonly contractDigest?: unknown;
  readonly operations?: unknown;
}

export type ConfigCatalogueResolution =
  | { readonly ok: true; readonly generation: number; readonly entry: ConfigCatalogueEntry }
  | ConfigCatalogueRefusal;

/** The row of a declared target, if every operation it declares is offered. */
export function resolvePluginConfigTargetCatalogue(
  request: ConfigCatalogueQuestion & { readonly catalogue: unknown; readonly pinnedGeneration?: unknown },
): ConfigCatalogueResolution {
  // The catalogue is judged before the question: form, signed fact and generation, then
  // coordinate, contract and operations. With several faults the caller learns of the earliest in
  // that order.
  const { catalogue, pinnedGeneration, ...question } = membersOf(request);
  const issue = pluginConfigTargetCatalogueIssue(catalogue);
  if (issue) return catalogueRefusal(REFUSALS.catalogueMalformed, issue);
  const plan = admittedPlanOf(catalogue);
  // A bare row list ends here too, since admittedPlanOf gives it signed false.
  if (!plan?.signed) return catalogueRefusal(REFUSALS.catalogueUnsigned, 'the config-target plan is not signed');
  // Without a pin, given as undefined or null, the plan may have whatever generation it likes.
  if (pinnedGeneration !== undefined && pinnedGeneration !== null) {
    if (!isGeneration(pinnedGeneration)) {
      return catalogueRefusal(REFUSALS.catalogueMalformed, 'a pinned generation is an integer');
    }
    // Equal is enough: a plan at 3 satisfies a pin of 3 and fails a pin of 4.
    if (plan.generation < pinnedGeneration) {
      const message = `catalogue generation ${plan.generation} is below pinned generation ${pinnedGeneration}`;
      return catalogueRefusal(REFUSALS.generationRollback, message);
    }
  }
  // A value that is not text is replaced, so a wrong type ends in an ordinary refusal below and
  // not in an exception.
  const coordinate = typeof question['coordinate'] === 'string' ? question['coordinate'] : '';
  const contractDigest = typeof question['contractDigest'] === 'string' ? question['contractDigest'] : '';
  // Filtered by coordinate first to keep two cases apart: no such target, and a target that exists
  // but not at this contract digest.
  const rows = plan.entries.filter((row) => row.coordinate === coordinate);
  if (rows.length === 0) {
    return catalogueRefusal(REFUSALS.coordinateUnknown, `no config target carries ${coordinate}`);
  }
  const entry = rows.find((row) => row.contractDigest === contractDigest);
  if (!entry) {
    return catalogueRefusal(REFUSALS.contractUnsupported, `${coordinate} is not stocked at ${contractDigest}`);
  }
  const { operations } = question;
  const malformed = requestedOperationsIssue(operations, coordinate);
  if (malformed) return catalogueRefusal(REFUSALS.catalogueMalformed, malformed);
  // The cast rests on requestedOperationsIssue, which has just found an array of local ids. One
  // operation that the row lacks refuses the whole question.
  const undeclared = (operations as string[]).find((operation) => !entry.operations.includes(operation));
  if (undeclared !== undefined) {
    const message = `${coordinate} at ${contractDigest} does not name ${undeclared}`;
    return catalogueRefusal(REFUSALS.operationUndeclared, message);
  }
  // The entry is a frozen copy, so the caller gets no hold on the catalogue that was passed in.
  return Object.freeze({ ok: true, generation: plan.generation, entry: freezeEntry(entry) });
}

function requestedOperationsIssue(operations: unknown, coordinate: string): string | null {
  // Unlike a row, a request may name no operations; it then asks just whether the target is
  // stocked.
  if (!Array.isArray(operations) || operations.length > LIMITS.operations) {
    return `a config-target request names at most ${LIMITS.operations} operations: ${coordinate}`;
  }
  // A set drops repeats: put, put has size 1 against length 2 and is refused.
  const isSound = operations.every(isPluginLocalId) && new Set(operations).size === operations.length;
  return isSound ? null : `a config-target request needs unique local operation ids: ${coordinate}`;
}

export type ConfigCatalogueAdmission =
  | {
      readonly ok: true;
      readonly generation: number;
      readonly entries: readonly ConfigCatalogueEntry[];
      readonly digest: string;
    }
  | ConfigCatalogueRefusal;

/** A new plan must be signed, and of a higher generation than the one in force. */
export function admitPluginConfigTargetCataloguePlan(request: {
  readonly next: unknown;
  readonly current?: unknown;
}): ConfigCatalogueAdmission {
  const { next, current } = membersOf(request);
  // The next plan is judged before the current one is looked at, so with faults in both, the next
  // plan's is reported.
  const issue = pluginConfigTargetCatalogueIssue(next);
  if (issue) return catalogueRefusal(REFUSALS.catalogueMalformed, issue);
  const plan = admittedPlanOf(next);
  // Asked apart from signed, so a bare list is called malformed here, whereas resolving from one
  // calls it unsigned.
  if (!plan?.isPlan) return catalogueRefusal(REFUSALS.catalogueMalformed, 'a bare row list is not a signed plan');
  if (!plan.signed) {
    return catalogueRefusal(REFUSALS.catalogueUnsigned, 'an unsigned config-target plan is not admitted');
  }
  // With no current plan, a generation from 1 upwards can be the first.
  if (current !== undefined && current !== null) {
    // The plan in force has to pass the same checks; otherwise its generation would be no basis
    // for comparison.
    const fault = pluginConfigTargetCatalogueIssue(current);
    if (fault) return catalogueRefusal(REFUSALS.catalogueMalformed, fault);
    const held = admittedPlanOf(current);
    // Strictly higher is required: 3 after 2 is admitted, 3 after 3 is a rollback. A bare list as
    // current is refused as well, since it has no generation to follow.
    if (!held?.isPlan || plan.generation <= held.generation) {
      const message = `generation ${plan.generation} does not follow ${held?.generation ?? 0}`;
      return catalogueRefusal(REFUSALS.generationRollback, message);
    }
  }
  const entries = Object.freeze(plan.entries.map(freezeEntry));
  // Taken from the frozen copies, so the digest describes the very rows that are returned.
  const digest = pluginConfigTargetCatalogueDigest(entries);
  return Object.freeze({ ok: true, generation: plan.generation, entries, digest });
}

/**
 * Expects a sound row. It copies by name, down to the operations and facts, so the freeze does not
 * reach the caller's own objects.
 */
export function freezeEntry(entry: ConfigCatalogueEntry): ConfigCatalogueEntry {
  const { coordinate, contractVersion, contractDigest, label, format, adapterDigest, projectionDigest } = entry;
  return freezeTree({
    coordinate,
    contractVersion,
    contractDigest,
    operations: [...entry.operations],
    label,
    format,
    adapterDigest,
    projectionDigest,
    facts: entry.facts.map(({ id, kind }) => ({ id, kind })),
  });
}

/**
 * The text that stands for a row in the digest. Positions are fixed, so field names are not needed
 * and the order of keys in the row has no effect. It takes values of any kind: 7 gives
 * ["",0,"",[],"","","","",[]].
 */
export function canonicalEntry(entry: unknown): string {
  const row = isPlain(entry) ? entry : {};
  // Undefined becomes empty text, so a missing field and one set to undefined read alike.
  const told = (value: unknown): string => (value === undefined ? '' : asText(value));
  const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  const version = row['contractVersion'];
  // Adding, moving or removing a position here changes the digest of catalogues whose rows are the
  // same. Operations are sorted, as their order carries no meaning; facts are not, so reordering
  // them gives another digest.
  return JSON.stringify([
    told(row['coordinate']),
    Number.isSafeInteger(version) ? version : 0,
    told(row['contractDigest']),
    listOf(row['operations']).map(told).sort(),
    told(row['label']),
    told(row['format']),
    told(row['adapterDigest']),
    told(row['projectionDigest']),
    listOf(row['facts']).map((fact) => [told(membersOf(fact)['id']), told(membersOf(fact)['kind'])]),
  ]);
}

/** The same for the same rows, in whatever order their packages were read. */
export function pluginConfigTargetCatalogueDigest(catalogue: unknown): string {
  // The texts are sorted by code unit, the default of sort, so the result does not depend on
  // language. Input that is no catalogue counts as having no rows. generation and signed are left
  // out, so plans with the same rows share a digest.
  const rows = (planOf(catalogue)?.entries ?? []).map(canonicalEntry).sort();
  // The leading name and zero character keep this digest apart from other uses of the same hash.
  // Rows are joined as JSON, whose quoting keeps their borders clear.
  return `sha256:${hash('sha256', `vorn.config-targets.catalogue.v1\0${JSON.stringify(rows)}`)}`;
}
