/*
 * Decides whether a plugin may declare a point. The checks run in a fixed order and the first that
 * fails gives the answer; a declaration that passes comes back as a frozen copy. `existing` is
 * only read, so the caller must store an accepted point before it asks again, or the duplicate and
 * limit checks would not see it.
 */
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPluginValueSchema, type PluginValueSchema } from '#contracts/plugin-api/contracts/value-schema.ts';
import { hasOnlyKeys, isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { MAX_EXTENSION_POINTS } from './limits.ts';
import { freezeData } from './payloads.ts';

/** A place to which other plugins contribute rows. */
export interface ExtensionPoint {
  /** "namespace.segment"; the namespace is the declaring plugin's id. */
  readonly id: string;
  /** To whom the rows are delivered. */
  readonly owner: string;
  /** Of one row. */
  readonly schema: PluginValueSchema;
  /** The field of a manifest's `contributes` that holds rows for it. */
  readonly manifestKey?: string;
}

/**
 * The end of the answer's code: "duplicate" is sent as "contribution_point_duplicate".
 */
type RefusalKind = 'foreign_namespace' | 'id' | 'owner' | 'schema' | 'duplicate' | 'limit';

export type ExtensionPointAnswer =
  | { readonly ok: true; readonly declaration: ExtensionPoint }
  | { readonly ok: false; readonly code: `contribution_point_${RefusalKind}`; readonly detail: string };

/**
 * Neither part may hold a dot, so an id has exactly one: "notes.panel" passes, "notes.side.panel"
 * does not.
 */
const POINT_ID = /^[a-z0-9][a-z0-9_-]{0,127}\.[a-z0-9][a-z0-9_-]{0,63}$/;
const OWNER = /^[a-z0-9][a-z0-9._:-]{0,127}$/;
const MANIFEST_KEY = /^[a-z][A-Za-z0-9]{0,63}$/;

const matches = (value: unknown, pattern: RegExp): value is string => typeof value === 'string' && pattern.test(value);

/** Checks a declaration; adding it is the caller's. */
export function declareExtensionPoint(
  existing: { has(id: string): boolean; readonly size: number },
  input: unknown,
  declaredBy: unknown,
): ExtensionPointAnswer {
  const refuse = (kind: RefusalKind, detail: string): ExtensionPointAnswer => ({
    ok: false,
    code: `contribution_point_${kind}`,
    detail,
  });
  if (!isPluginId(declaredBy)) return refuse('foreign_namespace', 'unknown declaring principal');
  if (!isRecord(input) || !hasOnlyKeys(input, ['id', 'owner', 'schema', 'manifestKey'])) {
    return refuse('id', 'a point declaration is a closed field set');
  }
  const { id, owner, schema, manifestKey } = input;
  if (!matches(id, POINT_ID)) return refuse('id', 'a point id is namespace.segment with bounded slugs');
  // "notes.panel" gives "notes". The pattern has already proved that there is a dot, so `indexOf`
  // cannot answer -1 here.
  const namespace = id.slice(0, id.indexOf('.'));
  if (namespace !== declaredBy) {
    return refuse('foreign_namespace', `${declaredBy} does not own the namespace ${namespace}`);
  }
  if (!matches(owner, OWNER)) return refuse('owner', 'a point names one bounded owner identity');
  if (manifestKey !== undefined && !matches(manifestKey, MANIFEST_KEY)) {
    return refuse('id', 'a manifest key is a bounded camelCase field name');
  }
  // From here on the details may quote `id`, since its form has been checked.
  if (!isPluginValueSchema(schema)) return refuse('schema', `${id}: the point schema is not a plugin value schema`);
  // This comes before the limit, so a repeated id is called a duplicate even when the registry is
  // full.
  if (existing.has(id)) return refuse('duplicate', `${id} is already declared`);
  // With 255 points declared one more is accepted; with 256 it is refused.
  if (existing.size >= MAX_EXTENSION_POINTS) {
    return refuse('limit', `at most ${MAX_EXTENSION_POINTS} points are declared`);
  }
  // An absent manifest key is left out, not stored as undefined: the registry finds the points
  // bound to a manifest with `in`, and would count a key that holds undefined. The copy also keeps
  // later changes to the caller's schema object out of the declaration.
  return {
    ok: true,
    declaration: freezeData({ id, owner, schema, ...(manifestKey !== undefined && { manifestKey }) }),
  };
}
