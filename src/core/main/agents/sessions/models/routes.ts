/** The road from an agent tool to a model through the person's own router: its proof, and how the tool is started on it. */
import { agentModelCatalogue } from '#contracts/shared/ai-tasks/model-catalogue.ts';
import type { AgentModelCatalogue, StructuredSessionRoute } from '#contracts/shared/ai-tasks/session-models.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { sessionRouteSupported } from '../providers/route-environment.ts';

/** The documents of the owner plugin's settings that say which tool uses which router. */
export interface RouteConfiguration {
  /**
   * Read as schema version 1, with rows that tie a `runtimeId` to a `routerId`. Both documents are
   * `unknown` because `rowWith` checks their shape when they are used.
   */
  readonly nativeAgentRoutes: unknown;
  /**
   * Read as schema version 3, with rows that are found by their `id`.
   */
  readonly connections: unknown;
}

/**
 * A text or a list stands for itself. An object with `from` is a placeholder that
 * `agentRouteValue` fills from the route.
 */
export type RouteParameter =
  | string
  | readonly string[]
  | { readonly from: 'model' | 'model-list' | 'base-url' | 'api-root' | 'protocol-family' };

/**
 * `operation` serves each way of authentication that has no entry in `operationByAuth`. A way
 * without an entry in `secretSlots` is started without a key.
 */
export interface RouteLaunchProfile {
  readonly operation: string;
  readonly operationByAuth?: Partial<Record<StructuredSessionRoute['authMode'], string>>;
  /** The operation's binding that takes the router's key. */
  readonly secretSlots?: Partial<Record<StructuredSessionRoute['authMode'], string>>;
  readonly params?: Readonly<Record<string, RouteParameter>>;
}

/**
 * `bindings` carries the name under which the key is kept, not the key itself.
 */
export interface RouteLaunch {
  readonly operationId: string;
  readonly params: Readonly<Record<string, string | readonly string[]>>;
  readonly bindings: Readonly<Record<string, { readonly secret: { readonly key: string } }>>;
}

const ADDRESS = { baseUrl: { from: 'base-url' }, model: { from: 'model' } } as const;

/** The operations that the owner plugin declares for sessions on a route. Their keys travel in different variables. */
const PROFILES = new Map<string, RouteLaunchProfile>([
  [
    'claude',
    {
      operation: 'session.claude.router',
      operationByAuth: { 'x-api-key': 'session.claude.router-key' },
      secretSlots: { bearer: 'routerToken', 'x-api-key': 'routerKey' },
    },
  ],
  [
    'codex',
    {
      operation: 'session.codex.router',
      operationByAuth: { none: 'session.codex.router-open' },
      secretSlots: { bearer: 'routerToken' },
      params: ADDRESS,
    },
  ],
  [
    'copilot',
    {
      operation: 'session.copilot.router',
      operationByAuth: { none: 'session.copilot.router-open' },
      secretSlots: { bearer: 'routerToken' },
    },
  ],
]);

export function agentRouteProfile(providerId: string): { readonly launch: RouteLaunchProfile } | undefined {
  const launch = PROFILES.get(providerId);
  return launch && { launch };
}

export const sessionRouterCompatible = sessionRouteSupported;

/**
 * `/v1//` becomes `/v1`, so addresses that differ only in their closing slashes compare as equal.
 */
function endpointOf(baseUrl: string): string {
  return baseUrl.replace(/\/+$/, '');
}

/** The text whose digest is a connection's version. The key's value is not in it, so a new key keeps the version. */
export function routerConnectionVersionInput(connection: Readonly<Record<string, unknown>>): string {
  // Only these five fields count, so a change of any other field, such as `hasKey`, keeps the
  // version. The address goes in as written: one more closing slash gives a new digest, although
  // `endpointOf` treats both spellings as the same. A missing address counts as an empty one.
  const { id, model, protocol, authMode, baseUrl } = connection;
  return canonicalJson2({ id, model, protocol, authMode, baseUrl: baseUrl ?? '' });
}

/**
 * Gives the first row whose `key` is exactly `value`, and undefined when the document has another
 * shape or schema version. Items that aren't records are passed over.
 */
function rowWith(
  document: unknown,
  schemaVersion: number,
  key: string,
  value: string,
): Readonly<Record<string, unknown>> | undefined {
  if (!isRecord(document) || document['schemaVersion'] !== schemaVersion || !Array.isArray(document['items'])) {
    return undefined;
  }
  return document['items'].filter(isRecord).find((row) => row[key] === value);
}

