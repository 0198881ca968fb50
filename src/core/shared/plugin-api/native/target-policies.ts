/** The policies that judge where a launch will connect. Each admits a value with what it names, or gives a reason. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  endpointIssue,
  hostPortIssue,
  isLoopback,
  isSshUser,
  LIMITS,
  originOf,
  pluginNativeHostIssue,
  portIssue,
  regionIssue,
  splitUser,
  textIssue,
  urlIssue,
  type AddressRefusal,
} from './addresses.ts';

type Projection = Readonly<Record<string, unknown>>;
/**
 * Policies report a bad value through this type and don't throw, so the admission code can turn
 * the reason into its own error.
 */
export type NativeTargetVerdict =
  | { readonly ok: true; readonly projection: Projection }
  | { readonly ok: false; readonly reason: string };

/**
 * Matched exactly and with case, so `Postgres` is unknown.
 */
export const DATABASE_ENGINES = Object.freeze([
  'postgres',
  'mysql',
  'mariadb',
  'mssql',
  'oracle',
  'clickhouse',
  'mongodb',
  'redis',
]);
export const GIT_SCHEMES = Object.freeze(['https', 'http', 'ssh', 'git', 'git+ssh', 'ssh+git']);

const WEB_SCHEMES = ['https', 'http'];
/** The managed runtime fills it from a variable that the host sets. */
const HOST_MCP_URL = '{env:VORN_MCP_URL}';

function admitted(projection: Projection): NativeTargetVerdict {
  return { ok: true, projection };
}

/**
 * The role tells which part of a connection failed: `port_invalid` for a broker becomes
 * `broker_port_invalid`.
 */
function refused(reason: string, role?: string): NativeTargetVerdict {
  return { ok: false, reason: role ? `${role}_${reason}` : reason };
}

/** The origin of a URL that credentials are sent to, which only this machine may get in the clear. */
function protectedOrigin(value: unknown): ReturnType<typeof originOf> | AddressRefusal {
  const url = urlIssue(value, WEB_SCHEMES);
  if ('reason' in url) return url;
  return url.scheme === 'http' && !isLoopback(url) ? { reason: 'plaintext_remote' } : originOf(url);
}

/**
 * Judges the brokers first, then the optional registry, token and region parts, and returns at the
 * first failure. Optional parts are skipped only when undefined; a null is judged like any other
 * value.
 */
export function kafkaConnection(value: unknown): NativeTargetVerdict {
  if (!isRecord(value)) return refused('connection_invalid');
  const { brokers: given, schemaRegistryUrl, oidcTokenUrl, awsRegion } = value;
  if (!Array.isArray(given) || given.length === 0) return refused('brokers_missing');
  // Counts the list as given, before duplicates fold, so repeated brokers use up the limit too. It
  // also bounds the loop below.
  if (given.length > LIMITS.kafkaBrokers) return refused('brokers_too_many');
  const brokers = new Set<string>();
  for (const entry of given) {
    const broker = hostPortIssue(entry);
    if ('reason' in broker) return refused(broker.reason, 'broker');
    // Built from the parsed host, so `A:1` and `a:1` fold into one `a:1`. IPv6 hosts get their
    // brackets back; without them the port in `[::1]:2` would run into the address.
    brokers.add(`${broker.kind === 'ipv6' ? `[${broker.host}]` : broker.host}:${broker.port}`);
  }
  const origins: Projection[] = [];
  if (schemaRegistryUrl !== undefined) {
    const url = urlIssue(schemaRegistryUrl, WEB_SCHEMES);
    if ('reason' in url) return refused(url.reason, 'schema_registry');
    origins.push({ role: 'schema-registry', ...originOf(url) });
  }
  if (oidcTokenUrl !== undefined) {
    // Credentials go to the token endpoint, so it takes the stricter check that turns down plain
    // `http` to another machine.
    const origin = protectedOrigin(oidcTokenUrl);
    if ('reason' in origin) return refused(origin.reason, 'oidc');
    origins.push({ role: 'oidc-token', ...origin });
  }
  if (awsRegion !== undefined) {
    const reason = regionIssue(awsRegion);
    if (reason) return refused(reason, 'aws');
    origins.push({ role: 'aws-msk-iam', region: awsRegion });
  }
  return admitted({ brokers: [...brokers], origins });
}

/**
 * The region is judged first and is needed even with a custom endpoint.
 */
export function s3Connection(value: unknown): NativeTargetVerdict {
  if (!isRecord(value)) return refused('connection_invalid');
  // The default covers undefined but not null, so `endpoint: null` reaches `urlIssue` and is
  // refused as `endpoint_value_missing`.
  const { region, endpoint = '' } = value;
  const reason = regionIssue(region);
  if (reason) return refused(reason);
  if (endpoint === '') return admitted({ kind: 'aws-region-derived', region });
  const url = urlIssue(endpoint, WEB_SCHEMES);
  return 'reason' in url
    ? refused(url.reason, 'endpoint')
    : admitted({ kind: 'custom-endpoint', region, ...originOf(url) });
}

