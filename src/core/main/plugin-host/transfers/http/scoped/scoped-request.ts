/*
 * Sends one request with secrets in it and lets its answer through after checking it. The request
 * is prepared first, then room for captures is reserved and a lease opened on the secret texts,
 * whose patterns search everything that comes back. Headers are judged and searched before the
 * body is read, and captures are settled at the end. One abort controller serves the timer and
 * whoever cancels, and the finally block gives back all that was taken, however the call ends.
 */
import type { ScopedHttpResult } from '#contracts/plugin-api/http/answers.ts';
import type { PluginScopedHttpOptions } from '#contracts/plugin-api/http/request-options.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginSecretHolder } from '../../../secrets/contract.ts';
import { pluginSecretEchoError } from '../../../secrets/errors.ts';
import type { PluginSecrets } from '../../../secrets/effects.ts';
import { ScopedHttpError } from '../errors.ts';
import { MAX_HTTP_BODY, PLUGIN_HTTP_DEADLINES } from '../limits.ts';
import type { HttpAddressPolicy } from '../network/addresses.ts';
import { fetchNoBlockedHops, type GuardedFetchOptions } from '../network/guarded-fetch.ts';
import { responseMetadata, textOfBytes } from '../network/reading.ts';
import type { HttpCallControl } from '../requests/flight.ts';
import { mayChangeRemoteState, networkFailureText } from '../requests/requests.ts';
import {
  assertPluginResponseEnvelope,
  assertScopedHttpCurrent,
  awaitScopedResponse,
  readScopedHttpBody,
  responseCookieMetadata,
} from './answers.ts';
import { reserveCaptures, settleScopedHttpCaptures } from './captures.ts';
import type { ResolveSecretBinding } from './placements.ts';
import { isOriginAllowed, prepareScopedRequest, type ScopedTarget } from './prepare.ts';

/**
 * What the host lends to requests in general, as against ScopedRequest, which describes a single
 * one.
 */
export interface ScopedRequestPorts {
  readonly clock: Clock;
  readonly leases: PluginSecrets['leases'];
  readonly captured: PluginSecrets['captured'];
  /**
   * Called for methods that may change something on the server, just before the request goes out,
   * whether or not an answer follows.
   */
  readonly onDispatchedEffect: (pluginId: string) => void;
  readonly network?: Pick<GuardedFetchOptions, 'transport' | 'resolve'>;
}

/**
 * Extends the target, so the same object tells prepareScopedRequest and scopeGuard which origins
 * are allowed.
 */
export interface ScopedRequest extends ScopedTarget {
  readonly holder: PluginSecretHolder;
  readonly url: string;
  readonly options: PluginScopedHttpOptions;
  readonly policy: HttpAddressPolicy;
  readonly resolve: ResolveSecretBinding;
  /** Its signal's reason "timeout" ends the request as one that was too slow. */
  readonly controller: AbortController;
  assertCurrent(): void;
}

/** Keeps every hop of a request within its scope. */
export function scopeGuard(target: ScopedTarget, mayRedirect = true): (url: URL) => void {
  // Counts within one guard, so each request needs a guard of its own.
  let hops = 0;
  return ({ origin }) => {
    hops += 1;
    // The first hop is the address itself, which prepareScopedRequest has already judged. From the
    // second on, mayRedirect false refuses even a hop to the same origin.
    if (hops > 1 && (!mayRedirect || !isOriginAllowed(target, origin))) {
      throw new ScopedHttpError('redirect_requires_new_call', 'the server redirects where this call may not go');
    }
  };
}

/**
 * A request with the plugin's secrets in it. A server that can't be reached is an answer, as for a plain request;
 * whatever could show a secret, or break the scope, throws.
 */
