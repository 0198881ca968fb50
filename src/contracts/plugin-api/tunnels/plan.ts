/** Holds a tunnel request against what the product's catalogue declares for its operation. */
import { sha256Hex } from '../../shared/json/sha256.ts';
import { canonicalJson } from '../contracts/canonical-json.ts';
import { isRecord, isWholeNumber, membersOf } from '../workers/argument-primitives/primitives.ts';
import { having, listOf, oneOf } from '../workers/argument-primitives/shapes.ts';
import {
  isPluginTunnelRequest,
  isPluginTunnelToken,
  isTunnelParamValue,
  PLUGIN_TUNNEL_LIMITS,
  type PluginTunnelRequest,
} from './request.ts';

/**
 * Hashed along with the row, so a new value here changes each digest, even for rows that stayed
 * the same.
 */
const CONTRACT_FORMAT = 'vorn.tunnel-contract@1';

/** A dynamic forward on an interface would be an open proxy. */
const SCOPES_OF_CLASS = {
  'local-forward': ['loopback', 'interface'],
  'remote-forward': ['loopback', 'interface'],
  'dynamic-forward': ['loopback'],
} as const;

export type PluginTunnelClass = keyof typeof SCOPES_OF_CLASS;
export type PluginTunnelBindScope = 'loopback' | 'interface';

export const isTunnelClass = oneOf('local-forward', 'remote-forward', 'dynamic-forward');
export const isAddressFamily = oneOf('ipv4', 'ipv6');

/**
 * The class is tested first because it serves as the key of the lookup; an unknown one would find
 * no list to search. "dynamic-forward" with "interface" gives false, "local-forward" with
 * "interface" gives true.
 */
export function isPluginTunnelClassScope(tunnelClass: unknown, scope: unknown): scope is PluginTunnelBindScope {
  return isTunnelClass(tunnelClass) && SCOPES_OF_CLASS[tunnelClass].some((allowed) => allowed === scope);
}

export const PLUGIN_TUNNEL_PLAN_REFUSALS = Object.freeze({
  effectMissing: 'tunnel_effect_missing',
  declarationInvalid: 'tunnel_declaration_invalid',
  requestInvalid: 'tunnel_request_invalid',
  operationUndeclared: 'tunnel_operation_undeclared',
  targetUndeclared: 'tunnel_target_undeclared',
  paramUndeclared: 'tunnel_param_undeclared',
  bindingUndeclared: 'tunnel_binding_undeclared',
} as const);

export interface PluginTunnelDeclaration {
  readonly localToolId: string;
  readonly operationId: string;
  readonly class: PluginTunnelClass;
  readonly bindScope: PluginTunnelBindScope;
  readonly targetIds: readonly string[];
  readonly bindingIds: readonly string[];
  /**
   * A request must match one of the listed values exactly. The boolean true and the string "true"
   * are both valid values, but they are different ones.
   */
  readonly params: readonly { readonly id: string; readonly values: readonly (boolean | string)[] }[];
}

/**
 * Testing `refusal` for null tells the two forms apart; only then are the other members there to
 * read.
 */
export type PluginTunnelPlan =
  | { readonly refusal: string }
  | {
      readonly refusal: null;
      readonly request: PluginTunnelRequest;
      readonly class: PluginTunnelClass;
      readonly bindScope: PluginTunnelBindScope;
      readonly plannedAt: number;
    };

const { declaredEntries } = PLUGIN_TUNNEL_LIMITS;
const isTokenList = listOf(isPluginTunnelToken, 0, declaredEntries);
/**
 * At least one value is needed, since a param with an empty list could never be matched by a
 * request. The id lists may be empty.
 */
const isValueList = listOf(isTunnelParamValue, 1, declaredEntries);
const isParam = having(isRecord, ({ id, values }) => isPluginTunnelToken(id) && isValueList(values));

/**
 * The order matters: the first field that fails is the one reported.
 */
const DECLARATION_FIELDS = Object.entries({
  localToolId: isPluginTunnelToken,
  operationId: isPluginTunnelToken,
  targetIds: isTokenList,
  bindingIds: isTokenList,
  params: listOf(isParam, 0, declaredEntries),
});

/** The first offending field, "declaration" for no record at all, or null. Class and scope are the planner's. */
export function declarationIssue(declaration: unknown): string | null {
  if (!isRecord(declaration)) return 'declaration';
  // `find` answers the pair of name and test, of which only the name is returned; with no failing
  // pair the result is null.
  return DECLARATION_FIELDS.find(([field, test]) => !test(declaration[field]))?.[0] ?? null;
}

