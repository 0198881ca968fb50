/**
 * A plugin's way to the network, as a window asks for it in its name. What the server or the network refuses is an
 * answer; a call that the plugin may not make rejects.
 */
import { isPluginOpaqueRef, type PluginRef } from '../../../plugin-api/contracts/refs.ts';
import type {
  HttpRequestResult,
  HttpStreamEvent,
  PluginHttpTransferCreated,
  PluginHttpTransferView,
  PluginOriginGranted,
  PluginOriginRevoked,
  ScopedHttpResult,
} from '../../../plugin-api/http/answers.ts';
import { MAX_HTTP_REQUEST_BODY_BYTES } from '../../../plugin-api/http/limits.ts';
import {
  httpTransferOptionsOf,
  scopedHttpOptionsOf,
  type PluginHttpTransferOptions,
  type PluginScopedHttpOptions,
} from '../../../plugin-api/http/request-options.ts';
import { isPluginHttpResourcePartList, type PluginHttpResourcePart } from '../../../plugin-api/http/resource-parts.ts';
import { isPluginSecretBindingWire } from '../../../plugin-api/secrets/binding-wires.ts';
import { isHttpTransferRef, type HttpTransferRef } from '../../../plugin-api/secrets/refs.ts';
import type { HttpRequestOptions } from '../../../plugin-api/workers/argument-primitives/http.ts';
import { utf8Length } from '../../json/utf8.ts';
import { event, request } from '../channel.ts';
import { having, optional, proved, record, recordOf, text, wholeNumber, type Check } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

/**
 * 24 × 60 × 60,000 = 86,400,000 ms. It is the upper limit of `timeoutMs`, whose lower one is 1; a
 * request may also leave the timeout out.
 */
const DAY_MS = 24 * 60 * 60_000;
/**
 * Counts names, not bytes. With the limits on a name and on a value, the form admits headers of up
 * to 128 × (256 + 32,768) = 4,227,072 in total length, so it is no tight bound on a request's
 * size.
 */
const MAX_HEADERS = 128;
/**
 * For the name alone; a header's value has its own limit, 32 × 1024, in `httpOptions`.
 */
const MAX_HEADER_NAME_LENGTH = 256;

/** The form alone. The host's own limits are narrower. */
export const httpOptions: Check<HttpRequestOptions> = record({
  url: text({ max: 16_384 }),
  method: optional(text({ max: 32 })),
  headers: optional(recordOf(text({ max: 32 * 1024 }), { maxKeys: MAX_HEADERS, maxKeyLength: MAX_HEADER_NAME_LENGTH })),
  body: optional(
    having(text(), (body) => utf8Length(body) <= MAX_HTTP_REQUEST_BODY_BYTES, 'is longer than a request may be'),
  ),
  timeoutMs: optional(wholeNumber({ min: 1, max: DAY_MS })),
});

/**
 * Binds the check of a reference, since `proved` is given a guard of one value and the list's
 * guard takes a second argument. The declared type predicate is what gives the checked argument
 * its element type.
 */
const isParts = (value: unknown): value is readonly PluginHttpResourcePart[] =>
  isPluginHttpResourcePartList(value, isPluginOpaqueRef);
/**
 * The window picks it, for a request as for a stream, and must pass the same one to cancel. A
 * request sent without an id leaves `httpRequestCancel` nothing to name. The empty string is no
 * substitute for leaving it out: the minimum is 1.
 */
const id = text({ min: 1, max: 512 });
/**
 * Only the length is checked here, not whether the manifest declares such a scope.
 */
const scope = text({ min: 1, max: 256 });
/**
 * Half of what `httpOptions` allows: an address of 10,000 characters has the form for
 * `httpRequest`, but not for a scoped request, a download or a grant.
 */
const url = text({ min: 1, max: 8192 });
/**
 * Has a guard of its own, apart from the one for a save target, so the two kinds of reference are
 * not interchangeable in the checks.
 */
const transfer = proved(isHttpTransferRef, 'a transfer');
/**
 * Serves both as the revision that a caller expects, to start or claim a transfer, and as the one
 * it last saw, to watch it. Zero is valid.
 */
const revision = wholeNumber({ min: 0 });
/**
 * The outer call runs once, when the module loads, and makes the guard that every request then
 * shares. It takes the check of secret bindings as an argument. Leaving the options out is allowed
 * where the channel wraps this in `optional`, not here.
 */
const scopedOptions = proved(scopedHttpOptionsOf(isPluginSecretBindingWire), 'the options of a request');
/**
 * Shared by `pluginHttpTransferCreate` and `pluginHttpDownload`, which differ in that only the
 * first is given a save target.
 */
const transferOptions = proved(httpTransferOptionsOf(isPluginSecretBindingWire), 'the options of a download');
/** Answered also when the window has left its project or the plugin has been switched off. */
const CLOSING = { binding: 'window' } as const;

