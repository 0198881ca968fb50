/** What becomes of a package's selections, schedules and automations when another version takes its place. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { PLUGIN_UPDATE_HANDOVER_SCHEMA_VERSION } from '../limits.ts';
import { isName, shortDigest } from './basics.ts';

interface Keyed {
  readonly key: string;
}
type Selection = Keyed & { readonly revision: number };

export interface PluginUpdateHandover {
  readonly schemaVersion: number;
  readonly installationId: string;
  /** A selection is dropped only while the journal still holds that revision. */
  readonly selections: { readonly carry: readonly Selection[]; readonly drop: readonly Selection[] };
  readonly schedules: { readonly carry: readonly Keyed[]; readonly disable: readonly Keyed[] };
  /** Nothing is written for these: they are only bound into the digest. */
  readonly automations: { readonly review: readonly (Keyed & { readonly generation: number | string })[] };
  readonly digest: string;
}

/**
 * The digest and the shape check both walk this table. Rows and fields enter the digest in the
 * order given here, so a changed label, or another order, no longer matches digests taken before.
 */
const LISTS = [
  { group: 'selections', name: 'carry', label: 'selection-carry', fields: ['key', 'revision'] },
  { group: 'selections', name: 'drop', label: 'selection-drop', fields: ['key', 'revision'] },
  { group: 'schedules', name: 'carry', label: 'schedule-carry', fields: ['key'] },
  { group: 'schedules', name: 'disable', label: 'schedule-disable', fields: ['key'] },
  { group: 'automations', name: 'review', label: 'automation-review', fields: ['key', 'generation'] },
] as const;

/**
 * Anything that is no plain record answers undefined, so lookups can be nested without a check
 * between them.
 */
function memberOf(value: unknown, name: string): unknown {
  return isPlainRecord(value) ? value[name] : undefined;
}

/** Throws for a malformed list. */
export function handoverDigest(handover: unknown): string {
  const entryLines = LISTS.flatMap(({ group, name, label, fields }) => {
    // An absent list counts as empty here; `pluginUpdateHandoverIssue` is the one that insists on
    // all of them.
    const list = memberOf(memberOf(handover, group), name) ?? [];
    if (!Array.isArray(list) || !list.every(isPlainRecord)) throw new Error('update_handover_invalid');
    // Only the fields in the table are bound: a carried selection with key `a` and revision 3
    // becomes `selection-carry=a@3`.
    return list.map((entry) => `${label}=${fields.map((field) => String(entry[field])).join('@')}`);
  });
  const installationId = memberOf(handover, 'installationId');
  // The handover's own `digest` is left out, so the result is the same before and after it is
  // filled in.
  return shortDigest([
    `handover/${PLUGIN_UPDATE_HANDOVER_SCHEMA_VERSION}`,
    `installation=${isName(installationId) ? installationId : ''}`,
    ...entryLines,
  ]);
}

/** Throws as `handoverDigest` does. */
export function pluginUpdateHandoverIssue(handover: unknown): string | null {
  if (!isPlainRecord(handover)) return 'a handover must be an object';
  if (handover['schemaVersion'] !== PLUGIN_UPDATE_HANDOVER_SCHEMA_VERSION) return 'a handover of another format';
  if (!isName(handover['installationId'])) return 'a handover names its installation';
  // Must come before the digest, which would take a missing list for an empty one.
  if (!LISTS.every(({ group, name }) => Array.isArray(memberOf(handover[group], name)))) {
    return 'a handover carries its five lists';
  }
  // The check above looks at the lists but not into them, so an entry that is no record gets this
  // far and makes `handoverDigest` throw. Callers have to expect both a returned text and an
  // exception.
  return handover['digest'] === handoverDigest(handover) ? null : 'a handover does not match its digest';
}
