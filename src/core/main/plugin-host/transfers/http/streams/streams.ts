/*
 * Sends a plugin's HTTP request and passes the response on as news while it arrives: open, then
 * text chunks, then done or error. Both start and stream register the request through open and
 * hand it to run, which calls send for the response and read for its body. One abort controller
 * per stream is shared by the timer, the caller's control signal and cancel. The entry in the
 * page's stream map decides whether open, done and error are still told, so it must stay there
 * until the last news is out.
 */
import type { HttpStreamNews } from '#contracts/plugin-api/http/answers.ts';
import type { HttpRequestOptions } from '#contracts/plugin-api/workers/argument-primitives/http.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginNetworkChannels } from '#contracts/shared/channels/plugins/http.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { managedAgentRuntimeHeaders } from '#contracts/shared/product/managed-runtime.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { assertPluginCallCurrent } from '../../../runtime/broker/contract.ts';
import { HTTP_STREAM_PIECE_LENGTH, PLUGIN_HTTP_DEADLINES as DEADLINES } from '../limits.ts';
import { fetchNoBlockedHops } from '../network/guarded-fetch.ts';
import { fetchManagedRuntime } from '../network/pinned-transport.ts';
import type { HttpCallControl } from '../requests/flight.ts';
import {
  type HttpAuthorization,
  managedRuntimeRoute,
  mayChangeRemoteState,
  networkFailureText,
  type PluginHttpPorts,
} from '../requests/requests.ts';
import { assertBoundedHttpRequestBody } from '../requests/resource-body.ts';
import { StreamLifetime } from './lifetime.ts';
import { createLineRewriter } from './line-rewriter.ts';

/** Whoever takes the news may hold back the next piece. */
type Tell = (news: HttpStreamNews) => unknown;

interface OpenStream {
  readonly authorization: HttpAuthorization;
  readonly controller: AbortController;
  /** False once it was cancelled, or its plugin has ended. */
  isWanted(): boolean;
  leave(): void;
}

interface StreamedAnswer {
  readonly response: Response;
  readonly rewrite?: (text: string) => string;
}

/** Pieces of at most so many units, with no character cut in two. */
function* piecesOf(text: string): Generator<string> {
  for (let start = 0; start < text.length;) {
    let end = start + HTTP_STREAM_PIECE_LENGTH;
    // A high surrogate at the end moves to the next piece with its partner. With a limit of 4, abc
    // followed by an emoji of two units gives abc first and the whole emoji next.
    if (/[\uD800-\uDBFF]/.test(text[end - 1] ?? '')) end -= 1;
    yield text.slice(start, end);
    start = end;
  }
}

export type PluginHttpStreams = ReturnType<typeof createPluginHttpStreams>;