/**
 * Picks one of three forms: the local end of a tunnel, a Postgres socket path, or a host with a
 * port. When a tunnel end is given, `host` and `port` aren't looked at here.
 */
function databaseEndpoint({
  engine,
  host,
  port,
  tunnelEndpoint,
}: Projection): { readonly kind: string; readonly host?: string } | AddressRefusal {
  if (tunnelEndpoint !== undefined) {
    const tunnel = membersOf(tunnelEndpoint);
    // Takes the two literal loopback addresses and nothing else. Even `localhost` is refused,
    // since it is a name that has to be resolved.
    if (tunnel['host'] !== '127.0.0.1' && tunnel['host'] !== '::1') return { reason: 'tunnel_endpoint_not_loopback' };
    const bound = portIssue(tunnel['port']);
    return 'reason' in bound
      ? { reason: `tunnel_endpoint_${bound.reason}` }
      : { kind: 'bound-endpoint', host: tunnel['host'], ...bound };
  }
  // A leading slash means a socket path for Postgres alone. The same `/run/pg` under `mysql` is
  // read as a host name and ends in `host_label_invalid`.
  if (engine !== 'postgres' || typeof host !== 'string' || !host.startsWith('/'))
    return endpointIssue(host, port, { optional: true });
  const reason = textIssue(host, LIMITS.pathChars);
  // Neither the path nor the port is part of the projection.
  return reason ? { reason: `host_${reason}` } : { kind: 'local-socket' };
}

export function databaseConnection(value: unknown): NativeTargetVerdict {
  if (!isRecord(value)) return refused('connection_invalid');
  const { engine, tunnelTargetHost, tunnelTargetPort, srv } = value;
  if (!DATABASE_ENGINES.some((known) => known === engine)) return refused('engine_unknown');
  const endpoint = databaseEndpoint(value);
  if ('reason' in endpoint) return refused(endpoint.reason);
  // Both fields undefined means no tunnel target. One alone is judged as a full endpoint, so host
  // `b` without a port gives `tunnel_target_port_invalid`.
  const tunnelTarget =
    tunnelTargetHost === undefined && tunnelTargetPort === undefined
      ? null
      : endpointIssue(tunnelTargetHost, tunnelTargetPort);
  if (tunnelTarget && 'reason' in tunnelTarget) return refused(tunnelTarget.reason, 'tunnel_target');
  // Spreading null or false adds no key, so `tunnelTarget` and `discovery` appear only when they
  // apply. `srv` must be the boolean true; the string `'true'` adds nothing.
  return admitted({
    engine,
    endpoint,
    ...(tunnelTarget && { tunnelTarget }),
    ...(srv === true && { discovery: 'dns-srv' }),
  });
}

export function gitRemoteUrl(value: unknown): NativeTargetVerdict {
  const reason = textIssue(value, LIMITS.urlChars);
  // Must come first: the cast below relies on it having refused anything that isn't a string.
  if (reason) return refused(reason);
  const address = value as string;
  // Git could take a leading dash for an option instead of an address.
  if (address.startsWith('-')) return refused('option_like');
  // "ext::sh -c …" runs a command.
  if (/^[a-z0-9+.-]+::/i.test(address)) return refused('remote_helper');
  if (address.startsWith('file://')) return admitted({ kind: 'local' });
  const scheme = /^([a-z][a-z0-9+.-]*):\/\//i.exec(address)?.[1];
  if (scheme !== undefined) {
    const url = urlIssue(address, GIT_SCHEMES, { allowUser: !WEB_SCHEMES.includes(scheme) });
    return 'reason' in url ? refused(url.reason) : admitted({ kind: 'remote', ...originOf(url) });
  }
  // Tells `host:path` from a local path. `C:\repo`, `./a:b` and `~/a` are ruled out by the first
  // pattern, and `dir/a:b` has a slash before its colon, so all are local. `git@Host:a/b` yields
  // `git@Host`, and `a:b` yields the host `a`.
  const authority = /^(?:[a-z]:[\\/]|[./~\\])/i.test(address) ? undefined : /^([^/:]+):/.exec(address)?.[1];
  if (authority === undefined) return admitted({ kind: 'local' });
  const [user, rest] = splitUser(authority);
  if (user && !isSshUser(user)) return refused('user_invalid');
  const remote = pluginNativeHostIssue(rest, { brackets: true });
  // The port is null because this form has no place for one: in `host:22/x` the part after the
  // colon is a path.
  return 'reason' in remote
    ? refused(remote.reason)
    : admitted({ kind: 'remote', scheme: 'ssh', host: remote.host, port: null });
}

/**
 * The limit leaves room for one user, the `@` and one host.
 */
