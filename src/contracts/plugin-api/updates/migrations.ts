/** How a plugin's stored data gets from one schema version to another, and whether it could get back. */
import { freezeTree } from '../contracts/freeze-tree.ts';
import { isRecord } from '../workers/argument-primitives/primitives.ts';
import { oneOf, wholeNumber } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_UPDATE_LIMITS } from './limits.ts';

/** Always handled in this order. */
export const PLUGIN_SCHEMA_DOMAINS = Object.freeze(['storage', 'settings', 'secrets'] as const);
export type PluginSchemaDomain = (typeof PLUGIN_SCHEMA_DOMAINS)[number];

/** The domain holds no data yet. */
export const PLUGIN_SCHEMA_ABSENT = 'absent';

/**
 * An entry with any key outside this list is refused by name, so a misspelt or additional field
 * can't pass unnoticed.
 */
const MIGRATION_KEYS = ['domain', 'direction', 'from', 'to'];

export const isPluginSchemaDomain = oneOf(...PLUGIN_SCHEMA_DOMAINS);
export const isPluginSchemaVersion = wholeNumber(1);

/**
 * A target names a version for each domain, while stored schemas may leave a domain out. Both
 * functions that walk the domains read a missing one as absent.
 */
export type PluginSchemaTarget = Readonly<Record<PluginSchemaDomain, number>>;
export type PluginStoredSchemas = Readonly<Partial<Record<PluginSchemaDomain, number | typeof PLUGIN_SCHEMA_ABSENT>>>;

export interface PluginMigrationStep {
  readonly domain: PluginSchemaDomain;
  readonly from: number;
  readonly to: number;
}

export interface PluginMigrationDeclaration extends PluginMigrationStep {
  readonly direction: 'forward' | 'reverse';
}

export interface PluginMigrationRequest {
  readonly stored: PluginStoredSchemas;
  readonly target: PluginSchemaTarget;
  readonly declarations?: readonly PluginMigrationDeclaration[] | undefined;
}

export interface PluginMigrationPlan {
  readonly ok: true;
  readonly steps: readonly PluginMigrationStep[];
  /** Created empty at the target, with no code run. */
  readonly fresh: readonly PluginSchemaDomain[];
  readonly unchanged: readonly PluginSchemaDomain[];
}

/**
 * Either the declarations or versions are malformed, and a reason says how, or one domain can't be
 * brought to its target, and its two versions are given.
 */
export type PluginMigrationRefusal = { readonly ok: false } & (
  | { readonly code: 'migration_declaration_invalid'; readonly reason: string }
  | ({ readonly code: 'migration_unsupported' | `${PluginSchemaDomain}_schema_newer` } & PluginMigrationStep)
);

/**
 * A domain whose stored version already equals the target appears in none of the three lists.
 */
export interface PluginReverseReach {
  readonly reversible: boolean;
  readonly carries: readonly PluginSchemaDomain[];
  readonly loses: readonly PluginSchemaDomain[];
  readonly fresh: readonly PluginSchemaDomain[];
  readonly code: 'migration_reverse_absent' | null;
}

/**
 * Returns the first problem found, or null. Unknown keys are looked for before any value is read,
 * and equal versions are compared last, once both are known to be versions.
 */
export function pluginMigrationDeclarationIssue(entry: unknown): string | null {
  if (!isRecord(entry)) return 'a migration entry must be an object';
  const field = Object.keys(entry).find((key) => !MIGRATION_KEYS.includes(key));
  if (field !== undefined) return `a migration entry has no field ${field}`;
  const { domain, direction, from, to } = entry;
  if (!isPluginSchemaDomain(domain)) return 'a migration domain is storage, settings or secrets';
  if (direction !== 'forward' && direction !== 'reverse') return 'a migration direction is forward or reverse';
  if (!isPluginSchemaVersion(from) || !isPluginSchemaVersion(to)) {
    return 'a migration names two positive safe-integer versions';
  }
  return from === to ? 'a migration between one version and itself is not a migration' : null;
}

/**
 * Checks the whole list against the manifest's target. With storage targeted at 3, forward 1 to 3
 * and 2 to 3 may stand together, but forward 1 to 2 is refused, because steps are not chained.
 * Reverse 3 to 1 is accepted only beside forward 1 to 3.
 */
