/** What names a plugin and its parts, and which generations of the plugin API there are. */

export const PLUGIN_ID_MAX_LENGTH = 128;
export const PLUGIN_ID_RE = /^[a-z0-9][a-z0-9._-]*$/;

export const PLUGIN_API_VERSION = 3;
export const SUPPORTED_PLUGIN_APIS: readonly number[] = Object.freeze([PLUGIN_API_VERSION]);
const RETIRED_PLUGIN_APIS: readonly unknown[] = [1, 2];

/** A manifest is read whole at every start and travels to every window. */
export const PLUGIN_MANIFEST_MAX_BYTES = 1024 * 1024;

/** "product" is a builtin package whose attestation is verified; every other package is "standard". */
export type PluginTrustTier = 'product' | 'standard';
export const PLUGIN_TRUST_TIERS: readonly PluginTrustTier[] = Object.freeze(['product', 'standard']);

// No ":", which parts a secret slot's id from a record's id in a store key.
const LOCAL_ID = /^[a-z][A-Za-z0-9._-]{0,63}$/;
/** The id of a view, a panel, a bar item and the like. Each can be the target of an activation event. */
export const CONTRIBUTION_ID_RE = LOCAL_ID;

export function isPluginId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= PLUGIN_ID_MAX_LENGTH && PLUGIN_ID_RE.test(value);
}

/** The id that a manifest gives one of its own declarations: a secret slot, an origin scope, a dependency. */
export function isPluginLocalId(value: unknown): value is string {
  return typeof value === 'string' && LOCAL_ID.test(value);
}

export function isContributionId(value: unknown): value is string {
  return typeof value === 'string' && CONTRIBUTION_ID_RE.test(value);
}

const CONFIG_KEY = /^[A-Za-z_$][\w$.:/-]{0,255}$/;

/** A name under which a plugin stores one of its settings. */
export function isPluginConfigKey(key: unknown): key is string {
  return typeof key === 'string' && CONFIG_KEY.test(key) && key !== '__proto__';
}

export function isRetiredPluginApi(api: unknown): boolean {
  return RETIRED_PLUGIN_APIS.includes(api);
}

/** Whether a manifest of this API generation describes a worker package, whose files are then validated. */
export function pluginApiRequiresWorkerPackage(api: unknown): boolean {
  return api === PLUGIN_API_VERSION;
}