function refused(key: keyof typeof PLUGIN_TUNNEL_PLAN_REFUSALS): PluginTunnelPlan {
  return Object.freeze({ refusal: PLUGIN_TUNNEL_PLAN_REFUSALS[key] });
}

/** `effect` is what the resolution of the delegated effect answered; its refusal is the plan's. */
export function planPluginTunnel(input: {
  readonly effect: unknown;
  readonly request: unknown;
  readonly declaration: PluginTunnelDeclaration;
  readonly nowMs: number;
}): PluginTunnelPlan {
  const { effect: grant, request, nowMs } = membersOf(input);
  const { effect, binding, refusal } = membersOf(grant);
  // A refusal given as text goes through unchanged, so a plan's refusal may also be a code that is
  // not in PLUGIN_TUNNEL_PLAN_REFUSALS.
  if (typeof refusal === 'string') return Object.freeze({ refusal });
  // The refusal has to be exactly null here; undefined or another value that is not text counts as
  // a missing effect.
  if (effect !== 'network-tunnel' || refusal !== null || !isRecord(binding)) return refused('effectMissing');
  const { declaration } = input;
  // Comes before the request's own check, so a faulty declaration is reported as such even when
  // the request is malformed too. Class and scope are tested as a pair, as neither is valid
  // without the other.
  if (declarationIssue(declaration) !== null || !isPluginTunnelClassScope(declaration.class, declaration.bindScope)) {
    return refused('declarationInvalid');
  }
  if (!isPluginTunnelRequest(request)) return refused('requestInvalid');

  // The defaults turn absent params and bindings into empty ones, which pass the checks below.
  const { localToolId, operationId, targetId, params = {}, bindings = {} } = request;
  const isDeclared = localToolId === declaration.localToolId && operationId === declaration.operationId;
  // The effect names the operation `catalogOperationId`, the request `operationId`. Request,
  // declaration and effect must all agree on the same pair of ids.
  const isGranted = localToolId === binding['localToolId'] && operationId === binding['catalogOperationId'];
  if (!isDeclared || !isGranted) return refused('operationUndeclared');
  // A request without a target passes, and its plan then names none either.
  if (targetId !== undefined && !declaration.targetIds.includes(targetId)) return refused('targetUndeclared');
  // Id and value must match within the same declared param: addressFamily "ipv6" is refused where
  // only ["ipv4"] is listed. A declared param that the request leaves out is no reason to refuse.
  for (const [id, value] of Object.entries(params)) {
    if (!declaration.params.some((param) => param.id === id && param.values.includes(value))) {
      return refused('paramUndeclared');
    }
  }
  // Only the slot names are compared here; the entities in them are not looked at.
  if (!Object.keys(bindings).every((slot) => declaration.bindingIds.includes(slot)))
    return refused('bindingUndeclared');
  // An unusable clock value becomes 0 and does not refuse the plan.
  const plannedAt = isWholeNumber(nowMs) ? nowMs : 0;
  return Object.freeze({
    refusal: null,
    request,
    class: declaration.class,
    bindScope: declaration.bindScope,
    plannedAt,
  });
}

/** What a row of the catalogue promises whoever asks for its tunnel. How the provider does it is no part of that. */
export interface ProductTunnelContract {
  readonly packageId: string;
  readonly localToolId: string;
  readonly operationId: string;
  readonly class: string;
  readonly targetIds: readonly string[];
  readonly addressFamilies: readonly string[];
  readonly bindScopes: readonly string[];
  readonly sourceKind: string;
  readonly authorization: string;
}

/** What the row's own `contractDigest` must be. The order within its lists doesn't count. */
export function productTunnelContractDigest(row: ProductTunnelContract): string {
  const { packageId, localToolId, operationId, sourceKind, authorization } = row;
  // A field added to the contract must be added here as well, or the digest won't change with it.
  // `toSorted` copies, so the row's own lists keep their order; duplicates stay, so ["a", "a"] and
  // ["a"] give different digests.
  const contract = {
    format: CONTRACT_FORMAT,
    packageId,
    localToolId,
    operationId,
    class: row.class,
    targetIds: row.targetIds.toSorted(),
    addressFamilies: row.addressFamilies.toSorted(),
    bindScopes: row.bindScopes.toSorted(),
    sourceKind,
    authorization,
  };
  return `sha256:${sha256Hex(canonicalJson(contract))}`;
}
