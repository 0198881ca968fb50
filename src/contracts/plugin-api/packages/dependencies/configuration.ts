/** The configuration files of other programs that a plugin wants to edit, and its automations over them. */
import { freezeTree } from '../../contracts/freeze-tree.ts';
import { isPluginLocalId } from '../../contracts/identity.ts';
import { asText } from '../../contracts/own.ts';
import { isPluginContractDigest } from '../../services/requirement.ts';
import { hasOnlyKeys, isBoolean, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { textLike } from '../../workers/argument-primitives/shapes.ts';
import { isRepeat, listIssue, optionalListIssue } from '../contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import { manifestProperty, manifestRows, manifestValues, type PluginManifestRecord } from '../manifest-reading.ts';

/**
 * Holds two sets of functions over the same rows. The issue functions judge raw input and return
 * the first problem, or null; the readers turn a manifest into frozen, typed rows without
 * reporting anything, dropping rows that have no string id and filling in other missing members.
 * Both kinds of row share four common fields, so one row check and one reader serve them, with the
 * field of their own added by the caller. Automations refer to targets by id, which makes the
 * targets an input of their check.
 */
export const MAX_PLUGIN_CONFIG_TARGETS = 32;
export const MAX_PLUGIN_CONFIG_TARGET_OPERATIONS = 32;
export const MAX_PLUGIN_CONFIG_AUTOMATIONS = 16;
export const MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS = 16;

/** A service name, with or without "@" and a version. */
export const CATALOG_COORDINATE_RE = /^[A-Za-z][A-Za-z0-9]*(?:[._/-][A-Za-z0-9]+)*(?:@[1-9][0-9]*)?$/;
/**
 * "acme.tool-config@2" matches. "acme..tool" does not, as a separator must be followed by a letter
 * or digit, and "acme@0" does not, as a version begins with 1 to 9.
 */
export const isPluginCatalogCoordinate = textLike(CATALOG_COORDINATE_RE, 160);

/** What every dependency says: its own id, and which entry of the product's catalogues it means. */
export interface PluginDependency {
  readonly id: string;
  readonly catalog: string;
  readonly contractDigest: string;
  readonly required: boolean;
}

export interface PluginConfigTarget extends PluginDependency {
  readonly operations: readonly string[];
}

export interface PluginConfigAutomation extends PluginDependency {
  readonly targetIds: readonly string[];
}

/**
 * The row checks add "operations" or "targetIds" to these, and the result is both the allowed and
 * the mandatory set.
 */
const COMMON_FIELDS = ['id', 'catalog', 'contractDigest', 'required'];

/** Every one of `fields` must be there. */
export function dependencyRowIssue(
  row: unknown,
  fields: readonly string[],
  prefix: 'configTarget' | 'configAutomation',
): PluginManifestIssue | null {
  // A row without an id is still reported, with an empty id in the message.
  const id = manifestProperty(row, 'id') ?? '';
  // Extra keys and missing ones are both refused, and a key set to undefined counts as missing. So
  // "required" has to be written out even when it is false.
  const isWhole = isRecord(row) && hasOnlyKeys(row, fields) && fields.every((field) => row[field] !== undefined);
  if (!isWhole || !isPluginLocalId(id)) return manifestIssue(prefix, { id });
  if (!isPluginCatalogCoordinate(row['catalog'])) return manifestIssue(`${prefix}Catalog`, { id });
  if (!isPluginContractDigest(row['contractDigest'])) return manifestIssue(`${prefix}Digest`, { id });
  return isBoolean(row['required']) ? null : manifestIssue(`${prefix}Required`, { id });
}

export function pluginConfigTargetsIssue(targets: unknown): PluginManifestIssue | null {
  const ids = new Set<unknown>();
  const rule = { invalid: 'configTargets', tooLong: 'configTargetsLimit', max: MAX_PLUGIN_CONFIG_TARGETS } as const;
  return optionalListIssue(targets, rule, (row) => {
    const id = manifestProperty(row, 'id');
    // The order matters: isRepeat records the id as it tests it, so it runs only once the row
    // check has found the id well formed.
    return (
      dependencyRowIssue(row, [...COMMON_FIELDS, 'operations'], 'configTarget') ??
      (isRepeat(ids, id) ? manifestIssue('configTargetDuplicate', { id }) : null) ??
      targetOperationsIssue(manifestProperty(row, 'operations'), id)
    );
  });
}

/**
 * One key serves for a value that is no list and for one that is too long, so the limit goes into
 * the message's variables.
 */
export function targetOperationsIssue(operations: unknown, id: unknown): PluginManifestIssue | null {
  const seen = new Set<string>();
  const key = 'configTargetOperations';
  const max = MAX_PLUGIN_CONFIG_TARGET_OPERATIONS;
  return listIssue(operations, { invalid: key, tooLong: key, max, vars: { id, max } }, (operation) => {
    // A malformed operation is not recorded, and it gives the same issue as a repeated one.
    const isNew = isPluginLocalId(operation) && !isRepeat(seen, operation);
    return isNew ? null : manifestIssue('configTargetOperation', { id, operation });
  });
}

export function pluginConfigAutomationsIssue(automations: unknown, targets: unknown): PluginManifestIssue | null {
  const declared = new Set(manifestRows(targets).map(({ id }) => id));
  // Starts from the target ids, so an automation cannot take the id of a target. It has to be a
  // copy: this set grows with each automation, and if "declared" grew too, an automation "sync"
  // with targetIds ["sync"] would find itself there and pass as if it named a target.
  const ids = new Set(declared);
  const max = MAX_PLUGIN_CONFIG_AUTOMATIONS;
  return optionalListIssue(
    automations,
    { invalid: 'configAutomations', tooLong: 'configAutomationsLimit', max },
    (row) => {
      const id = manifestProperty(row, 'id');
      return (
        dependencyRowIssue(row, [...COMMON_FIELDS, 'targetIds'], 'configAutomation') ??
        (isRepeat(ids, id) ? manifestIssue('configAutomationDuplicate', { id }) : null) ??
        automationTargetsIssue(manifestProperty(row, 'targetIds'), id, declared)
      );
    },
  );
}

/**
 * Unlike a target's operations, this list is checked with nonEmpty set: an automation has to name
 * at least one target.
 */
export function automationTargetsIssue(
  targetIds: unknown,
  id: unknown,
  declared: ReadonlySet<unknown>,
): PluginManifestIssue | null {
  const seen = new Set<string>();
  const key = 'configAutomationTargets';
  const max = MAX_PLUGIN_CONFIG_AUTOMATION_TARGETS;
  return listIssue(targetIds, { invalid: key, tooLong: key, max, nonEmpty: true, vars: { id, max } }, (targetId) => {
    // Compared as text, since the type of the entry is tested only on the next line. An entry that
    // is not a string is then reported as an unknown target.
    if (isRepeat(seen, asText(targetId))) return manifestIssue('configAutomationTargetDuplicate', { id, targetId });
    const isKnown = typeof targetId === 'string' && declared.has(targetId);
    return isKnown ? null : manifestIssue('configAutomationTargetUnknown', { id, targetId });
  });
}

/** The rows of one list of "dependencies" that have an id, frozen, with what `members` reads of each besides. */
export function dependenciesOf<Members>(
  manifest: unknown,
  list: string,
  members: (row: PluginManifestRecord) => Members,
): (PluginDependency & Members)[] {
  // flatMap lets a row be dropped by returning an empty list, so positions in the result may
  // differ from those in the manifest.
  return manifestRows(manifestProperty(manifestProperty(manifest, 'dependencies'), list)).flatMap((row) => {
    const { id, catalog, contractDigest, required } = row;
    if (typeof id !== 'string') return [];
    const pin = { catalog: asText(catalog ?? ''), contractDigest: asText(contractDigest ?? '') };
    // Anything but a literal true reads as not required. The row is a new object, and textsOf
    // gives it a new list, so the deep freeze leaves the manifest's own rows alone.
    return [freezeTree({ id, ...pin, ...members(row), required: required === true })];
  });
}

export function textsOf(list: unknown): string[] {
  return manifestValues(list).map(asText);
}

export function pluginConfigTargets(manifest: unknown): PluginConfigTarget[] {
  return dependenciesOf(manifest, 'configTargets', ({ operations }) => ({ operations: textsOf(operations) }));
}

/**
 * Reads the whole list again on each call. If an unchecked manifest repeats an id, the first row
 * wins.
 */
export function pluginConfigTargetById(manifest: unknown, id: string): PluginConfigTarget | undefined {
  return pluginConfigTargets(manifest).find((target) => target.id === id);
}

export function pluginConfigAutomations(manifest: unknown): PluginConfigAutomation[] {
  return dependenciesOf(manifest, 'configAutomations', ({ targetIds }) => ({ targetIds: textsOf(targetIds) }));
}

export function pluginConfigAutomationById(manifest: unknown, id: string): PluginConfigAutomation | undefined {
  return pluginConfigAutomations(manifest).find((automation) => automation.id === id);
}
