/** "permissionScopes": the origins that a plugin talks to, and what the host may do with secrets on the way. */
import { isPluginLocalId } from '../contracts/identity.ts';
import { faultyField, isRepeat } from '../packages/contributions/rows.ts';
import { manifestIssue, type PluginManifestIssue } from '../packages/manifest-issue.ts';
import { manifestProperty, manifestValues } from '../packages/manifest-reading.ts';
import { admittedPluginSecretSlotById, isPluginSecretKind, type PluginSecretKind } from '../secrets/slots.ts';
import { hasOnlyKeys, isBoolean, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  oneOf,
  optional,
  shape,
  wholeNumber,
  type Members,
  type Shaped,
} from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_HTTP_METHODS, PLUGIN_HTTP_SCOPE_LIMITS as LIMITS } from './limits.ts';
import { canonicalPluginHttpOrigin } from './origins.ts';
import { placementIssue, pluginSecretPointerIssue, type PluginSecretPlacement } from './placements.ts';

/**
 * None of the three is optional, so a scope that declares `largeDownload` has to state its cap and
 * both times.
 */
const LARGE_DOWNLOAD = {
  maxBytes: wholeNumber(1),
  idleTimeoutMs: wholeNumber(LIMITS.largeDownloadIdleMinMs, LIMITS.largeDownloadIdleMaxMs),
  totalTimeoutMs: wholeNumber(LIMITS.largeDownloadTotalMinMs, LIMITS.largeDownloadTotalMaxMs),
};
const LARGE_DOWNLOAD_FIELDS = Object.keys(LARGE_DOWNLOAD);
export type PluginLargeDownload = Shaped<typeof LARGE_DOWNLOAD>;

const isBinding = shape({ originScopeId: isPluginLocalId, slotId: isPluginLocalId });
const CAPTURE = {
  id: isPluginLocalId,
  methods: distinct(listOf(oneOf(...PLUGIN_HTTP_METHODS), 1, PLUGIN_HTTP_METHODS.length)),
  maxBytes: wholeNumber(1, LIMITS.captureBytes),
  // The type guard makes this member a string in `PluginResponseCapture`; a plain boolean test
  // would not tell the type. The pointer follows the same rules as that of a placement.
  jsonPointer: (value: unknown): value is string => pluginSecretPointerIssue(value) === null,
  allowedSecretSlots: optional(distinct(listOf(isPluginLocalId, 0, LIMITS.captureTargets))),
  allowedHttpBindings: optional(listOf(isBinding, 0, LIMITS.captureTargets)),
};
/** A text that the host takes out of an answer and keeps as a secret, and where it may go from there. */
export type PluginResponseCapture = Shaped<typeof CAPTURE>;

/**
 * `kind` and `placement` depend on each other: `client-private-key` goes with `opaque-bytes`, and
 * the other placements go with `utf8-text`.
 */
export interface PluginRequestSecretSlot {
  readonly id: string;
  readonly kind: PluginSecretKind;
  readonly placement: PluginSecretPlacement;
}

/**
 * A scope needs at least one fixed origin or `allowUserOrigins`, or else `scopeIssue` refuses it.
 * The optional lists of slots and captures may be left out but not be empty.
 */
export interface PluginHttpOriginScope {
  readonly id: string;
  readonly fixed?: readonly string[];
  /** The person may add origins. */
  readonly allowUserOrigins?: boolean;
  /** Its requests may prove who sends them with a private key. */
  readonly clientAuth?: boolean;
  readonly requestSecretSlots?: readonly PluginRequestSecretSlot[];
  readonly responseCaptures?: readonly PluginResponseCapture[];
  readonly largeDownload?: PluginLargeDownload;
}

export interface PluginPermissionScopes {
  readonly http: { readonly origins: readonly PluginHttpOriginScope[] };
}

const isOrigin = (value: unknown): boolean => canonicalPluginHttpOrigin(value) !== null;
/**
 * The placement is tested only for being a record here. Its members depend on `kind` and on the
 * `clientAuth` of the scope, so `placementIssue` looks at them afterwards.
 */
