/** The gateway's calls as they come in, and the way back of tools and answers. */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginSidecarClassificationRow } from '#contracts/plugin-api/sidecars/classification.ts';
import { classifyPluginSidecarEvent } from '#contracts/plugin-api/sidecars/frames.ts';
import { request as httpRequest } from '../../../../platform/http.ts';
import { applicationListenerRefusal } from '../../../runtime/listeners/election.ts';
import { MAX_CALL_ID_LENGTH } from '../limits.ts';
import type { GatewayToolSnapshot } from '../tool-snapshot.ts';
import type { RelaySession } from './contract.ts';
import { postJson } from './requests.ts';

/**
 * `ready` comes once, when the stream opens, and `lost` at most once after it. A stream that never
 * opened rejects the promise and calls neither. `event` receives the raw text of one block, in the
 * form that `classifyRelayEvent` reads.
 */
export interface RelayHandlers {
  event(block: string): void;
  lost(): void;
  ready(): void;
}

/** Settles once the stream is open, or when the session was closed meanwhile. */
export function connectMachineGatewayRelay(session: RelaySession, handlers: RelayHandlers): Promise<void> {
  const { port, token, binding } = session.target;
  const { routes, headers, bounds } = binding.asset;
  binding.assertCurrent();
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // `agent: false` gives the stream a connection of its own, since it stays open for as long as
  // the session lasts.
  const request = httpRequest({
    host: '127.0.0.1',
    port,
    path: routes.relay,
    agent: false,
    headers: {
      accept: 'text/event-stream',
      authorization: `Bearer ${token}`,
      [headers.relay]: session.relayId,
      ...(session.project !== null && { [headers.project]: session.project }),
    },
  });
  // Limits only the wait for the response headers. Destroying the request raises its error event,
  // which rejects through `end`.
  const timer = setTimeout(() => request.destroy(new Error('the gateway relay did not answer')), bounds.relayOpenMs);
  let isOpen = false;
  // Before the opening a failure rejects the promise; afterwards it reports the loss. Clearing
  // `isOpen` first keeps later events of the same failure from reporting it twice.
  const end = (error: Error): void => {
    clearTimeout(timer);
    if (!isOpen) return reject(error);
    isOpen = false;
    handlers.lost();
  };
  // The stream can outlive its package, so the binding is checked at the response and at each
  // chunk. The request is destroyed without an error, so `end` is called here to pass on the
  // reason.
  const isStale = (): boolean => {
    try {
      binding.assertCurrent();
      return false;
    } catch (error) {
      request.destroy();
      end(error as Error);
      return true;
    }
  };

  request.on('error', end).on('response', (response) => {
    clearTimeout(timer);
    if (isStale()) return;
    if (response.statusCode !== 200) {
      // The refused response's body is read and dropped, so that it doesn't hold the connection.
      response.resume();
      return reject(applicationListenerRefusal('listener_unavailable', 'the gateway refused its relay'));
    }
    // Whoever closed the session had no request to destroy yet, so that is done here, and neither
    // `open` nor `ready` follows.
    if (session.closed) {
      request.destroy();
      return resolve();
    }
    session.request = request;
    session.open = true;
    isOpen = true;
    let rest = '';
    response.setEncoding('utf8');
    response.on('data', (chunk: string) => {
      if (isStale()) return;
      // Events are parted by an empty line and chunks may break anywhere. If `event: ca` ends one
      // chunk, it waits in `rest` until the next brings `ll` and the remainder.
      const blocks = (rest + chunk).split('\n\n');
      rest = blocks.pop() ?? '';
      // Keeps a stream that sends no empty line from filling the memory.
      if (rest.length > bounds.resultBytes) rest = '';
      for (const block of blocks) handlers.event(block);
    });
    const ended = (): void => end(new Error('the gateway relay ended'));
    response.on('end', ended).on('error', ended).on('close', ended);
    // Code that awaits the promise continues only after this handler has returned, so `ready` has
    // already run by then.
    resolve();
    handlers.ready();
  });
  request.end();
  return promise;
}

export interface RelayEvent {
  readonly event: 'call' | 'cancel';
  readonly id: string;
  readonly fields: Readonly<Record<string, unknown>>;
}

/** Null for whatever is no call and no cancel, or must not be seen. */
export function classifyRelayEvent(
  block: string,
  rows: readonly PluginSidecarClassificationRow[] = [],
): RelayEvent | null {
  // A block without an event line counts as `message` and is therefore ignored. `event: call` with
  // `data: {"id":"7"}` gives a payload whose id is "7"; several data lines are trimmed and joined
  // without a break.
  let event = 'message';
  let data = '';
  for (const line of block.split('\n')) {
    if (line.startsWith('event:')) event = line.slice('event:'.length).trim();
    else if (line.startsWith('data:')) data += line.slice('data:'.length).trim();
  }
  if (data === '' || (event !== 'call' && event !== 'cancel')) return null;
  let payload: unknown;
  try {
    payload = JSON.parse(data);
  } catch {
    return null;
  }
  const fields = classifyPluginSidecarEvent(event, payload, rows);
  if (!isRecord(fields)) return null;
  const { id } = fields;
  // An id of 128 characters passes and one of 129 gives null, as does an id that isn't text.
  return typeof id === 'string' && id.length <= MAX_CALL_ID_LENGTH ? { event, id, fields } : null;
}

/**
 * Turns every failure, a changed binding included, into false. `publishRelayTools` relies on this,
 * because a rejected turn would also fail the turns queued behind it.
 */
async function isAccepted(session: RelaySession, path: string, body: unknown, timeoutMs: number): Promise<boolean> {
  const { port, token, binding } = session.target;
  try {
    return (await postJson(port, path, token, body, timeoutMs, binding)).status === 200;
  } catch {
    return false;
  }
}

export function postRelayResult(session: RelaySession, id: string, response: unknown): Promise<boolean> {
  const { routes, bounds } = session.target.binding.asset;
  return isAccepted(session, routes.result, { id, response, relay: session.relayId }, bounds.resultPostMs);
}

export async function publishRelayTools(
  session: RelaySession,
  snapshot: GatewayToolSnapshot | undefined,
): Promise<boolean> {
  if (!snapshot || !session.open || session.closed) return false;
  const { request, target, relayId } = session;
  const { routes, bounds } = target.binding.asset;
  // The session is looked at again when the turn comes: it may have closed or reconnected while
  // earlier tools were sent, and a snapshot meant for the old request must not go out on the new
  // one.
  const turn = session.publishing.then(() => {
    if (!session.open || session.closed || session.request !== request) return false;
    return isAccepted(session, routes.tools, { relay: relayId, ...snapshot }, bounds.postMs);
  });
  session.publishing = turn;
  return await turn;
}