export async function runScopedHttpRequest(ports: ScopedRequestPorts, given: ScopedRequest): Promise<ScopedHttpResult> {
  const { holder, scope, controller, options, policy } = given;
  // Wrapped in an arrow so that assertCurrent is still called as a method of the given request.
  const control: HttpCallControl = { signal: controller.signal, assertCurrent: () => given.assertCurrent() };
  // Runs before anything is reserved or opened, so a wrong address or binding throws with nothing
  // to give back.
  const { url, request, values } = prepareScopedRequest(given, given.url, options, given.resolve);
  const requestedIds = options.responseCaptureIds ?? [];
  const isCapturing = requestedIds.length > 0;
  const reservation = reserveCaptures(ports.captured, holder, {
    requestedIds,
    declarations: scope.responseCaptures,
    method: request.method,
  });
  const lease = ports.leases.open({ ...holder, sink: `http:${scope.id}`, values });
  const { timeoutMs = PLUGIN_HTTP_DEADLINES.unlessGivenMs } = options;
  // The reason matters: assertScopedHttpCurrent reports a timeout for exactly this word, and a
  // cancellation for others.
  const stopTimer = ports.clock.after(timeoutMs, () => controller.abort('timeout'));
  // Holds the places while the request is under way, so that calls running side by side cannot
  // together take more than there is room for.
  const endReservation = ports.captured.reserve(holder.pluginId, reservation.captures);
  let response: Response | undefined;
  try {
    assertScopedHttpCurrent(control);
    // Stands after the check, so a call that has already ended reports no effect, and before the
    // sending, because a request can change the server even if its answer is lost.
    if (mayChangeRemoteState(request.method)) ports.onDispatchedEffect(holder.pluginId);
    // A capturing call follows no redirect at all, so a credential is taken only from the address
    // that was asked.
    const guard = { ...ports.network, policy, onHop: scopeGuard(given, !isCapturing) };
    const answer = fetchNoBlockedHops(url, { ...request, signal: control.signal }, guard);
    try {
      response = await awaitScopedResponse(answer, control);
    } catch (error) {
      // Aborting also makes the fetch fail. Without this check first, a timed-out or cancelled
      // call would look like a server that cannot be reached.
      assertScopedHttpCurrent(control);
      // Refusals of the host, such as a redirect out of the scope, are passed on and not turned
      // into an answer with status 0.
      if (error instanceof ScopedHttpError) throw error;
      const text = networkFailureText(error);
      // The failure text goes to the plugin, so it is searched like any other part of an answer.
      if (lease.patterns.inText(text)) throw pluginSecretEchoError();
      return { status: 0, ok: false, body: '', error: text };
    }
    assertPluginResponseEnvelope(response);
    const headers = responseMetadata(response.headers);
    const cookies = responseCookieMetadata(response.headers);
    // Names and values are both searched, and the cookies' attributes as well. The line breaks
    // keep neighbouring texts apart in the search.
    const reported = [headers, ...cookies].flatMap((record) => Object.entries(record).flat());
    if (lease.patterns.inText(reported.join('\n'))) throw pluginSecretEchoError();

    // Searches the raw bytes with the same patterns while reading, so the text made from them
    // below needs no search of its own.
    const read = await readScopedHttpBody(response, MAX_HTTP_BODY, lease.patterns, control);
    const text = textOfBytes(read);
    if (isCapturing) {
      const settled = settleScopedHttpCaptures(
        reservation,
        response,
        text,
        read.truncated,
        headers,
        lease.patterns,
        () => assertScopedHttpCurrent(control),
      );
      // The cookies are added here because the settled result knows only the headers. This also
      // holds for a refusal by the server.
      return { ...settled, cookies };
    }
    const { status, ok } = response;
    return { status, ok, body: text, ...(read.truncated && { truncated: true as const }), headers, cookies };
  } finally {
    stopTimer();
    endReservation();
    lease.close();
    // True when the call failed between the answer's arrival and the reading of its body, as with
    // too many headers, and also once the reader has let go. Without the cancel an unread body
    // could keep its connection busy. No response and no body both give undefined, not false.
    if (response?.body?.locked === false) void response.body.cancel().catch(() => {});
  }
}
