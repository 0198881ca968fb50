/** Plain HTTP to a sidecar. It follows no redirect and asks no proxy: the request carries a token. */
import type { Agent } from 'node:http';
import { REDACTED } from '#contracts/shared/boundary/index.ts';
import { request as httpRequest } from '../../../platform/http.ts';
import { isNumericLoopbackHost } from '../listeners/descriptor.ts';

export interface LoopbackRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly timeoutMs: number;
  readonly maxBytes: number;
  /** Keeps connections for further requests. Without one each request has its own. */
  readonly connections?: Agent;
}

export interface LoopbackAnswer {
  readonly status: number;
  readonly body: string;
  readonly overLimit: boolean;
}

export interface SidecarTarget {
  readonly url: string;
  readonly headers: { readonly authorization: string };
}

const LOOPBACK_BANNER_RE = /listening on http:\/\/(\[::1\]|[\d.]+):(\d{1,5})(?!\d)/g;
const MIN_TOKEN_LENGTH = 16;

/** The first base URL that the text announces, or the empty text. An address of another machine is none. */
export function parseLoopbackEndpoint(text: string): string {
  for (const [, host = '', digits] of text.matchAll(LOOPBACK_BANNER_RE)) {
    const port = Number(digits);
    if (port >= 1 && port <= 65_535 && (host === '[::1]' || isNumericLoopbackHost(host)))
      return `http://${host}:${port}`;
  }
  return '';
}

/** Absolute, with nothing that could name another host or climb to another path. */
export function isProtocolPath(path: unknown): path is string {
  if (typeof path !== 'string' || !/^\/(?!\/)[\w.~%/:@+,=&?-]*$/.test(path)) return false;
  return !/\/(?:\.|%2e){2}(?:[/?]|$)/i.test(path);
}

/** Rejects with the signal's reason, with `onTimeout`'s error, or with the connection's. */
export function loopbackExchange(
  request: LoopbackRequest & { method: string; body?: string | undefined; signal?: AbortSignal },
  onTimeout: () => Error,
): Promise<LoopbackAnswer> {
  const { url, method, headers, body, timeoutMs, maxBytes, connections = false, signal } = request;
  signal?.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers<LoopbackAnswer>();
  const outgoing = httpRequest(url, { method, headers: { ...headers }, agent: connections }, (response) => {
    const status = response.statusCode ?? 0;
    const chunks: Buffer[] = [];
    let bytes = 0;
    response.on('data', (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > maxBytes) resolve({ status, body: '', overLimit: true });
      else chunks.push(chunk);
    });
    response.on('end', () => resolve({ status, body: Buffer.concat(chunks).toString(), overLimit: false }));
    response.on('error', reject);
  });
  const timer = setTimeout(() => reject(onTimeout()), timeoutMs);
  const abort = (): void => reject(signal?.reason);
  signal?.addEventListener('abort', abort);
  outgoing.on('error', reject).end(body);
  return promise.finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
    outgoing.destroy();
  });
}

export function loopbackProbe(request: LoopbackRequest): Promise<LoopbackAnswer> {
  return loopbackExchange({ ...request, method: 'GET' }, () => new Error('sidecar handshake probe timed out'));
}

/** The text without the target's address and token. */
export function redactTargetEcho({ url, headers }: SidecarTarget, body: string): string {
  const address = URL.parse(url);
  const token = /^Bearer (.+)$/.exec(headers.authorization)?.[1] ?? '';
  return [address?.origin ?? '', address?.host ?? '', token.length >= MIN_TOKEN_LENGTH ? token : '']
    .filter((secret) => secret.length >= 8)
    .toSorted((one, other) => other.length - one.length)
    .reduce((text, secret) => text.replaceAll(secret, REDACTED), body);
}
