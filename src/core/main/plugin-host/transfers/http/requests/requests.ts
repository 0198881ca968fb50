/*
 * Sends plugins' plain HTTP requests and turns their outcome into one answer. A call is authorized
 * and its body measured, then dispatchRequest sends it either by the managed runtime's route or
 * through the guarded fetch under the plugin's address policy. Both ways run inside exchange,
 * which ends the flight that holds the deadline, the request id and the caller's signal. A request
 * with snapshots opens its flight earlier, fills its body first and hands the same flight on.
 * Cancelling finds a request by its id in the window's room.
 */
import type { HttpRequestResult } from '#contracts/plugin-api/http/answers.ts';
import type { PluginHttpResourcePart } from '#contracts/plugin-api/http/resource-parts.ts';
import type { HttpRequestOptions } from '#contracts/plugin-api/workers/argument-primitives/http.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { managedAgentRuntimeHeaders } from '#contracts/shared/product/managed-runtime.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import type { PageRoom } from '../../../../windows/page-room.ts';
import type { CallControl } from '../../../resources/contract.ts';
import { assertPluginCallCurrent } from '../../../runtime/broker/contract.ts';
import { HttpRequestError } from '../errors.ts';
import { PLUGIN_HTTP_DEADLINES as DEADLINES } from '../limits.ts';
import { type HttpAddressPolicy, isTrustedLoopbackDestination } from '../network/addresses.ts';
import { fetchNoBlockedHops, type GuardedFetchOptions } from '../network/guarded-fetch.ts';
import { fetchManagedRuntime, type PinnedRequest } from '../network/pinned-transport.ts';
import { readBoundedBody, responseMetadata } from '../network/reading.ts';
import { type HttpCallControl, PluginHttpRequestFlight } from './flight.ts';
import { assertBoundedHttpRequestBody, prepareHttpResourceBody, type VerifyResourceImage } from './resource-body.ts';

/** Whose request it is, and where it may go beside the public internet. */
export interface HttpAuthorization extends HttpAddressPolicy {
  /**
   * Requests are registered with this id, and cancel compares it.
   */
  readonly pluginId: string;
}

/** How a request to the managed agent runtime reaches it. */
export interface ManagedRuntimeRoute {
  /**
   * Where the request really goes, in place of the address that the plugin gave.
   */
  readonly url: string;
  /** They win over the plugin's. */
  readonly headers: Readonly<Record<string, string>>;
  /** Runs before the request is sent. */
  readonly prepare: (signal: AbortSignal) => Promise<unknown>;
  /** It takes a whole answer, or a stream's whole lines in their order. */
  readonly rewrite: (text: string) => string;
  /** It may only be streamed. */
  readonly stream: boolean;
}

/** Whoever runs the managed agent runtime sets both. Until then no address is its. */
export interface ManagedRuntimeHooks {
  /**
   * Asked before the plugin's grants are applied. A true answer sends the request by
   * routeManagedRuntime, or refuses it if that is not set.
   */
  isManagedAgentRuntimeUrl: (url: string) => boolean;
  /** Throws to refuse. */
  routeManagedRuntime?: (sender: Page, pluginId: string, method: string, url: string) => Promise<ManagedRuntimeRoute>;
}

export interface PluginHttpPorts {
  /** Throws unless the principal is that of a plugin in this window that may use HTTP. */
  readonly authorizeHttp: (sender: Page, principal: PluginPrincipal) => HttpAuthorization;
  /**
   * Answers the plugin id that a cancel is compared with.
   */
  readonly authorizeIssued: (sender: Page, principal: PluginPrincipal) => string;
  /**
   * Plain requests ask for it only when they have an id to register.
   */
  readonly resourcesFor: (sender: Page) => PageRoom;
  /** Nothing for a window that has ended. */
  readonly streamsOf: (sender: Page) => PageRoom | undefined;
  /**
   * Without it requestResources throws resource_request_unavailable. The control that it gets is
   * the flight's, so a deadline or a cancel reaches the reading too.
   */
  readonly readOwnedResource?: (
    sender: Page,
    pluginId: string,
    ref: unknown,
    maxBytes: number,
    control: CallControl,
  ) => Promise<Uint8Array>;
  /**
   * Without it a part that is declared or recognised as an image is refused, while other parts
   * still pass.
   */
  readonly verifyResourceImage?: VerifyResourceImage;
  readonly managedRuntime: ManagedRuntimeHooks;
  /** Told before a request that may change something is sent. */
  readonly onDispatchedEffect?: (pluginId: string) => void;
  readonly clock?: Clock;
  readonly network?: Pick<GuardedFetchOptions, 'transport' | 'resolve'>;
}

