/*
 * Turns a plugin's address and options into a request that is ready to send. The manifest's scope
 * and the origins granted by the person decide whether the address is allowed, and only then are
 * the secrets resolved and placed. The result carries the request together with the secret texts
 * in it, which the caller needs to search the answer. The origin check stands on its own because
 * redirects are judged by it too.
 */
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import { pluginHttpOriginGrant, pluginHttpUrlOrigin } from '#contracts/plugin-api/http/origins.ts';
import type { PluginScopedHttpOptions } from '#contracts/plugin-api/http/request-options.ts';
import { admittedPluginHttpOriginScopeById, type PluginHttpOriginScope } from '#contracts/plugin-api/http/scopes.ts';
import { ScopedHttpError } from '../errors.ts';
import { safeRequestHeaders } from '../network/guarded-fetch.ts';
import type { PinnedRequest } from '../network/pinned-transport.ts';
import { placeSecrets, type ResolveSecretBinding } from './placements.ts';

/** Which origins a plugin may talk to under one scope. */
export interface ScopedTarget {
  readonly tier: PluginTrustTier;
  /**
   * The scope's declaration gives both the origins to judge by and the request slots that secrets
   * may fill.
   */
  readonly scope: PluginHttpOriginScope;
  /** Those that the person has added, now. */
  readonly grantedOrigins: () => readonly string[];
}

/**
 * Belongs together: an answer to this request must be searched for these values before the plugin
 * sees it.
 */
export interface PreparedScopedRequest {
  readonly url: URL;
  readonly request: PinnedRequest & { readonly method: string; readonly headers: Readonly<Record<string, string>> };
  /** Every secret text in it, in each form in which it is sent. */
  readonly values: readonly string[];
}

/**
 * An unknown id throws, so callers never go on with an undefined scope.
 */
export function declaredOriginScope(manifest: unknown, scopeId: string): PluginHttpOriginScope {
  const scope = admittedPluginHttpOriginScopeById(manifest, scopeId);
  if (!scope) throw new ScopedHttpError('http_origin_scope_unknown', 'that origin scope is not declared');
  return scope;
}

/**
 * Asks for the granted origins at each call, so an origin that is given up between two hops no
 * longer counts. A null origin is refused without asking.
 */
export function isOriginAllowed({ scope, tier, grantedOrigins }: ScopedTarget, origin: string | null): boolean {
  return origin !== null && pluginHttpOriginGrant(scope, origin, tier, grantedOrigins()) !== null;
}

/** Checks the address and places the secrets. It sends nothing. */
export function prepareScopedRequest(
  target: ScopedTarget,
  address: string,
  options: PluginScopedHttpOptions,
  resolve: ResolveSecretBinding,
): PreparedScopedRequest {
  // Null for an address that has no single web origin. This and the grant are checked before
  // placeSecrets, so no secret is resolved for an address that may not have it.
  const origin = pluginHttpUrlOrigin(address);
  if (origin === null) throw new ScopedHttpError('http_origin_invalid', 'that is no web address of one origin');
  if (!isOriginAllowed(target, origin)) {
    throw new ScopedHttpError('http_origin_not_granted', 'that origin does not belong to the scope');
  }
  const { method = 'GET', headers = {}, body, bodyEncoding, bindings = {} } = options;
  // With a bodyEncoding the body is bytes, into which no JSON placement can go, so it is withheld
  // from placeSecrets. A JSON slot then fails for want of a JSON body.
  const text = bodyEncoding === undefined ? body : undefined;
  // The plugin's headers are filtered first and the secrets go in afterwards, so the filter cannot
  // remove or change a credential that the host has placed.
  const placed = placeSecrets(target.scope, bindings, { headers: safeRequestHeaders(headers), body: text }, resolve);
  const url = new URL(address);
  // A client certificate is presented in the TLS handshake, which plain http does not have, so the
  // key would go unused.
  if (placed.clientCertificate && url.protocol !== 'https:') {
    throw new ScopedHttpError('http_placement_invalid', 'a client key needs an https address');
  }
  // The encoded body is decoded from base64, and a missing one gives zero bytes. Since the result
  // is not undefined, it wins over placed.body below even when it is empty.
  const bytes = bodyEncoding === undefined ? undefined : Buffer.from(body ?? '', 'base64');
  return {
    url,
    values: placed.values,
    request: {
      method,
      headers: placed.headers,
      body: bytes ?? placed.body,
      clientCertificate: placed.clientCertificate,
    },
  };
}
