import type { SchemeResponse } from '#contracts/shared/shell/index.ts';
import { ProtocolEnded, type ProtocolSession, type Result } from './protocol.ts';

/** Which requests wait, and whether before they are sent or once their answer has begun. */
export interface HeldRequests {
  readonly urlPattern: string;
  readonly resourceType?: 'Document' | 'Fetch' | 'XHR' | 'EventSource';
  readonly requestStage?: 'Response';
}

/** Has every request of a page and its workers, or those of the patterns, wait for one of the answers below. */
export function holdRequests(
  session: ProtocolSession,
  decide: (paused: Result) => Promise<void> | void,
  patterns: readonly HeldRequests[] = [{ urlPattern: '*' }],
): void {
  session.on('Fetch.requestPaused', (paused) => void decide(paused));
  session.tell('Fetch.enable', { patterns });
}

export function answerRequest(session: ProtocolSession, { requestId }: Result, response: SchemeResponse): void {
  const { status, headers, body = new Uint8Array() } = response;
  settleRequest(session, 'Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64'),
  });
}

/** An aborted request for a document leaves its frame as it is; any other reason would show an error page. */
export function refuseRequest(session: ProtocolSession, { requestId, resourceType }: Result): void {
  const errorReason = resourceType === 'Document' ? 'Aborted' : 'BlockedByClient';
  settleRequest(session, 'Fetch.failRequest', { requestId, errorReason });
}

/** A request that its page gave up meanwhile is no failure. */
export function settleRequest(session: ProtocolSession, method: string, parameters: Result): void {
  session.ask(method, parameters).catch((error: Error) => {
    if (!(error instanceof ProtocolEnded) && !error.message.includes('InterceptionId')) console.error('[shell]', error);
  });
}