const REQUEST_SLOT: Members = { id: isPluginLocalId, kind: isPluginSecretKind, placement: isRecord };
/**
 * This is the first pass over a scope: sizes, plain members and distinct ids. The contents of
 * slots, captures and `largeDownload` are left to the later steps of `scopeIssue`, which can then
 * name the inner field.
 */
const SCOPE: Members = {
  id: isPluginLocalId,
  fixed: optional(distinct(listOf(isOrigin, 0, LIMITS.fixedOrigins))),
  allowUserOrigins: optional(isBoolean),
  clientAuth: optional(isBoolean),
  requestSecretSlots: optional(distinct(listOf(isRecord, 1, LIMITS.requestSecretSlots), (slot) => slot['id'])),
  responseCaptures: optional(distinct(listOf(isRecord, 1, LIMITS.responseCaptures), (capture) => capture['id'])),
  largeDownload: optional(isRecord),
};

export function largeDownloadIssue(value: unknown): string | null {
  // An unknown key puts the whole object at fault, while a bad value is reported by its own path,
  // such as `largeDownload.maxBytes`.
  if (!isRecord(value) || !hasOnlyKeys(value, LARGE_DOWNLOAD_FIELDS)) return 'largeDownload';
  const field = faultyField(value, LARGE_DOWNLOAD);
  return field === null ? null : `largeDownload.${field}`;
}

/** Null, or the path of the field at fault. */
export function scopeIssue(scope: unknown): string | null {
  if (!isRecord(scope)) return 'scope';
  // This has to come before the members are taken apart, since the loops below count on lists that
  // hold records.
  const field = faultyField(scope, SCOPE);
  if (field !== null) return field;
  const { fixed, allowUserOrigins, clientAuth, requestSecretSlots, responseCaptures, largeDownload } = scope;
  // Without a fixed origin and without leave for the person to add one, the scope could reach
  // nothing.
  if (manifestValues(fixed).length === 0 && allowUserOrigins !== true) return 'fixed';
  // `SCOPE` has let only records through, so this filter drops nothing and just gives the elements
  // their type.
  for (const slot of manifestValues(requestSecretSlots).filter(isRecord)) {
    // The placement is examined only once the slot's own fields are sound. A wrong scheme comes
    // out as `requestSecretSlots.placement.scheme`, without telling which slot has it.
    const fault = faultyField(slot, REQUEST_SLOT) ?? placementIssue(slot['placement'], slot['kind'], clientAuth);
    if (fault !== null) return `requestSecretSlots.${fault}`;
  }
  for (const capture of manifestValues(responseCaptures).filter(isRecord)) {
    const fault = faultyField(capture, CAPTURE);
    if (fault !== null) return `responseCaptures.${fault}`;
  }
  return largeDownload === undefined ? null : largeDownloadIssue(largeDownload);
}

/** `capabilities` are the required ones, by their exact names. */
export function pluginPermissionScopesIssue(scopes: unknown, capabilities: unknown): PluginManifestIssue | null {
  if (scopes === undefined) return null;
  const refuse = (field: string) => manifestIssue('manifestPermissionScopes', { field });
  if (!isRecord(scopes)) return refuse('permissionScopes');
  // The first key other than `http` decides the answer, even when `http` itself is faulty too. Two
  // names get an issue of their own, which says that the scope is unsupported and not that the
  // field is wrong.
  const key = Object.keys(scopes).find((name) => name !== 'http');
  if (key === 'workspace' || key === 'externalOpen')
    return manifestIssue('manifestPermissionScopeUnsupported', { key });
  if (key !== undefined) return refuse(key);
  const { http } = scopes;
  if (!isRecord(http) || !hasOnlyKeys(http, ['origins'])) return refuse('http');
  const held = manifestValues(capabilities);
  if (!held.includes('http')) return refuse('http capability');
  const { origins } = http;
  if (!Array.isArray(origins) || origins.length === 0 || origins.length > LIMITS.scopes) return refuse('http.origins');

  // The set lives outside the loop, so that an id is compared with those of the scopes before it.
  const ids = new Set<unknown>();
  for (const scope of origins) {
    // The id is read before the scope has been checked, so that an issue can name the scope even
    // if the scope is invalid.
    const id = manifestProperty(scope, 'id') ?? '';
    // The order matters: `unmetNeed` takes a typed scope, and only a scope without an issue
    // reaches it.
    const field = scopeIssue(scope) ?? (isRepeat(ids, id) ? 'duplicate id' : unmetNeed(scope, held));
    if (field !== null) return manifestIssue('manifestHttpOriginScope', { id, field });
  }
  // These totals cover the whole package, on top of the limits for each scope: scopes with three
  // and two slots count as five. They are taken last, when every scope has passed by itself.
  const count = (list: string) => origins.flatMap((scope) => manifestValues(manifestProperty(scope, list))).length;
  const fits =
    count('requestSecretSlots') <= LIMITS.packageRequestSecretSlots &&
    count('responseCaptures') <= LIMITS.packageResponseCaptures;
  return fits ? null : refuse('http.origins aggregate');
}

