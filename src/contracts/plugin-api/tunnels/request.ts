/** A plugin asks for a tunnel by names alone. The host chooses the local side, and resolves the remote one. */
import { MAX_NATIVE_BINDINGS, NATIVE_SLOT_RE } from '../native/names.ts';
import { isBoolean, isRecord } from '../workers/argument-primitives/primitives.ts';
import { either, shape, textLike } from '../workers/argument-primitives/shapes.ts';

/** Entries of each list of a declaration, and params of a request. */
export const PLUGIN_TUNNEL_LIMITS = Object.freeze({ declaredEntries: 16 });

/**
 * A request with any other key is refused, so a new field must be listed here before it can be
 * used.
 */
export const PLUGIN_TUNNEL_REQUEST_FIELDS: readonly string[] = Object.freeze([
  'localToolId',
  'operationId',
  'targetId',
  'bindings',
  'params',
]);
/**
 * These names only pick a clearer sentence at the top level, where they would be refused as
 * unknown anyway. Among the params they are what refuses the key, since "bindAddress" is otherwise
 * a well-formed id.
 */
export const PLUGIN_TUNNEL_LOCAL_PORT_FIELDS: readonly string[] = Object.freeze([
  'port',
  'localPort',
  'listenPort',
  'bindPort',
  'localHost',
  'localAddress',
  'listenAddress',
  'bindAddress',
  'bindScope',
]);

export interface PluginTunnelRequest {
  readonly localToolId: string;
  readonly operationId: string;
  readonly targetId?: string;
  /** Each entity is a ref from the worker, and its payload from the window on. */
  readonly bindings?: Readonly<Record<string, { readonly entity: Readonly<Record<string, unknown>> }>>;
  readonly params?: Readonly<Record<string, boolean | string>>;
}

/** It never begins with "-", so no program takes it for an option. */
export const isPluginTunnelToken = textLike(/^[A-Za-z0-9][\w.-]*$/, 128);
/**
 * Numbers are not accepted: 1 is refused, while the string "1" is a valid token.
 */
export const isTunnelParamValue = either(isBoolean, isPluginTunnelToken);

/**
 * The entity must be the only member; an extra one beside it makes the binding invalid.
 */
const isEntityBinding = shape({ entity: isRecord });

/**
 * Compares whole names with their case, and answers null for a key that is not on the list.
 */
function localSideIssue(key: string): string | null {
  return PLUGIN_TUNNEL_LOCAL_PORT_FIELDS.includes(key)
    ? `a tunnel request cannot name ${key}: the host chooses the local side`
    : null;
}

/**
 * The number of entries is checked before any of them, so an oversized set is refused for its
 * size. An empty object passes.
 */
function bindingsIssue(bindings: unknown): string | null {
  if (!isRecord(bindings)) return 'tunnel bindings must be an object';
  const entries = Object.entries(bindings);
  if (entries.length > MAX_NATIVE_BINDINGS) return `a tunnel request may bind at most ${MAX_NATIVE_BINDINGS} entities`;
  for (const [slot, binding] of entries) {
    if (!NATIVE_SLOT_RE.test(slot)) return `a tunnel binding slot is not a slot id: ${slot}`;
    if (!isEntityBinding(binding)) return `a tunnel binding is a native entity: ${slot}`;
  }
  return null;
}

function paramsIssue(params: unknown): string | null {
  const { declaredEntries } = PLUGIN_TUNNEL_LIMITS;
  if (!isRecord(params)) return 'tunnel params must be an object';
  const entries = Object.entries(params);
  if (entries.length > declaredEntries) return `a tunnel request may name at most ${declaredEntries} params`;
  for (const [key, value] of entries) {
    // Has to come before the id check, which would let such a name through.
    const local = localSideIssue(key);
    if (local !== null) return local;
    if (!isPluginTunnelToken(key as unknown)) return `a tunnel param id is not a local id: ${key}`;
    if (!isTunnelParamValue(value)) return `a tunnel param value must be a declared token: ${key}`;
  }
  return null;
}

/**
 * Answers the sentence for the first fault, or null for a well-formed request. Whether the names
 * are declared anywhere is not decided here; planPluginTunnel does that afterwards.
 */
export function pluginTunnelRequestIssue(request: unknown): string | null {
  if (!isRecord(request)) return 'a tunnel request must be an object';
  // Unknown keys are looked for before required ones, so a request with `localPort` and an empty
  // operationId is told about `localPort`.
  const unknown = Object.keys(request).find((key) => !PLUGIN_TUNNEL_REQUEST_FIELDS.includes(key));
  if (unknown !== undefined) return localSideIssue(unknown) ?? `a tunnel request has no field ${unknown}`;
  const missing = ['localToolId', 'operationId'].find((field) => !isPluginTunnelToken(request[field]));
  if (missing) return `a tunnel request needs a local ${missing}`;
  // Defaults apply to undefined alone; an explicit null goes on to the checks below as it is.
  const { targetId, bindings = {}, params = {} } = request;
  if (targetId !== undefined && !isPluginTunnelToken(targetId)) {
    return 'a tunnel target must be a local id the declaration lists';
  }
  // Params are looked at only once the bindings have no fault.
  return bindingsIssue(bindings) ?? paramsIssue(params);
}

/**
 * Builds on the sentence check, so the type guard and the messages can't disagree about what is
 * valid.
 */
export function isPluginTunnelRequest(request: unknown): request is PluginTunnelRequest {
  return pluginTunnelRequestIssue(request) === null;
}
