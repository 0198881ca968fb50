/** Turns what a plugin has named into where a tunnel leads. The provider's program decides it, and the host checks it. */
import type { HostCodec } from '../services/contract.ts';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import type { PluginTunnelRequest } from '#contracts/plugin-api/tunnels/request.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { nullable, optional, shape, type Tested } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import {
  routeAdmitted,
  TUNNEL_LOOPBACK,
  TUNNEL_TARGET_UNAVAILABLE,
  type TunnelOperation,
  type TunnelOperationRow,
  type TunnelProvider,
  type TunnelRoute,
} from './catalogue.ts';
import { TUNNEL_FAILED, TunnelError, type TunnelCurrency } from './errors.ts';
import { isIdentitySelection, pinTunnelSecret, type ReadTunnelSecret } from './identity.ts';
import type { TunnelLaunch, TunnelProviderLauncher } from './launcher.ts';
import { MAX_TUNNEL_QUERIES, MAX_TUNNEL_QUERY_OUTPUT } from './limits.ts';
import { isQueryArguments, launchSelection, runTunnelProvider, type TunnelLaunchSelection } from './provider-tasks.ts';
import type { SavedTargets } from './saved-targets.ts';
import { probeFreePort } from './sockets.ts';

/**
 * Nothing listens yet when this is handed out. The target and its copy of the route are frozen,
 * and `launch` works from the values that were checked while it was made.
 */
export interface TunnelTarget {
  readonly operation: TunnelOperation;
  readonly route: TunnelRoute;
  /** How the person is told of it. */
  readonly description: unknown;
  /** The same for a tunnel that another plugin asks for. */
  readonly variables: unknown;
  /** The same for two resolutions that lead to the same place in the same way. */
  readonly fingerprint: string;
  /**
   * Takes a currency of its own, so that a launch does not lean on the one under which the target
   * was resolved.
   */
  launch(currency: TunnelCurrency): Promise<TunnelLaunch>;
}

/**
 * A consumer without a matching saved connection gets the constant as an ordinary answer. Answers
 * of the provider that do not pass the checks are thrown as `TunnelError` instead.
 */
export type TunnelTargetAnswer = TunnelTarget | typeof TUNNEL_TARGET_UNAVAILABLE;

export interface TunnelResolution extends TunnelCurrency {
  readonly row: TunnelOperationRow;
  readonly operation: TunnelOperation;
  readonly provider: TunnelProvider;
  readonly codec: HostCodec;
  readonly catalog: SavedTargets;
  readonly request: PluginTunnelRequest;
  /** For a tunnel that a consumer asks for: what it has saved, and which of it is meant. */
  readonly consumer: { readonly catalog: SavedTargets; readonly selector: unknown } | null;
  /** Addresses by which other computers reach this one. */
  readonly interfaces: readonly string[];
  readonly manifest: unknown;
  readonly readSecret: ReadTunnelSecret;
  readonly launcher: Pick<TunnelProviderLauncher, 'query' | 'launch'>;
  readonly directory: string;
}

/**
 * The provider's program may answer with a query in place of a result. The host then runs it and
 * asks again.
 */
const isQuery = shape({ query: isQueryArguments });
const isResolved = shape({
  route: isRecord,
  selection: isRecord,
  description: isRecord,
  variables: optional(isRecord),
  // Any value passes, since the host does not look inside it: it goes to the launcher as it came,
  // and into the fingerprint.
  binding: () => true,
  identity: optional(nullable(isIdentitySelection)),
});
type Resolved = Tested<typeof isResolved>;

/** A consumer gets only to where one of its own saved connections leads. */
function savedConnection({ catalog, selector }: NonNullable<TunnelResolution['consumer']>): unknown {
  // Answers undefined when nothing matches. The two type checks keep a selector without an id or a
  // host from matching a saved item that lacks them too.
  const { connectionId, remoteHost, remotePort } = membersOf(selector);
  if (typeof connectionId !== 'string' || typeof remoteHost !== 'string') return undefined;
  return catalog.items.find((item) => {
    const saved = membersOf(item);
    const isMeant = saved['sshTunnelConnectionId'] === connectionId && saved['host'] === remoteHost;
    return isMeant && saved['port'] === remotePort;
  });
}

/**
 * Asks in rounds until the program gives a result. Each round sends the whole input again with all
 * query results so far, so the program needs no memory between rounds. With a limit of 2, it could
 * have two queries run, and its third answer would have to be the result.
 */