function sshDestination(value: unknown): NativeTargetVerdict {
  const reason = textIssue(value, LIMITS.hostChars + LIMITS.userChars + 1);
  if (reason) return refused(reason);
  const destination = value as string;
  // Stops a destination that ssh would read as an option. A dash after the user, as in `u@-oX`, is
  // caught by the host check instead and gives `host_label_invalid`.
  if (destination.startsWith('-')) return refused('option_like');
  if (destination.includes('://')) return refused('url_destination');
  const [user, rest] = splitUser(destination);
  if (user && !isSshUser(user)) return refused('user_invalid');
  const host = pluginNativeHostIssue(rest);
  return 'reason' in host ? refused(host.reason) : admitted({ role: 'destination', ...host });
}

function sshJumps(value: unknown): NativeTargetVerdict {
  // Bounds the whole text by the number of hops before it is split.
  const reason = textIssue(value, LIMITS.sshJumpHops * (LIMITS.hostChars + LIMITS.userChars + 8));
  if (reason) return refused(reason);
  // `none` is ssh's own word for no jump host, so it is admitted with an empty hop list.
  const written = value === 'none' ? [] : (value as string).split(',');
  if (written.length > LIMITS.sshJumpHops) return refused('jump_too_many');
  const hops = [];
  for (const text of written) {
    // Repeated for every hop, since a later one such as `-x` in `a,-x` doesn't start the text.
    if (text.startsWith('-')) return refused('option_like');
    if (text.startsWith('ssh://')) return refused('url_destination');
    const [user, rest] = splitUser(text);
    if (user !== null && !isSshUser(user)) return refused('user_invalid');
    const hop = hostPortIssue(rest, { portOptional: true });
    if ('reason' in hop) return refused(hop.reason, 'jump');
    hops.push(hop);
  }
  return admitted({ role: 'jump', hops });
}

/**
 * An entry is judged as one thing: its destination if it has one, otherwise its jump list.
 * `membersOf` takes the place of the `isRecord` test here, and a value with neither member gives
 * `connection_invalid`.
 */
export function sshConnectionEntry(value: unknown): NativeTargetVerdict {
  const { destination, proxyJump } = membersOf(value);
  if (destination !== undefined) return sshDestination(destination);
  return proxyJump === undefined ? refused('connection_invalid') : sshJumps(proxyJump);
}

/**
 * Gathers the origins that the configuration's providers and MCP servers point to; one bad entry
 * refuses the whole configuration.
 */
export function managedOpencodeHttp(value: unknown): NativeTargetVerdict {
  if (!isRecord(value)) return refused('config_invalid');
  const origins: Projection[] = [];
  for (const role of ['provider', 'mcp'] as const) {
    // A missing section counts as empty, while null isn't covered by the default and is refused as
    // `provider_invalid` or `mcp_invalid`.
    const { [role]: section = {} } = value;
    if (!isRecord(section)) return refused('invalid', role);
    for (const entry of Object.values(section)) {
      if (!isRecord(entry)) return refused('invalid', role);
      const { url, options = {} } = entry;
      if (role === 'provider' && !isRecord(options)) return refused('invalid', role);
      // The address sits in `options.baseURL` for a provider and directly in `url` for an MCP
      // server.
      const address = role === 'mcp' ? url : membersOf(options)['baseURL'];
      // What may be skipped depends on the role. An MCP entry is passed over for the exact host
      // placeholder, a provider for having no `baseURL`. Swapped, both are refused: the
      // placeholder as a provider gives `provider_url_invalid`, and an MCP entry without a URL
      // gives `mcp_value_missing`.
      if (address === (role === 'mcp' ? HOST_MCP_URL : undefined)) continue;
      const origin = protectedOrigin(address);
      if ('reason' in origin) return refused(origin.reason, role);
      origins.push({ role, ...origin });
    }
  }
  // At least one provider must state its address, so `{ provider: { one: {} } }` passes the loop
  // but ends in `provider_missing`.
  return origins.some(({ role }) => role === 'provider') ? admitted({ origins }) : refused('provider_missing');
}

/** By the ids that a profile's `targetPolicyIds` name. */
export const PLUGIN_NATIVE_TARGET_POLICIES = Object.freeze({
  'kafka-connection': kafkaConnection,
  's3-connection': s3Connection,
  'database-connection': databaseConnection,
  'git-remote-url': gitRemoteUrl,
  'ssh-connection-entry': sshConnectionEntry,
  'managed-opencode-http': managedOpencodeHttp,
});

/**
 * `ownRow` finds own keys only, so an id such as `constructor` gives `policy_unknown` and doesn't
 * reach an inherited function. Policies always return a verdict, so the fallback fires only when
 * there is no row.
 */
export function admitPluginNativeTarget(policyId: string, value: unknown): NativeTargetVerdict {
  return ownRow(PLUGIN_NATIVE_TARGET_POLICIES, policyId)?.(value) ?? refused('policy_unknown');
}
