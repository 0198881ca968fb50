/** The canonical forms of a host, a port and a URL. What two programs could read in two ways is refused. */

export const LIMITS = Object.freeze({
  /** As the domain name system bounds them. */
  hostChars: 253,
  labelChars: 63,
  urlChars: 2048,
  pathChars: 1024,
  userChars: 64,
  kafkaBrokers: 64,
  sshJumpHops: 8,
});

export interface AddressRefusal {
  readonly reason: string;
}

export interface CanonicalHost {
  /** An IPv6 address has no brackets here. */
  readonly host: string;
  readonly kind: 'name' | 'ipv4' | 'ipv6';
}

export interface CanonicalEndpoint extends CanonicalHost {
  readonly port: number | null;
}

export interface CanonicalUrl extends CanonicalEndpoint {
  readonly scheme: string;
  readonly user: string;
  readonly path: string;
}

const MAX_PORT = 65_535;
/** Neither a label nor a user begins with "-", which a program would take for an option. */
const HOST_LABEL = /^\w(?:[\w-]*\w)?$/;
const SSH_USER = /^\w[\w.+@$-]*$/;
/** Resolvers read "0x7f" and "0177" as numbers too. */
const NUMERIC_LABEL = /^(?:\d+|0x[0-9a-f]*)$/i;
const URL_FORM = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]*)(\/[^?#]*)?(\?[^#]*)?(#.*)?$/s;

export function isSshUser(user: string): boolean {
  return user.length <= LIMITS.userChars && SSH_USER.test(user);
}

/** Null, or why the value is no usable text. */
export function textIssue(value: unknown, maxChars: number): string | null {
  if (typeof value !== 'string') return 'value_missing';
  if (value === '') return 'value_empty';
  if (value.length > maxChars) return 'value_too_long';
  return /\p{Cc}/u.test(value) ? 'value_control_character' : null;
}

/** Reads a value that passes the check of texts, and refuses any other. */
export function withText<Result>(
  value: unknown,
  maxChars: number,
  read: (text: string) => Result,
): Result | AddressRefusal {
  const reason = textIssue(value, maxChars);
  return reason === null ? read(value as string) : { reason };
}

/** What stands before the last "@", which is null without one, and what stands after it. */
export function splitUser(text: string): [user: string | null, rest: string] {
  const at = text.lastIndexOf('@');
  return [at < 0 ? null : text.slice(0, at), text.slice(at + 1)];
}

export function canonicalIPv4(text: string): string | null {
  const parts = text.split('.');
  return parts.length === 4 && parts.every((part) => /^(?:0|[1-9]\d{0,2})$/.test(part) && Number(part) <= 255)
    ? text
    : null;
}

/** In lower case; zeros stay as they are written. */
export function canonicalIPv6(text: string): string | null {
  if (!text.includes(':') || !/^[0-9a-f:.]+$/i.test(text)) return null;
  const sides = text.split('::');
  if (sides.length > 2) return null;
  const groups = sides.flatMap((side) => (side === '' ? [] : side.split(':')));
  const embedsIPv4 = !text.endsWith(':') && canonicalIPv4(groups.at(-1) ?? '') !== null;
  if (!groups.slice(0, embedsIPv4 ? -1 : undefined).every((group) => /^[0-9a-f]{1,4}$/i.test(group))) return null;
  const count = groups.length + (embedsIPv4 ? 1 : 0);
  return (sides.length === 2 ? count <= 7 : count === 8) ? text.toLowerCase() : null;
}

function ipv6Host(text: string): CanonicalHost | AddressRefusal {
  const host = canonicalIPv6(text);
  return host === null ? { reason: 'host_ipv6_invalid' } : { host, kind: 'ipv6' };
}

/** With `brackets`, the host is written as in a URL: an IPv6 address in brackets. */
export function pluginNativeHostIssue(raw: unknown, { brackets = false } = {}): CanonicalHost | AddressRefusal {
  return withText(raw, LIMITS.hostChars + 2, (text): CanonicalHost | AddressRefusal => {
    if (text.includes('%')) return { reason: 'host_zone_id' };
    if (text.includes(',')) return { reason: 'host_multiple' };
    if (text.startsWith('[') || text.endsWith(']')) {
      return brackets && text.startsWith('[') && text.endsWith(']')
        ? ipv6Host(text.slice(1, -1))
        : { reason: 'host_brackets' };
    }
    if (text.includes(':')) return brackets ? { reason: 'host_ipv6_unbracketed' } : ipv6Host(text);
    if (text.length > LIMITS.hostChars) return { reason: 'host_too_long' };
    if (text.endsWith('.')) return { reason: 'host_trailing_dot' };
    const labels = text.split('.');
    if (NUMERIC_LABEL.test(labels.at(-1) ?? ''))
      return canonicalIPv4(text) ? { host: text, kind: 'ipv4' } : { reason: 'host_ipv4_noncanonical' };
    const isName = labels.every((label) => label.length <= LIMITS.labelChars && HOST_LABEL.test(label));
    return isName ? { host: text.toLowerCase(), kind: 'name' } : { reason: 'host_label_invalid' };
  });
}

export function portIssue(
  value: unknown,
  { optional = false } = {},
): { readonly port: number | null } | AddressRefusal {
  if (optional && (value === undefined || value === null || value === '' || value === 0)) return { port: null };
  const text = typeof value === 'number' ? String(value) : value;
  const isPort = typeof text === 'string' && /^[1-9]\d{0,4}$/.test(text) && Number(text) <= MAX_PORT;
  return isPort ? { port: Number(text) } : { reason: 'port_invalid' };
}

/** A host and a port that are given apart. */
export function endpointIssue(
  host: unknown,
  port: unknown,
  { brackets = false, optional = false } = {},
): CanonicalEndpoint | AddressRefusal {
  const readHost = pluginNativeHostIssue(host, { brackets });
  if ('reason' in readHost) return readHost;
  const readPort = portIssue(port, { optional });
  return 'reason' in readPort ? readPort : { ...readHost, ...readPort };
}

export function hostPortIssue(raw: unknown, { portOptional = false } = {}): CanonicalEndpoint | AddressRefusal {
  return withText(raw, LIMITS.hostChars + 8, (text) => {
    const [host, port, ...more] = /^(\[[^\]]*\])(?::([^:]*))?$/.exec(text)?.slice(1) ?? text.split(':');
    if (more.length > 0) return { reason: 'host_ipv6_unbracketed' };
    return endpointIssue(host, port, { brackets: true, optional: portOptional && port === undefined });
  });
}

export function urlIssue(
  raw: unknown,
  schemes: readonly string[],
  { allowQuery = false, allowUser = false } = {},
): CanonicalUrl | AddressRefusal {
  return withText(raw, LIMITS.urlChars, (text): CanonicalUrl | AddressRefusal => {
    const [, scheme, authority = '', path = '', query, fragment] = URL_FORM.exec(text) ?? [];
    if (scheme === undefined)
      return { reason: /^[a-z][a-z0-9+.-]*:/i.test(text) ? 'scheme_noncanonical' : 'url_invalid' };
    if (!schemes.includes(scheme)) return { reason: 'scheme_not_admitted' };
    if ((query !== undefined && !allowQuery) || fragment !== undefined) return { reason: 'url_query_or_fragment' };
    if (path.length > LIMITS.pathChars) return { reason: 'value_too_long' };
    const [user, rest] = splitUser(authority);
    if (user !== null) {
      if (!allowUser) return { reason: 'userinfo_forbidden' };
      if (user.includes(':')) return { reason: 'credential_in_url' };
      if (!isSshUser(user)) return { reason: 'user_invalid' };
    }
    const endpoint = hostPortIssue(rest, { portOptional: true });
    return 'reason' in endpoint ? endpoint : { scheme, ...endpoint, user: user ?? '', path };
  });
}

export function originOf({ scheme, host, port }: CanonicalUrl): Pick<CanonicalUrl, 'scheme' | 'host' | 'port'> {
  return { scheme, host, port };
}

export function isLoopback({ host, kind }: CanonicalHost): boolean {
  if (kind === 'name') return host === 'localhost';
  return kind === 'ipv4' ? host.startsWith('127.') : /^[0:]*:0{0,3}1$/.test(host);
}

/** Null, or why the value is no name of an AWS region. It becomes part of a host name. */
export function regionIssue(value: unknown): string | null {
  if (typeof value !== 'string' || value === '') return 'region_missing';
  return value.length <= LIMITS.labelChars && /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(value) ? null : 'region_invalid';
}