/**
 * Tells which capability the scope lacks for what it declares. The mere presence of a member makes
 * the need, and `files` is asked for whether or not `secrets` is held.
 */
function unmetNeed(scope: PluginHttpOriginScope, held: readonly unknown[]): string | null {
  if (scope.largeDownload && !held.includes('files')) return 'largeDownload requires files';
  if (held.includes('secrets')) return null;
  if (scope.responseCaptures) return 'responseCaptures require secrets';
  return scope.requestSecretSlots ? 'requestSecretSlots require secrets' : null;
}

/** The valid scopes, in the order declared. */
export function pluginHttpOriginScopes(manifest: unknown): PluginHttpOriginScope[] {
  // The reduction walks down one name at a time, from the manifest to `permissionScopes`, then
  // `http`, then `origins`.
  const origins = ['permissionScopes', 'http', 'origins'].reduce(manifestProperty, manifest);
  // Invalid scopes are left out without an issue. Repeated ids, capabilities and package totals
  // are not looked at here; `pluginPermissionScopesIssue` reports those.
  return manifestValues(origins).filter((scope): scope is PluginHttpOriginScope => scopeIssue(scope) === null);
}

export function admittedPluginHttpOriginScopeById(manifest: unknown, id: string): PluginHttpOriginScope | undefined {
  // The first valid scope with the id wins, and an id found only on an invalid scope gives
  // undefined.
  return pluginHttpOriginScopes(manifest).find((scope) => scope.id === id);
}

/** Slots need the capability, and a captured text may go only where one text has a place. */
export function pluginSecretDeclarationGraphIssue(manifest: unknown): PluginManifestIssue | null {
  const slots = manifestValues(manifestProperty(manifest, 'secretSlots'));
  // The first slot stands for all of them in the issue, since the missing capability is the same
  // for each.
  if (slots.length > 0 && !manifestValues(manifestProperty(manifest, 'capabilities')).includes('secrets')) {
    const id = manifestProperty(slots[0], 'id') ?? '';
    return manifestIssue('manifestSecretSlot', { id, field: 'secrets capability' });
  }
  const scopes = pluginHttpOriginScopes(manifest);
  // The target is looked up among the valid scopes only. An unknown scope or slot yields undefined
  // and therefore false, so a binding that leads nowhere is refused like one of the wrong type.
  const takesOneText = ({ originScopeId, slotId }: { originScopeId: string; slotId: string }): boolean => {
    const slot = scopes.find(({ id }) => id === originScopeId)?.requestSecretSlots?.find(({ id }) => id === slotId);
    return slot?.placement.type === 'header' || slot?.placement.type === 'json-string';
  };
  // A slot that is not found has no kind, so it counts as unable to keep text.
  const keepsText = (id: string): boolean => admittedPluginSecretSlotById(manifest, id)?.kind === 'utf8-text';
  for (const scope of scopes) {
    // Lists that were left out become empty, and `every` holds for an empty list, so a capture
    // without targets passes.
    for (const { id, allowedHttpBindings = [], allowedSecretSlots = [] } of scope.responseCaptures ?? []) {
      if (allowedHttpBindings.every(takesOneText) && allowedSecretSlots.every(keepsText)) continue;
      return manifestIssue('manifestHttpOriginScope', { id: scope.id, field: `responseCaptures.${id}` });
    }
  }
  return null;
}