const WEB_ADDRESS = /^https?:\/\//i;

/**
 * A missing method counts as GET, and case does not matter. A method that is not on the list
 * counts as a change, unknown ones included.
 */
export function mayChangeRemoteState(method = 'GET'): boolean {
  return !['GET', 'HEAD', 'OPTIONS'].includes(method.toUpperCase());
}

/**
 * Status 0 tells an answer made here from one that a server gave.
 */
function failure(error: string): HttpRequestResult {
  return { status: 0, ok: false, body: '', error };
}

const onlyWebAddresses = (): HttpRequestResult => failure(t('ipcErrors.httpOnlyAddresses'));

/** The innermost reason: a failed connection to several addresses has no words of its own. */
export function networkFailureText(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  // The || also skips an empty message, which ?? would keep. Then comes the code, and last the
  // error's name.
  return error.message || errorCode(error) || error.name;
}

export function httpRequestFailure(error: unknown, { signal }: AbortController, timeoutMs: number): string {
  // Once the signal is aborted, the reason on it decides and the error is ignored, whatever the
  // fetch made of the abort.
  if (!signal.aborted) return networkFailureText(error);
  // The flight's clock aborts with 'timeout', and any other reason reads as cancelled. The time is
  // rounded up, so 1500 ms are told as 2 seconds and 20 ms as 1 rather than 0.
  return signal.reason === 'timeout'
    ? t('ipcErrors.httpTimedOut', { seconds: Math.ceil(timeoutMs / 1000) })
    : t('ipcErrors.httpCancelled');
}

/** The route, or the text of its refusal. */
export async function managedRuntimeRoute(
  { managedRuntime }: Pick<PluginHttpPorts, 'managedRuntime'>,
  sender: Page,
  pluginId: string,
  { method = 'GET', url }: HttpRequestOptions,
): Promise<ManagedRuntimeRoute | string> {
  const { routeManagedRuntime } = managedRuntime;
  if (!routeManagedRuntime) return 'managed_runtime_unavailable: this host runs no managed runtime';
  try {
    // The await keeps a rejection inside this try; a promise returned bare would reject past it.
    return await routeManagedRuntime(sender, pluginId, method, url);
  } catch (error) {
    const code = errorCode(error);
    // An error with the code 'busy' and the message 'not now' becomes 'busy: not now'.
    return `${code === undefined ? '' : `${code}: `}${networkFailureText(error)}`;
  }
}

export type PluginHttpRequests = ReturnType<typeof createPluginHttpRequests>;

