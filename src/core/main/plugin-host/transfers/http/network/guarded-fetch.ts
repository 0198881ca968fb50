import { t } from '#contracts/shared/i18n/translation.ts';
import { type HttpAddressPolicy, PUBLIC_NETWORK_ONLY } from './addresses.ts';
import { pinnedAddresses, type ResolveName } from './pinned-addresses.ts';
import { type PinnedRequest, type PinnedTransport, requestPinned } from './pinned-transport.ts';

/** What belongs to the connection and not to the request. "host" would also name another site on the same address. */
export const FORBIDDEN_REQUEST_HEADERS: ReadonlySet<string> = new Set([
  'accept-encoding',
  'connection',
  'content-length',
  'expect',
  'host',
  'keep-alive',
  'proxy-connection',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]);

/** All that another origin gets to see. Whatever a plugin calls its own header may be a credential. */
const HEADERS_ACROSS_ORIGINS: ReadonlySet<string> = new Set([
  'accept',
  'accept-language',
  'cache-control',
  'content-encoding',
  'content-language',
  'content-type',
  'if-match',
  'if-modified-since',
  'if-none-match',
  'if-range',
  'if-unmodified-since',
  'pragma',
  'range',
  'user-agent',
]);

const REDIRECT_STATUSES: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);
export const MAX_REDIRECTS = 10;

type Headers = Readonly<Record<string, string>>;

function without(headers: Headers, isDropped: (name: string) => boolean): Headers {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !isDropped(name.toLowerCase())));
}

export function safeRequestHeaders<Given extends Headers | undefined>(headers: Given): Given {
  if (headers === undefined) return headers;
  return without(headers, (name) => FORBIDDEN_REQUEST_HEADERS.has(name) || name.startsWith('sec-')) as Given;
}

export interface GuardedFetchOptions {
  readonly transport?: PinnedTransport;
  readonly policy?: HttpAddressPolicy;
  /** Called with each hop's URL, the first one included, before anything is sent there. It may throw. */
  readonly onHop?: (url: URL) => void;
  readonly resolve?: ResolveName;
}

/**
 * A plugin's request to the network. Every hop is resolved, judged and pinned anew; a body follows no redirect to
 * another origin, and neither does a header that could be a credential.
 */
export async function fetchNoBlockedHops(
  start: string | URL,
  request: PinnedRequest,
  { transport = requestPinned, policy = PUBLIC_NETWORK_ONLY, onHop, resolve }: GuardedFetchOptions = {},
): Promise<Response> {
  let url = new URL(start);
  let { method = 'GET' } = request;
  let body = request.body ?? undefined;
  let headers = safeRequestHeaders(request.headers) ?? {};
  for (let hop = 0; ; hop += 1) {
    onHop?.(url);
    const addresses = await pinnedAddresses(url, policy, resolve);
    request.signal?.throwIfAborted();
    const response = await transport(url, { ...request, method, headers, body }, addresses);
    const location = response.headers.get('location');
    if (!REDIRECT_STATUSES.has(response.status) || location === null) return response;
    await response.body?.cancel().catch(() => {});
    if (hop >= MAX_REDIRECTS) throw new Error(t('ipcErrors.httpTooManyRedirects', { max: MAX_REDIRECTS }));

    const next = new URL(location, url);
    const isOtherOrigin = next.origin !== url.origin;
    const becomesGet =
      response.status === 303 || ([301, 302].includes(response.status) && method.toUpperCase() === 'POST');
    const carriesBody = body !== undefined && !becomesGet;
    if ((url.protocol === 'https:' && next.protocol !== 'https:') || (carriesBody && isOtherOrigin)) {
      throw new Error(t('ipcErrors.httpRedirectBodyDenied', { host: next.host }));
    }
    if (isOtherOrigin) headers = without(headers, (name) => !HEADERS_ACROSS_ORIGINS.has(name));
    if (becomesGet) {
      [method, body] = ['GET', undefined];
      headers = without(headers, (name) => name.startsWith('content-'));
    }
    url = next;
  }
}