/** Answers that a plugin reads as they come. Each ends with one "error" or "done", unless it is cancelled. */
export function createPluginHttpStreams(ports: PluginHttpPorts) {
  const { clock = systemClock, managedRuntime, onDispatchedEffect } = ports;

  function open(
    sender: Page,
    id: string,
    { body }: HttpRequestOptions,
    principal: PluginPrincipal,
    control: HttpCallControl | undefined,
  ): OpenStream {
    if (control) assertPluginCallCurrent(control);
    const authorization = ports.authorizeHttp(sender, principal);
    assertBoundedHttpRequestBody(body);
    const { streams, disposed } = ports.resourcesFor(sender);
    if (disposed) throw new Error('http_owner_closed');
    if (streams.has(id)) throw new Error(`Stream ${id} is already open`);
    const controller = new AbortController();
    streams.set(id, { pluginId: authorization.pluginId, controller });
    // Compares controllers because cancel may have freed the id for a newer stream; neither the
    // news nor the clean-up of the old one may then touch the new entry.
    const isWanted = (): boolean => streams.get(id)?.controller === controller;
    const cancel = (): void => controller.abort(control?.signal.reason);
    control?.signal.addEventListener('abort', cancel, { once: true });
    return {
      authorization,
      controller,
      isWanted,
      leave() {
        control?.signal.removeEventListener('abort', cancel);
        if (isWanted()) streams.delete(id);
      },
    };
  }

  async function send(sender: Page, stream: OpenStream, request: HttpRequestOptions): Promise<StreamedAnswer> {
    const { authorization, controller } = stream;
    const { signal } = controller;
    const { url, method, headers, body } = request;
    const { pluginId } = authorization;
    const announce = (): void => {
      // The last check before dispatch. The effect is announced ahead of the request, as a request
      // that later fails may still have changed something remotely.
      signal.throwIfAborted();
      if (mayChangeRemoteState(method)) onDispatchedEffect?.(pluginId);
    };
    if (!/^https?:\/\//i.test(url) || !URL.canParse(url)) throw new Error(t('ipcErrors.httpOnlyAddresses'));
    if (!managedRuntime.isManagedAgentRuntimeUrl(url)) {
      announce();
      const guard = { ...ports.network, policy: authorization };
      return { response: await fetchNoBlockedHops(url, { method, headers, body, signal }, guard) };
    }
    const route = await managedRuntimeRoute(ports, sender, pluginId, request);
    if (typeof route === 'string') throw new Error(route);
    // Awaited before announce, so a cancel during the preparation stops the call without reporting
    // an effect.
    await route.prepare(signal);
    announce();
    const outgoing = { method, headers: managedAgentRuntimeHeaders(headers, route.headers), body };
    const response = await fetchManagedRuntime(route.url, outgoing, signal, DEADLINES.streamMs);
    return { response, rewrite: route.rewrite };
  }

  async function read({ response, rewrite }: StreamedAnswer, signal: AbortSignal, tell: Tell): Promise<void> {
    const rewriter = rewrite && createLineRewriter(rewrite);
    // One decoder serves the whole body, since a character may be split between two chunks of
    // bytes: the first byte of a two-byte character yields no text, and the second completes it.
    const decoder = new TextDecoder();
    const tellText = async (text: string): Promise<void> => {
      for (const piece of piecesOf(text)) {
        // Waiting here lets the receiver slow the reading down; the signal is checked afterwards
        // because the stream may have been aborted meanwhile.
        await tell({ kind: 'chunk', text: piece });
        signal.throwIfAborted();
      }
    };
    for await (const bytes of response.body ?? []) {
      signal.throwIfAborted();
      const text = decoder.decode(bytes, { stream: true });
      await tellText(rewriter ? rewriter.push(text) : text);
    }
    // Without this call, a character left incomplete at the end would vanish instead of becoming a
    // replacement character. The rewriter takes that rest before flush, so that it lands in the
    // held last line.
    const rest = decoder.decode();
    await tellText(rewriter ? rewriter.push(rest) + rewriter.flush() : rest);
  }

  async function run(sender: Page, stream: OpenStream, request: HttpRequestOptions, tell: Tell): Promise<void> {
    const { controller, isWanted } = stream;
    const lifetime = new StreamLifetime(clock, controller, DEADLINES.streamMs);
    if (request.timeoutMs !== undefined) lifetime.clamp(request.timeoutMs);
    try {
      const answer = await send(sender, stream, request);
      const { status, ok } = answer.response;
      // Limits count from the start, so the elapsed time is added: after 2000 ms, a refusal limit
      // of 5000 clamps to 7000, which is 5000 from now. An earlier end stays in force.
      if (!ok) lifetime.clamp(clock.monotonic() - lifetime.startedAt + DEADLINES.refusedStreamMs);
      if (isWanted()) await tell({ kind: 'open', status, ok });
      await read(answer, controller.signal, tell);
      if (isWanted()) await tell({ kind: 'done', status });
    } catch (error) {
      const timedOut = (): string => t('ipcErrors.httpTimedOut', { seconds: Math.ceil(lifetime.lifetimeMs / 1000) });
      // The timer's abort reaches this point as an ordinary error, so isOver tells a timeout from
      // a network failure.
      const text = lifetime.isOver ? timedOut() : networkFailureText(error);
      if (isWanted()) await tell({ kind: 'error', error: text });
    } finally {
      lifetime.dispose();
      stream.leave();
      // Ends the connection of an answer that was not read to its end.
      controller.abort('ended');
    }
  }

  return {
    /** Answers once the request may be made; its news come to the window as events. */
    start(sender: Page, id: string, request: HttpRequestOptions, principal: PluginPrincipal): void {
      // Errors from open, such as a taken id, are thrown to the caller at once; later failures
      // arrive as error news.
      const stream = open(sender, id, request, principal, undefined);
      void run(sender, stream, request, (news) =>
        sendEvent(sender, pluginNetworkChannels.onNetStream, { id, ...news }),
      );
    },

    /** For the host's own caller. It settles when the stream has ended. */
    async stream(
      sender: Page,
      id: string,
      request: HttpRequestOptions,
      principal: PluginPrincipal,
      tell: Tell,
      control: HttpCallControl,
    ): Promise<void> {
      await run(sender, open(sender, id, request, principal, control), request, tell);
    },

    /** One that is unknown, or another plugin's, is left alone. */
    cancel(sender: Page, id: string, principal: PluginPrincipal): void {
      const room = ports.streamsOf(sender);
      if (!room || room.disposed) return;
      const pluginId = ports.authorizeIssued(sender, principal);
      const stream = room.streams.get(id);
      if (stream?.pluginId !== pluginId) return;
      // Removed before the abort, so run finds the stream unwanted and ends without an error or
      // done.
      room.streams.delete(id);
      stream.controller.abort('cancelled');
    },
  };
}