/**
 * Requests and streams to an address that the caller gives in full, with no scope id. The checks
 * stand in the order of the parameters, and here the principal follows the payload, whereas
 * `pluginHttpChannels` has it first: an entry moved from one group to the other needs both its
 * signature and its checks reordered.
 */
export const pluginNetworkChannels = {
  httpRequest: request<(request: HttpRequestOptions, principal: Principal, requestId?: string) => HttpRequestResult>(
    'http:request',
    [httpOptions, principal, optional(id)],
  ),
  /** The body names each part once, by a placeholder that the host fills. */
  httpRequestWithResources: request<
    (
      request: HttpRequestOptions,
      parts: readonly PluginHttpResourcePart[],
      principal: Principal,
      requestId?: string,
    ) => HttpRequestResult
  >('http:request-resources', [httpOptions, proved(isParts, 'a list of resources'), principal, optional(id)]),
  httpRequestCancel: request<(requestId: string, principal: Principal) => void>(
    'http:request-cancel',
    [id, principal],
    CLOSING,
  ),
  /** Answers at once; the rest comes by `onNetStream`. */
  netStreamStart: request<(streamId: string, request: HttpRequestOptions, principal: Principal) => void>(
    'net:stream-start',
    [id, httpOptions, principal],
  ),
  /** No event of the stream follows. */
  netStreamCancel: request<(streamId: string, principal: Principal) => void>(
    'net:stream-cancel',
    [id, principal],
    CLOSING,
  ),
  onNetStream: event<HttpStreamEvent>('net:stream'),
};

/**
 * The signature that the calls on an existing transfer share. `Rest` is a labelled tuple spread
 * after the reference: `[expectedRevision: number]` gives `(principal, transfer,
 * expectedRevision)`, and `[]` leaves the first two alone. A channel's list of checks has to grow
 * with the tuple, as `revision` does for start, claim and watch.
 */
type OnTransfer<Rest extends unknown[], Answer> = (
  principal: Principal,
  transfer: HttpTransferRef,
  ...rest: Rest
) => Answer;

/** Under the origin scopes that a plugin's manifest declares. */
export const pluginHttpChannels = {
  /** Asks the person. */
  pluginHttpGrantOrigin: request<(principal: Principal, scopeId: string, url: string) => PluginOriginGranted>(
    'plugin-http:grant-origin',
    [principal, scope, url],
  ),
  pluginHttpRevokeOrigin: request<(principal: Principal, scopeId: string, url: string) => PluginOriginRevoked>(
    'plugin-http:revoke-origin',
    [principal, scope, url],
  ),
  pluginHttpScopedRequest: request<
    (
      principal: Principal,
      scopeId: string,
      url: string,
      options?: PluginScopedHttpOptions,
      requestId?: string,
    ) => ScopedHttpResult
  >('plugin-http:scoped-request', [principal, scope, url, optional(scopedOptions), optional(id)]),
  pluginHttpTransferCreate: request<
    (
      principal: Principal,
      scopeId: string,
      url: string,
      saveTarget: PluginRef,
      options?: PluginHttpTransferOptions,
    ) => PluginHttpTransferCreated
  >('plugin-http:transfer-create', [
    principal,
    scope,
    url,
    proved(isPluginOpaqueRef, 'a save target'),
    optional(transferOptions),
  ]),
  pluginHttpDownload: request<
    (
      principal: Principal,
      scopeId: string,
      url: string,
      options?: PluginHttpTransferOptions,
    ) => PluginHttpTransferCreated
  >('plugin-http:download', [principal, scope, url, optional(transferOptions)]),
  pluginHttpTransferStart: request<OnTransfer<[expectedRevision: number], PluginHttpTransferView>>(
    'plugin-http:transfer-start',
    [principal, transfer, revision],
  ),
  pluginHttpTransferClaim: request<OnTransfer<[expectedRevision: number], PluginRef>>('plugin-http:transfer-claim', [
    principal,
    transfer,
    revision,
  ]),
  pluginHttpTransferSnapshot: request<OnTransfer<[], PluginHttpTransferView>>('plugin-http:transfer-snapshot', [
    principal,
    transfer,
  ]),
  /** Answers when there is news, or after a while. */
  pluginHttpTransferWatch: request<OnTransfer<[observedRevision: number], PluginHttpTransferView>>(
    'plugin-http:transfer-watch',
    [principal, transfer, revision],
  ),
  pluginHttpTransferCancel: request<OnTransfer<[], PluginHttpTransferView>>('plugin-http:transfer-cancel', [
    principal,
    transfer,
  ]),
  pluginHttpTransferClose: request<OnTransfer<[], void>>('plugin-http:transfer-close', [principal, transfer]),
};