/** Plugins' plain requests. What the network or the server refuses is an answer; only a forbidden call throws. */
export function createPluginHttpRequests(ports: PluginHttpPorts) {
  const { clock = systemClock, managedRuntime, onDispatchedEffect } = ports;

  // Starts the clock and, if there is an id, takes it in the window's room. Throws when the caller
  // has gone, the room has ended or the id is in use, so it is called outside the code that turns
  // errors into answers. A plugin may ask for less time than longestMs but does not get more.
  function openFlight(
    sender: Page,
    { pluginId }: HttpAuthorization,
    { timeoutMs = DEADLINES.unlessGivenMs }: HttpRequestOptions,
    longestMs: number,
    requestId: string | undefined,
    control: HttpCallControl | undefined,
  ): PluginHttpRequestFlight {
    const room = requestId === undefined ? undefined : ports.resourcesFor(sender);
    return new PluginHttpRequestFlight({
      clock,
      pluginId,
      room,
      requestId,
      timeoutMs: Math.min(timeoutMs, longestMs),
      control,
    });
  }

  // Runs one send within a flight and takes over its end, also for a flight that was opened
  // elsewhere. Errors from sending, reading and rewriting become a failed answer, unless the
  // caller itself has gone.
  async function exchange(
    flight: PluginHttpRequestFlight,
    pluginId: string,
    method: string | undefined,
    control: HttpCallControl | undefined,
    send: () => Promise<Response>,
    rewrite = (text: string): string => text,
  ): Promise<HttpRequestResult> {
    try {
      flight.assertLive();
      // Told before sending, because a request that fails afterwards may already have changed
      // something.
      if (mayChangeRemoteState(method)) onDispatchedEffect?.(pluginId);
      const response = await send();
      const { body, truncated } = await readBoundedBody(response, flight.signal);
      // The flight may have ended while the body was read; then the answer is a failure and not
      // the text.
      flight.assertLive();
      const { status, ok, headers } = response;
      return {
        status,
        ok,
        body: rewrite(body),
        ...(truncated && { truncated }),
        headers: responseMetadata(headers),
      };
    } catch (error) {
      // Throws if the caller has ended, which makes the call reject. Without this it would get an
      // ordinary cancelled answer.
      if (control) assertPluginCallCurrent(control);
      return failure(httpRequestFailure(error, flight.controller, flight.timeoutMs));
    } finally {
      // Frees the request id and lets go of the timer and the abort listener. A later dispose
      // finds nothing left to do.
      flight.dispose();
    }
  }

  async function dispatchManagedRuntime(
    sender: Page,
    authorization: HttpAuthorization,
    options: HttpRequestOptions,
    requestId: string | undefined,
    existing: PluginHttpRequestFlight | undefined,
    control: HttpCallControl | undefined,
  ): Promise<HttpRequestResult> {
    const { pluginId } = authorization;
    // Without an existing flight the route is asked for first, so a refused route registers no id.
    const route = await managedRuntimeRoute(ports, sender, pluginId, options);
    if (typeof route === 'string') return failure(route);
    if (route.stream) return failure('runtime_route_refused: a stream route is streamed');
    const { managedRuntimeMs } = DEADLINES;
    // An existing flight already holds the request id; opening a second one would be refused as a
    // double id.
    const flight = existing ?? openFlight(sender, authorization, options, managedRuntimeMs, requestId, control);
    const { method, headers, body } = options;
    const request: PinnedRequest = { method, headers: managedAgentRuntimeHeaders(headers, route.headers), body };
    // Preparation runs inside exchange, so its errors become answers. As it may take a while, the
    // flight is checked again before anything is sent.
    const send = async (): Promise<Response> => {
      await route.prepare(flight.signal);
      flight.assertLive();
      return await fetchManagedRuntime(route.url, request, flight.signal, flight.timeoutMs);
    };
    return await exchange(flight, pluginId, method, control, send, route.rewrite);
  }

  // Picks the way by the address. The runtime is asked about after the scheme and before the
  // parsing, so its addresses do not meet the plugin's address policy.
  async function dispatchRequest(
    sender: Page,
    authorization: HttpAuthorization,
    options: HttpRequestOptions,
    requestId?: string,
    existing?: PluginHttpRequestFlight,
    control?: HttpCallControl,
  ): Promise<HttpRequestResult> {
    const { url, method, headers, body } = options;
    if (!WEB_ADDRESS.test(url)) return onlyWebAddresses();
    if (managedRuntime.isManagedAgentRuntimeUrl(url)) {
      return await dispatchManagedRuntime(sender, authorization, options, requestId, existing, control);
    }
    if (!URL.canParse(url)) return onlyWebAddresses();
    const flight = existing ?? openFlight(sender, authorization, options, DEADLINES.requestMs, requestId, control);
    const { signal } = flight;
    // The authorization is itself the policy: it carries the plugin's grants next to its id.
    const guard = { ...ports.network, policy: authorization };
    return await exchange(flight, authorization.pluginId, method, control, () =>
      fetchNoBlockedHops(url, { method, headers, body, signal }, guard),
    );
  }

  return {
    async request(
      sender: Page,
      options: HttpRequestOptions,
      principal: PluginPrincipal,
      requestId?: string,
      control?: HttpCallControl,
    ): Promise<HttpRequestResult> {
      // These first three checks throw instead of answering: a caller that has gone, a refused
      // permission, a body over the limit.
      if (control) assertPluginCallCurrent(control);
      const authorization = ports.authorizeHttp(sender, principal);
      assertBoundedHttpRequestBody(options.body);
      return await dispatchRequest(sender, authorization, options, requestId, undefined, control);
    },

    /** Snapshots go to nobody but a program on this machine that the plugin's manifest names. */
    async requestResources(
      sender: Page,
      options: HttpRequestOptions,
      parts: readonly PluginHttpResourcePart[],
      principal: PluginPrincipal,
      requestId?: string,
      control?: HttpCallControl,
    ): Promise<HttpRequestResult> {
      if (control) assertPluginCallCurrent(control);
      const authorization = ports.authorizeHttp(sender, principal);
      // The body is measured here with its placeholders, and again once they are filled.
      assertBoundedHttpRequestBody(options.body);
      const url = URL.parse(options.url);
      if (!url) return onlyWebAddresses();
      const isRuntime = managedRuntime.isManagedAgentRuntimeUrl(options.url);
      // The runtime is exempt, as its route decides where the request goes. For other addresses
      // both have to hold: the http: protocol and a granted loopback destination.
      if (!isRuntime && !(url.protocol === 'http:' && isTrustedLoopbackDestination(url, authorization))) {
        const text = 'snapshots are sent only to a granted loopback origin';
        throw new HttpRequestError('resource_destination_not_loopback', text);
      }
      const { readOwnedResource, verifyResourceImage } = ports;
      if (!readOwnedResource)
        throw new HttpRequestError('resource_request_unavailable', 'this host reads no snapshots');
      const longestMs = isRuntime ? DEADLINES.managedRuntimeMs : DEADLINES.requestMs;
      // Opened before the snapshots are read, so reading, checking and sending share one deadline
      // and one request id.
      const flight = openFlight(sender, authorization, options, longestMs, requestId, control);
      // Reading is bound to the flight rather than to the caller alone, so it also ends by the
      // deadline or by a cancel.
      const current = { signal: flight.signal, assertCurrent: () => flight.assertLive() };
      try {
        const body = await prepareHttpResourceBody(
          options.body,
          parts,
          flight,
          ({ ref }, maxBytes) => readOwnedResource(sender, authorization.pluginId, ref, maxBytes, current),
          verifyResourceImage,
        );
        // The await matters: without it the finally below would dispose the flight, with its timer
        // and its id, while the request is still running.
        return await dispatchRequest(sender, authorization, { ...options, body }, requestId, flight, control);
      } catch (error) {
        // There are three outcomes. A caller that has gone gets its own error, a refused snapshot
        // or body is thrown with its code, and a flight that was ended gives the same answer as a
        // plain request.
        if (control) assertPluginCallCurrent(control);
        if (!flight.signal.aborted) throw error;
        return failure(httpRequestFailure(error, flight.controller, flight.timeoutMs));
      } finally {
        // Needed when the work fails before an exchange is reached; after an exchange it does
        // nothing.
        flight.dispose();
      }
    },

    /** Also of a request with the host's credentials. */
    cancel(sender: Page, requestId: string, principal: PluginPrincipal): void {
      const pluginId = ports.authorizeIssued(sender, principal);
      const room = ports.streamsOf(sender);
      const running = room?.requests.get(requestId);
      // Nothing to cancel is no error, as the request may have been answered just before.
      if (!room || !running) return;
      // Ids are shared by the plugins of a window, so the owner is compared. Another plugin's
      // request keeps running.
      if (running.pluginId !== pluginId) throw new Error(t('ipcErrors.pluginPrincipalDenied'));
      // Taken out before the abort, so the id can be used again at once. The flight's own cleanup
      // compares controllers and leaves a newer request under this id alone.
      room.requests.delete(requestId);
      running.controller.abort('cancelled');
    },
  };
}
