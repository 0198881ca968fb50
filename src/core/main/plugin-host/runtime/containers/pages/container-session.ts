import { isPluginFeatureAssetUrl } from '#contracts/plugin-api/features/addresses.ts';
import { isPluginRuntimeAssetUrl, PLUGIN_CONTAINER_SCHEME } from '#contracts/plugin-api/workers/runtime-graph.ts';
import type { SchemeRequest, SchemeResponse, Session, Shell } from '#contracts/shared/shell/index.ts';
import { pluginBuiltinStdAsset } from '../assets/builtin-library.ts';

/** The shell adds what its own socket needs, and takes that back before the page's first script. */
export const PLUGIN_CONTAINER_CONTENT_SECURITY_POLICY =
  "default-src 'none'; script-src 'self' blob:; worker-src 'self' blob:; base-uri 'none'; form-action 'none'";

/** A worker lives under the policy of its own module, not the document's. It may start no further one. */
export const PLUGIN_CONTAINER_MODULE_SECURITY_POLICY =
  "default-src 'none'; script-src 'self' blob:; worker-src 'none'; base-uri 'none'; form-action 'none'";

const DOCUMENT = '<!doctype html><meta charset="utf-8"><title>Plugin container</title>';
const ADDRESS = new RegExp(`^(${PLUGIN_CONTAINER_SCHEME}://([0-9a-f]{32}))(/.*)$`);
const ENTRY_PATH = /^\/entry\/[0-9a-f-]{36}\/[0-9a-f]{32}\/[0-9a-f]{64}\.mjs$/;
const REFUSED: SchemeResponse = Object.freeze({ status: 404, headers: {} });

/** Who answers for one container's origin. */
export interface PluginContainerAuthority {
  readonly assets: {
    has(url: string): boolean;
    readAsync(url: string, current: () => boolean): Promise<string | null>;
  };
  /** Whether a request is one of the developer tools that were opened on the container. */
  readonly inspection?: ((url: string, pageId: number) => boolean) | undefined;
}

export interface PluginContainerSession {
  readonly session: Session;
  /** By the host of their origin. An origin is served exactly as long as its authority stands here. */
  readonly authorities: Map<string, PluginContainerAuthority>;
}

const configured = new WeakMap<Session, PluginContainerSession>();

/** The session of a container's partition. The shell itself denies it permissions, downloads, spell checks and a cache. */
export function containerSession(shell: Pick<Shell, 'session'>, partition: string): PluginContainerSession {
  const session = shell.session(partition);
  const known = configured.get(session);
  if (known) return known;
  const container: PluginContainerSession = { session, authorities: new Map() };
  configured.set(session, container);
  session.serve(PLUGIN_CONTAINER_SCHEME, (request) => serve(container, request));
  session.filter((url, pageId) => mayPass(container, url, pageId));
  return container;
}

/** Whether an address has the form of one that a container's origin serves; not whether any does now. */
export function pluginContainerRequestAllowed(url: string): boolean {
  return allowedParts(url) !== null;
}

function allowedParts(url: string): { readonly host: string; readonly path: string } | null {
  const [, origin, host, path] = ADDRESS.exec(url) ?? [];
  if (origin === undefined || host === undefined || path === undefined) return null;
  const isAllowed =
    path === '/' ||
    ENTRY_PATH.test(path) ||
    pluginBuiltinStdAsset(origin, url) !== null ||
    isPluginRuntimeAssetUrl(url) ||
    isPluginFeatureAssetUrl(url);
  return isAllowed ? { host, path } : null;
}

function mayPass({ authorities }: PluginContainerSession, url: string, pageId: number): boolean {
  if (authorities.values().some(({ inspection }) => inspection?.(url, pageId))) return true;
  const parts = allowedParts(url);
  const authority = parts && authorities.get(parts.host);
  return !!parts && !!authority && (parts.path === '/' || authority.assets.has(url));
}

async function serve({ authorities }: PluginContainerSession, { url, method }: SchemeRequest): Promise<SchemeResponse> {
  const parts = method === 'GET' ? allowedParts(url) : null;
  const authority = parts && authorities.get(parts.host);
  if (!parts || !authority) return REFUSED;
  if (parts.path === '/') {
    const headers = {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': PLUGIN_CONTAINER_CONTENT_SECURITY_POLICY,
    };
    return { status: 200, headers, body: Buffer.from(DOCUMENT) };
  }
  const current = (): boolean => authorities.get(parts.host) === authority;
  const source = await Promise.try(() => authority.assets.readAsync(url, current)).catch(() => null);
  if (source === null || !current()) return REFUSED;
  const headers = {
    'content-type': 'text/javascript; charset=utf-8',
    'content-security-policy': PLUGIN_CONTAINER_MODULE_SECURITY_POLICY,
    'cache-control': parts.path.startsWith('/runtime/') ? 'private, max-age=31536000, immutable' : 'no-store',
    'x-content-type-options': 'nosniff',
  };
  return { status: 200, headers, body: Buffer.from(source) };
}