export function pluginMigrationSetIssue(list: unknown, target: PluginSchemaTarget): string | null {
  if (list === undefined) return null;
  if (!Array.isArray(list)) return 'migrations must be a list';
  const max = PLUGIN_UPDATE_LIMITS.declarations;
  // The length is tested before the loop, so an oversized list is refused without reading its
  // entries.
  if (list.length > max) return `a manifest declares at most ${max} migrations`;
  const declarations = list as readonly PluginMigrationDeclaration[];
  const keys = new Set<string>();
  for (const entry of declarations) {
    const issue = pluginMigrationDeclarationIssue(entry);
    if (issue) return issue;
    const key = keyOf(entry);
    if (keys.has(key)) return `two migrations declare ${key}`;
    keys.add(key);
    if (entry.direction === 'forward' && entry.to !== target[entry.domain]) {
      return `a forward ${entry.domain} migration must land on the version this manifest targets`;
    }
  }
  // This needs a second pass: a reverse entry may stand before its forward one, so all keys must
  // be collected first. As each forward entry lands on the target, a reverse one that finds its
  // partner also starts from the target.
  const lone = declarations.find(
    ({ domain, direction, from, to }) =>
      direction === 'reverse' && !keys.has(keyOf({ domain, direction: 'forward', from: to, to: from })),
  );
  return lone ? `a reverse ${lone.domain} migration needs the forward one it undoes` : null;
}

/**
 * Gives, for example, "storage/forward/1/3". Duplicates, reverse partners and wanted steps are all
 * found by comparing this text.
 */
function keyOf({ domain, direction, from, to }: PluginMigrationDeclaration): string {
  return [domain, direction, from, to].join('/');
}

function declares({ declarations = [] }: PluginMigrationRequest, wanted: PluginMigrationDeclaration): boolean {
  return declarations.some((declaration) => keyOf(declaration) === keyOf(wanted));
}

/** At most one declared step for each domain: migrations are never chained. */
export function planPluginSchemaMigration(
  request: PluginMigrationRequest,
): PluginMigrationPlan | PluginMigrationRefusal {
  const invalid = (reason: string) =>
    Object.freeze({ ok: false, code: 'migration_declaration_invalid', reason } as const);
  // The set is checked before any domain is planned, so one bad declaration refuses the plan even
  // if no domain would have used it.
  const issue = pluginMigrationSetIssue(request.declarations, request.target);
  if (issue) return invalid(issue);
  const steps: PluginMigrationStep[] = [];
  const fresh: PluginSchemaDomain[] = [];
  const unchanged: PluginSchemaDomain[] = [];
  for (const domain of PLUGIN_SCHEMA_DOMAINS) {
    const from = request.stored[domain] ?? PLUGIN_SCHEMA_ABSENT;
    const to = request.target[domain];
    // The target version has to be tested here because the check of the set only compares it with
    // forward entries, and there may be none.
    if (!isPluginSchemaVersion(to) || (from !== PLUGIN_SCHEMA_ABSENT && !isPluginSchemaVersion(from))) {
      return invalid(`a ${domain} schema version is not one`);
    }
    // Absence is settled first, so the comparisons further down deal with two numbers. An absent
    // domain needs no declaration.
    if (from === PLUGIN_SCHEMA_ABSENT) fresh.push(domain);
    else if (from === to) unchanged.push(domain);
    else if (declares(request, { domain, direction: 'forward', from, to }) && from < to)
      steps.push({ domain, from, to });
    else {
      // Reached for an undeclared step or a downward one. Stored 4 with target 3 gives
      // "storage_schema_newer" even when a forward 4 to 3 is declared, since a step must also
      // rise. Stored 1 with target 3 and no declaration gives "migration_unsupported".
      const code = from > to ? (`${domain}_schema_newer` as const) : 'migration_unsupported';
      // The first domain that fails ends the planning, and steps already gathered for earlier
      // domains are dropped with it.
      return Object.freeze({ ok: false, code, domain, from, to });
    }
  }
  return freezeTree({ ok: true, steps, fresh, unchanged });
}

/** What a return to the previous package would do to the data. Ask it once the forward plan has succeeded. */
export function pluginReverseMigrationReach(request: PluginMigrationRequest): PluginReverseReach {
  const carries: PluginSchemaDomain[] = [];
  const loses: PluginSchemaDomain[] = [];
  const fresh: PluginSchemaDomain[] = [];
  for (const domain of PLUGIN_SCHEMA_DOMAINS) {
    // The names swap sides here: the way back starts at the target and ends at what is stored now.
    const to = request.stored[domain] ?? PLUGIN_SCHEMA_ABSENT;
    const from = request.target[domain];
    if (to === PLUGIN_SCHEMA_ABSENT) fresh.push(domain);
    else if (to !== from)
      (declares(request, { domain, direction: 'reverse', from, to }) ? carries : loses).push(domain);
  }
  // Fresh domains don't count against a return, since there was no earlier data to carry back.
  // Stored storage 1 with target 3 is reversible only if reverse 3 to 1 is declared.
  const reversible = loses.length === 0;
  return freezeTree({ reversible, carries, loses, fresh, code: reversible ? null : 'migration_reverse_absent' });
}
