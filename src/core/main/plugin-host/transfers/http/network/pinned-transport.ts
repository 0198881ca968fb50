import type { ClientRequest, IncomingMessage, RequestOptions } from 'node:http';
import { request as requestSecurely } from 'node:https';
import type { LookupFunction } from 'node:net';
import { Readable } from 'node:stream';
import { request as requestPlainly } from '../../../../platform/http.ts';
import type { PinnedAddress } from './pinned-addresses.ts';

export type HttpBody = string | Uint8Array | URLSearchParams;

/** Proves who asks, in the TLS handshake. */
export interface ClientCertificate {
  readonly key?: Buffer;
  readonly cert?: Buffer;
  readonly pfx?: Buffer;
}

export interface PinnedRequest {
  readonly method?: string | undefined;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  readonly body?: HttpBody | null | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly clientCertificate?: ClientCertificate | undefined;
}

export type PinnedTransport = (
  url: URL,
  request: PinnedRequest,
  addresses: readonly PinnedAddress[],
) => Promise<Response>;

/** Their answers have no body, whatever the server sends. */
const BODILESS_STATUSES: ReadonlySet<number> = new Set([204, 205, 304]);

function lookupOf(addresses: readonly PinnedAddress[]): LookupFunction {
  return (_host, options, answer) => {
    const first = addresses[0]!;
    if (options.all) answer(null, [...addresses]);
    else answer(null, first.address, first.family);
  };
}

function bytesOf(body: HttpBody | null | undefined): Buffer | null {
  if (body === undefined || body === null) return null;
  if (typeof body === 'string') return Buffer.from(body);
  if (body instanceof URLSearchParams) return Buffer.from(body.toString());
  if (body instanceof Uint8Array) return Buffer.from(body.buffer, body.byteOffset, body.byteLength);
  throw new TypeError('Unsupported HTTP request body');
}

function responseOf(incoming: IncomingMessage, method: string): Response {
  const { rawHeaders, statusCode: status = 500, statusMessage: statusText = '' } = incoming;
  const headers = new Headers();
  for (let index = 0; index < rawHeaders.length; index += 2) headers.append(rawHeaders[index]!, rawHeaders[index + 1]!);
  const isBodiless = BODILESS_STATUSES.has(status) || method === 'HEAD';
  if (isBodiless) incoming.resume();
  const body = isBodiless ? null : (Readable.toWeb(incoming) as ReadableStream<Uint8Array>);
  return new Response(body, { status, statusText, headers });
}

/**
 * One request to one of the addresses that were judged for it. The server still sees the URL's own host name, and must
 * prove it in a TLS handshake. It follows no redirect.
 */
export async function requestPinned(
  url: URL,
  request: PinnedRequest,
  addresses: readonly PinnedAddress[],
): Promise<Response> {
  return await send(url, request, { lookup: lookupOf(addresses) });
}

/**
 * One request to the host's own agent runtime, with no judgement of its address. It fails when nothing comes for as
 * long as `deadlineMs`, before the answer's head or within its body.
 */
export async function fetchManagedRuntime(
  url: string | URL,
  request: PinnedRequest,
  signal: AbortSignal,
  deadlineMs: number,
): Promise<Response> {
  return await send(new URL(url), { ...request, signal }, { timeout: deadlineMs });
}

function send(url: URL, request: PinnedRequest, connection: RequestOptions): Promise<Response> {
  const { promise, resolve, reject } = Promise.withResolvers<Response>();
  const { method = 'GET', signal, clientCertificate } = request;
  const body = bytesOf(request.body);
  const options: RequestOptions = {
    ...connection,
    method,
    // Node gives the body of a GET or DELETE no length, and a server would read it as a second request.
    headers: { ...request.headers, ...(body && { 'content-length': String(body.length) }) },
    ...(signal && { signal }),
    // A shared agent would reuse a connection to an address that was judged for an earlier request.
    agent: false,
  };
  const answered = (incoming: IncomingMessage): void => {
    try {
      resolve(responseOf(incoming, method.toUpperCase()));
    } catch (error) {
      // A status such as 999 is no answer that a `Response` can hold.
      incoming.destroy();
      reject(error);
    }
  };
  const outgoing: ClientRequest =
    url.protocol === 'https:'
      ? requestSecurely(url, { ...options, ...clientCertificate }, answered)
      : requestPlainly(url, options, answered);
  outgoing.on('timeout', () => outgoing.destroy(new Error('The server was silent for too long')));
  outgoing.on('error', reject);
  // A switch of protocols, and any answer to CONNECT, brings neither an answer nor an error.
  outgoing.on('close', () => reject(signal?.aborted ? signal.reason : new Error('The server gave no HTTP answer')));
  outgoing.end(body ?? undefined);
  return promise;
}