async function askProvider(resolution: TunnelResolution, connection: unknown): Promise<Resolved> {
  const { row, provider, codec, catalog, request, consumer, interfaces, launcher, signal, assertCurrent } = resolution;
  const { operationId, targetId, params = {}, bindings = {} } = request;
  const queries: { readonly code: number; readonly stdout: string }[] = [];
  for (;;) {
    const input = {
      resolver: row.targetResolver,
      class: row.class,
      operationId,
      targetId,
      params,
      entities: bindings,
      items: catalog.items,
      connection,
      selector: consumer?.selector ?? null,
      interfaces,
      platform: process.platform,
      queries,
    };
    const answer = await runTunnelProvider(codec, 'tunnel.resolve', input, signal, assertCurrent);
    if (isResolved(answer)) return answer;
    // Ends the loop both for an answer of neither shape and for one query too many.
    if (!isQuery(answer) || queries.length >= MAX_TUNNEL_QUERIES) throw new TunnelError(TUNNEL_FAILED);
    const { code, stdout } = await launcher.query(provider, answer.query, signal);
    // Cut before it is kept, because each kept output is sent again in every later round.
    queries.push({ code, stdout: stdout.slice(0, MAX_TUNNEL_QUERY_OUTPUT) });
  }
}

/** Whether the program will listen where the person is told that it does. */
function selectionFits(route: TunnelRoute, selection: TunnelLaunchSelection, interfaces: readonly string[]): boolean {
  const { address, probeAddress, ownedAddress, shownAddress, portSelection, readiness, listenPort } = selection;
  // The listening end is not on this computer, so there is no local address or port to compare.
  if (route.class === 'remote-forward') return portSelection === 'remote' && readiness === 'output';
  // A null `localPort` leaves the port open. With 8080 in the route, a selection of 9090 is
  // refused.
  if (portSelection === 'remote' || (route.localPort !== null && route.localPort !== listenPort)) return false;
  if (route.bindScope === 'interface') {
    // A null `address` is accepted here, but one that is named must be among this computer's own.
    // No address may be shown as if it were settled.
    return shownAddress === null && probeAddress !== null && (address === null || interfaces.includes(address));
  }
  // All four must be the loopback address of the route's family, so a single null among them is
  // refused as well.
  return [address, probeAddress, ownedAddress, shownAddress].every((one) => one === TUNNEL_LOOPBACK[route.family]);
}

export async function resolveTunnelTarget(resolution: TunnelResolution): Promise<TunnelTargetAnswer> {
  const { operation, provider, codec, consumer, interfaces, manifest, readSecret, launcher, directory } = resolution;
  const connection = consumer && savedConnection(consumer);
  // Null means that no consumer is involved and goes on to the provider. Undefined means a
  // consumer whose selector matched nothing, and the provider is not asked at all.
  if (connection === undefined) return TUNNEL_TARGET_UNAVAILABLE;
  const {
    route,
    selection,
    description,
    variables = {},
    binding,
    identity,
  } = await askProvider(resolution, connection);
  if (!routeAdmitted(operation, route)) throw new TunnelError(TUNNEL_FAILED);
  // The selection's port comes before the route's. If neither names one, it stays open until the
  // launch.
  const fixedPort: unknown = selection['listenPort'] ?? route.localPort;
  // The 1 only lets a selection with an open port pass through the check. It is never launched
  // with: `launch` puts a probed port in its place.
  const checked = launchSelection({ ...selection, listenPort: fixedPort ?? 1 });
  if (!selectionFits(route, checked, interfaces)) throw new TunnelError(TUNNEL_FAILED);
  const pin = identity ? pinTunnelSecret(provider.packageId, manifest, identity, readSecret) : null;
  // The fingerprint takes the selection as the provider gave it, without the 1 filled in above,
  // and the pin in place of the identity that was named.
  return Object.freeze<TunnelTarget>({
    operation,
    route: Object.freeze({ ...route }),
    description,
    variables,
    fingerprint: canonicalJson({ route, selection, description, variables, binding, identity: pin }),
    async launch(currency) {
      // Probed at launch and not while resolving, so that the port is not held as free through the
      // time between the two.
      const listenPort = fixedPort ?? (await probeFreePort(checked.address ?? TUNNEL_LOOPBACK[route.family]));
      const plan = { provider, codec, operation, route, binding, identity: pin, directory };
      // Checked once more, now with the port that will be used.
      return launcher.launch({ ...plan, selection: launchSelection({ ...checked, listenPort }) }, currency);
    },
  });
}

export function isTunnelTarget(answer: TunnelTargetAnswer): answer is TunnelTarget {
  // Tells the two apart by the member `ok` alone, so a `TunnelTarget` must never get a member of
  // that name.
  return !('ok' in answer);
}
