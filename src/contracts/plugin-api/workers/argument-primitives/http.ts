/** The form of a plain HTTP request. Its address and method are judged by the host that sends it. */
import { SECRET_DRAFT_PLACEHOLDER } from '../../secrets/drafts.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isNumber } from './primitives.ts';
import { having, optional, recordOf, shape, text, textLike, type Tested } from './shapes.ts';

export const MAX_TIMEOUT_MS = 120_000;
export const MAX_HTTP_HEADERS = 64;
export const MAX_HTTP_URL_LENGTH = 8192;

export const isHttpHeaderName = textLike(/^[\w!#$%&'*+.^`|~-]+$/, 128);

const hasRequestForm = shape({
  url: text(1, MAX_HTTP_URL_LENGTH),
  method: optional(textLike(/^[A-Za-z]+$/, 16)),
  headers: optional(recordOf(isHttpHeaderName, text(0, 16_384), MAX_HTTP_HEADERS)),
  body: optional(text(0, PLUGIN_WORKER_LIMITS.stringLength)),
  timeoutMs: optional(having(isNumber, (timeout) => timeout > 0)),
});
export type HttpRequestOptions = Tested<typeof hasRequestForm>;

export function isHttpRequestOptions(value: unknown, maxTimeoutMs = MAX_TIMEOUT_MS): value is HttpRequestOptions {
  return hasRequestForm(value) && (value.timeoutMs ?? 0) <= maxTimeoutMs;
}

/** A request with a place for a drafted secret. Never in its address, which servers and proxies log. */
export function isSecretDraftTestRequest(value: unknown): value is HttpRequestOptions {
  if (!isHttpRequestOptions(value) || value.url.includes(SECRET_DRAFT_PLACEHOLDER)) return false;
  return [...Object.values(value.headers ?? {}), value.body].some((part) => part?.includes(SECRET_DRAFT_PLACEHOLDER));
}