/** Throws once the tool's route no longer is what the person has configured. */
export function assertSessionModelRouteCurrent(
  route: StructuredSessionRoute,
  providerId: string,
  { nativeAgentRoutes, connections }: RouteConfiguration,
): void {
  const { selection, protocol, authMode, baseUrl } = route;
  const routing = rowWith(nativeAgentRoutes, 1, 'runtimeId', providerId);
  const connection = rowWith(connections, 3, 'id', selection.routerId);
  const address = connection?.['baseUrl'] ?? '';
  // The digest shows that the connection is still the one that was selected; the single fields
  // show that the route's own copies agree with it. A missing routing row already fails the first
  // comparison. A stored key is asked for unless the mode is `none`.
  const isCurrent =
    routing?.['routerId'] === selection.routerId &&
    connection !== undefined &&
    connection['model'] === selection.modelId &&
    connection['protocol'] === protocol &&
    connection['authMode'] === authMode &&
    typeof address === 'string' &&
    endpointOf(address) === endpointOf(baseUrl) &&
    `sha256:${sha256Hex(routerConnectionVersionInput(connection))}` === selection.routerVersion &&
    (authMode === 'none' || connection['hasKey'] === true);
  if (!isCurrent) throw new Error('native_route_router_changed');
  // Comes last, because a route that is still current may use a protocol that the tool can't take,
  // and that has its own code.
  if (!sessionRouterCompatible(providerId, route)) throw new Error('native_route_protocol_incompatible');
}

export function agentRouteValue(
  value: RouteParameter,
  route: StructuredSessionRoute | undefined,
): string | readonly string[] {
  // The test for text has to come first, since `in` throws on a string. Lists have no `from` and
  // are returned here too, so only placeholders need a route.
  if (typeof value === 'string' || !('from' in value)) return value;
  if (!route) throw new Error('native_route_invalid');
  const { modelId } = route.selection;
  const endpoint = endpointOf(route.baseUrl);
  switch (value.from) {
    case 'model':
      return modelId;
    case 'model-list':
      return [modelId];
    case 'base-url':
      return endpoint;
    case 'api-root':
      // Cuts one closing `/v1`, which `endpointOf` has freed of its slashes; an address without it
      // stays whole.
      return endpoint.replace(/\/v1$/, '');
    case 'protocol-family':
      // Any protocol but `anthropic-messages` counts as `openai`.
      return route.protocol === 'anthropic-messages' ? 'anthropic' : 'openai';
    default:
      throw new Error('native_route_invalid');
  }
}

export function agentRouteValues(
  values: Readonly<Record<string, RouteParameter>>,
  route: StructuredSessionRoute | undefined,
): RouteLaunch['params'] {
  // Keeps the names and resolves each value; one that can't be resolved throws, so no partial set
  // comes back.
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, agentRouteValue(value, route)]));
}

export function agentRouteLaunch(launch: RouteLaunchProfile, route: StructuredSessionRoute): RouteLaunch {
  const { authMode, secretKey } = route;
  const slot = launch.secretSlots?.[authMode];
  // With `codex` and `bearer` this gives `session.codex.router`, the address and model as params,
  // and the key's name under `routerToken`. With `none` it gives `session.codex.router-open`, the
  // same params and no binding.
  return {
    operationId: launch.operationByAuth?.[authMode] ?? launch.operation,
    params: agentRouteValues(launch.params ?? {}, route),
    bindings: slot !== undefined && secretKey !== null ? { [slot]: { secret: { key: secretKey } } } : {},
  };
}

/**
 * A provider without a profile throws here instead of being started without its route.
 */
export function structuredRouteOperation(providerId: string, route: StructuredSessionRoute): RouteLaunch {
  const profile = agentRouteProfile(providerId);
  if (!profile) throw new Error('native_route_runtime_unsupported');
  return agentRouteLaunch(profile.launch, route);
}

/** What a routed session shows: the route's models, with the efforts that the tool reports for them. */
export function routedSessionCatalogue(
  { selection, catalogue }: StructuredSessionRoute,
  reported?: AgentModelCatalogue,
): AgentModelCatalogue {
  // Built from the route's rows, so a model that only the tool reports isn't shown. The first
  // reported row that has the model's id or resolves to it supplies the efforts.
  const rows = catalogue.models.map((row) => {
    const told = reported?.models.find(({ id, resolvedModel }) => id === row.id || resolvedModel === row.id);
    // An empty list from the tool doesn't wipe out the efforts that the route already has.
    return told && told.efforts.length > 0 ? { ...row, efforts: told.efforts } : row;
  });
  // Undefined when the catalogue lacks the selected model; the `default` row below then holds just
  // its id and `resolvedModel`.
  const selected = rows.find(({ id }) => id === selection.modelId);
  const { model, effort = null } = reported?.current ?? {};
  // The tool may name a current model that the route doesn't list. The selected model is then
  // given as the current one, while the reported effort is kept.
  const isOwn = model !== undefined && catalogue.models.some(({ id }) => id === model);
  const built = agentModelCatalogue([{ ...selected, id: 'default', resolvedModel: selection.modelId }, ...rows], true, {
    model: isOwn ? model : selection.modelId,
    effort,
  });
  // When no catalogue can be built from these rows, the route's own is returned unchanged, without
  // a `default` row added here.
  return built ?? catalogue;
}
