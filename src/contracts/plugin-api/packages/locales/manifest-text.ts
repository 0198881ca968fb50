/** Where a manifest holds texts that a person reads, and how to change all of them at once. */
import { isPluginManifestRecord, manifestValues } from '../manifest-reading.ts';
import type { PluginContributionKind } from '../manifest.ts';

export const MANIFEST_TEXT_FIELDS: readonly string[] = Object.freeze(['name', 'description', 'group']);

/** A rule that takes localized text in a field lists it here, or its catalogue keys are never resolved. */
export const CONTRIBUTION_TEXT_FIELDS: Readonly<Partial<Record<PluginContributionKind, readonly string[]>>> =
  Object.freeze({
    commands: ['title'],
    views: ['title'],
    sidePanels: ['title'],
    toolbar: ['title'],
    titleBar: ['title', 'text'],
    statusBar: ['text', 'title'],
    activityActions: ['title'],
    snippets: [],
    languages: ['name'],
    settings: ['title', 'description'],
    fileHandlers: ['title'],
    backgroundTasks: ['title', 'description'],
    agentContributions: ['title', 'description'],
  });

/** The kinds whose rows hold a list of records with a text of their own. */
const INNER_TEXTS: Readonly<Record<string, { readonly list: string; readonly field: string }>> = {
  settings: { list: 'options', field: 'title' },
  snippets: { list: 'snippets', field: 'description' },
};

type Change = (value: unknown) => unknown;

/** Copies only what leads to a changed text; with no change it answers the very manifest. */
export function mapPluginManifestLocalizedText<Manifest>(manifest: Manifest, transform: Change): Manifest {
  const changeRow = (row: unknown, kind: string, fields: readonly string[]): unknown => {
    const changed = changeMembers(row, fields, transform);
    const inner = INNER_TEXTS[kind];
    if (!inner) return changed;
    return changeList(changed, inner.list, (entry) => changeMembers(entry, [inner.field], transform));
  };
  const changeKinds: Change = (contributes) =>
    Object.entries(CONTRIBUTION_TEXT_FIELDS).reduce(
      (changed, [kind, fields]) => changeList(changed, kind, (row) => changeRow(row, kind, fields)),
      contributes,
    );
  const withOwnTexts = changeMembers(manifest, MANIFEST_TEXT_FIELDS, transform);
  return changeMembers(withOwnTexts, ['contributes'], changeKinds) as Manifest;
}

function changeMembers(record: unknown, names: readonly string[], change: Change): unknown {
  if (!isPluginManifestRecord(record)) return record;
  let copy: Record<string, unknown> | undefined;
  for (const name of names) {
    if (!Object.hasOwn(record, name)) continue;
    const value = change(record[name]);
    if (!Object.is(value, record[name])) (copy ??= { ...record })[name] = value;
  }
  return copy ?? record;
}

function changeList(record: unknown, name: string, change: Change): unknown {
  return changeMembers(record, [name], (list) => {
    const entries = manifestValues(list);
    const changed = entries.map((entry) => change(entry));
    return changed.every((entry, index) => Object.is(entry, entries[index])) ? list : changed;
  });
}
