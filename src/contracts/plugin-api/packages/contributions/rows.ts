/** What the tests of all contributions have in common: a bounded list, read in order until the first fault. */
import type { Members } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, type PluginManifestIssue, type PluginManifestIssueKey } from '../manifest-issue.ts';

export interface ListRule {
  /** For what is no list, and for an empty one where that is refused. */
  readonly invalid: PluginManifestIssueKey;
  readonly tooLong: PluginManifestIssueKey;
  readonly max: number;
  readonly nonEmpty?: true;
  /** Which row the list belongs to. */
  readonly vars?: Readonly<Record<string, unknown>>;
}

type EntryTest = (entry: unknown) => PluginManifestIssue | null;

/** A list that must be there. Its holes are tested as absent entries. */
export function listIssue(list: unknown, rule: ListRule, entryIssue: EntryTest): PluginManifestIssue | null {
  if (!Array.isArray(list) || (rule.nonEmpty && list.length === 0)) return manifestIssue(rule.invalid, rule.vars);
  if (list.length > rule.max) return manifestIssue(rule.tooLong, { ...rule.vars, max: rule.max });
  for (const entry of list) {
    const issue = entryIssue(entry);
    if (issue) return issue;
  }
  return null;
}

export function optionalListIssue(list: unknown, rule: ListRule, entryIssue: EntryTest): PluginManifestIssue | null {
  return list === undefined ? null : listIssue(list, rule, entryIssue);
}

/** Notes a value, and answers whether it had been noted before. */
export function isRepeat<Value>(seen: Set<Value>, value: Value): boolean {
  return seen.size === seen.add(value).size;
}

export function isDeclaredCommand(command: unknown, commandIds: ReadonlySet<string>): command is string {
  return typeof command === 'string' && commandIds.has(command);
}

/** A fresh record of those fields that a row has, in the order given: callers compare projections by their text. */
export function presentFields<Row>(
  row: Readonly<Record<string, unknown>>,
  fields: readonly (keyof Row & string)[],
): Row {
  return Object.fromEntries(
    fields.filter((field) => row[field] !== undefined).map((field) => [field, row[field]]),
  ) as Row;
}

/** The first member that a closed row does not have, else the first that fails its check, else null. */
export function faultyField(row: Readonly<Record<string, unknown>>, members: Members): string | null {
  const unknown = Object.keys(row).find((name) => !Object.hasOwn(members, name));
  return unknown ?? Object.entries(members).find(([name, test]) => !test(row[name]))?.[0] ?? null;
}
