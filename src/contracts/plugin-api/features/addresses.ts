/** Where a container finds a package's feature modules. Each address belongs to one generation of one session. */
import { isPlainRecord } from '../../shared/channels/checks.ts';
import { pluginRealmOrigin } from '../workers/runtime-graph.ts';

/** Every feature is pinned and addressed for each session, so a package has few. */
export const MAX_PLUGIN_FEATURE_ENTRIES = 32;

const FEATURE_ID = /^[a-z][A-Za-z0-9_-]{0,63}$/;
const SESSION = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const GENERATION = /^[0-9a-f]{32}$/;
const FEATURE_URL = /^vorn-plugin-container:\/\/[0-9a-f]{32}\/feature\/([^/]+)\/([^/]+)\/([^/]+)\.mjs$/;

/** Feature id → address of its module. */
export type PluginFeatureUrls = Readonly<Record<string, string>>;

/** Ids are keys of records and path segments, so the names that every object has are none. */
export function isPluginFeatureId(value: unknown): value is string {
  return typeof value === 'string' && FEATURE_ID.test(value) && value !== 'constructor' && value !== 'prototype';
}

/** The distinct ids of a package's feature entries. */
export function isPluginFeatureIds(value: unknown): value is readonly string[] {
  if (!Array.isArray(value) || value.length > MAX_PLUGIN_FEATURE_ENTRIES) return false;
  const ids = new Set<unknown>(value);
  return ids.size === value.length && [...ids].every(isPluginFeatureId);
}

export function pluginFeatureAssetUrl(origin: string, session: string, generation: string, id: string): string {
  if (!isFeatureIdentity(session, generation, id)) throw new Error('Invalid feature identity');
  return `${pluginRealmOrigin(origin)}/feature/${session}/${generation}/${id}.mjs`;
}

export function isPluginFeatureAssetUrl(value: unknown): value is string {
  return featureIdOf(value) !== null;
}

export function isPluginFeatureUrls(value: unknown): value is PluginFeatureUrls {
  if (!isPlainRecord(value)) return false;
  const keys = Reflect.ownKeys(value);
  return (
    keys.length <= MAX_PLUGIN_FEATURE_ENTRIES &&
    keys.every((key) => featureIdOf(Object.getOwnPropertyDescriptor(value, key)?.value) === key)
  );
}

function featureIdOf(address: unknown): string | null {
  const [, session, generation, id] = (typeof address === 'string' ? FEATURE_URL.exec(address) : null) ?? [];
  return id !== undefined && isFeatureIdentity(session, generation, id) ? id : null;
}

function isFeatureIdentity(session: unknown, generation: unknown, id: unknown): boolean {
  return (
    typeof session === 'string' &&
    SESSION.test(session) &&
    typeof generation === 'string' &&
    GENERATION.test(generation) &&
    isPluginFeatureId(id)
  );
}
