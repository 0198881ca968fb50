/** Where a plugin's requests go: origins, and the endpoints in private networks that it names one by one. */
import { manifestProperty, manifestValues } from '../packages/manifest-reading.ts';
import type { PluginPrivateHttpTarget } from '../packages/manifest.ts';
import { isRecord, isString } from '../workers/argument-primitives/primitives.ts';
import { either, having, oneOf, shape, textLike, wholeNumber } from '../workers/argument-primitives/shapes.ts';

const MAX_ORIGIN_LENGTH = 300;
const MAX_URL_LENGTH = 8192;
const CANONICAL_HOST = /^(?:[a-z0-9-]+(?:\.[a-z0-9-]+)*|\[[0-9a-f:.]+\])$/;

/** Control characters are refused first, because the parser would drop some of them without a word. */
function httpUrl(value: unknown, maxLength: number): URL | null {
  const url = isString(value, maxLength) && !/\p{Cc}/u.test(value) ? URL.parse(value) : null;
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return null;
  return url.username === '' && url.password === '' ? url : null;
}

/** The value itself when it is written exactly as `pluginHttpUrlOrigin` would answer it. */
export function canonicalPluginHttpOrigin(value: unknown): string | null {
  const url = httpUrl(value, MAX_ORIGIN_LENGTH);
  return url && url.origin === value && CANONICAL_HOST.test(url.hostname) ? url.origin : null;
}

export function pluginHttpUrlOrigin(value: unknown): string | null {
  return httpUrl(value, MAX_URL_LENGTH)?.origin ?? null;
}

export type PluginHttpOriginGrant = 'fixed' | 'granted' | 'product-ambient';

/** Why an origin may receive a scope's secrets, or null. `granted` is what the person confirmed for this scope. */
export function pluginHttpOriginGrant(
  scope: unknown,
  origin: unknown,
  tier: string,
  granted: readonly string[] = [],
): PluginHttpOriginGrant | null {
  if (!isRecord(scope) || typeof origin !== 'string') return null;
  if (manifestValues(scope['fixed']).includes(origin)) return 'fixed';
  if (scope['allowUserOrigins'] !== true) return null;
  if (granted.includes(origin)) return 'granted';
  return tier === 'product' ? 'product-ambient' : null;
}

export const isTcpPort = wholeNumber(1, 65_535);

/** "127.1" and "0x7f.0.0.1" are addresses too, but not the ones that a person reads in them. */
function isKeptByParser(hostname: string): boolean {
  const host = hostname.includes(':') ? `[${hostname}]` : hostname;
  return URL.parse(`http://${host}/`)?.hostname === host.toLowerCase();
}

export const isPluginPrivateHttpTarget: (value: unknown) => value is PluginPrivateHttpTarget = shape({
  protocol: oneOf('http:', 'https:'),
  hostname: having(textLike(/^[A-Za-z0-9.:-]+$/, 253), isKeptByParser),
  port: either(
    isTcpPort,
    having(shape({ from: isTcpPort, to: isTcpPort }), ({ from, to }) => from <= to),
  ),
});

/** "http://localhost:3000-3010". Two targets with one identity are the same. */
export function pluginPrivateHttpTargetIdentity({ protocol, hostname, port }: PluginPrivateHttpTarget): string {
  return `${protocol}//${hostname.toLowerCase()}:${typeof port === 'number' ? port : `${port.from}-${port.to}`}`;
}

export function collectPermittedPrivateHttpTargets(manifest: unknown, permitted: boolean): PluginPrivateHttpTarget[] {
  const targets = permitted ? manifestValues(manifestProperty(manifest, 'privateHttp')) : [];
  return targets.filter(isPluginPrivateHttpTarget).map(({ protocol, hostname, port }) => ({
    protocol,
    hostname: hostname.toLowerCase(),
    port: typeof port === 'number' ? port : { ...port },
  }));
}
