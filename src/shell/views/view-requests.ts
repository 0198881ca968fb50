import type { ViewLogin, ViewOptions } from '#contracts/shared/shell/index.ts';
import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { answerRequest, type HeldRequests, holdRequests, refuseRequest, settleRequest } from '../browser/requests.ts';
import { withServedPolicy } from '../hidden/policies.ts';
import type { ShellSession } from '../hidden/sessions.ts';
import type { ViewAddresses } from './view-addresses.ts';
import { ViewLogins } from './view-logins.ts';

interface Header {
  readonly name: string;
  readonly value: string;
}

/** Of the network's pages documents are judged, and answers looked at that may want a login. A server with many modules stays fast. */
const OF_THE_NETWORK: readonly HeldRequests[] = [
  { urlPattern: '*', resourceType: 'Document' },
  ...(['Fetch', 'XHR', 'EventSource'] as const).map(
    (resourceType) => ({ urlPattern: '*', resourceType, requestStage: 'Response' }) as const,
  ),
];

const FRAME_ANCESTORS = /(^|[;,])\s*frame-ancestors[^;,]*/gi;
/** They tell of the body as it travelled. */
const OF_THE_TRANSFER = new Set(['content-encoding', 'content-length', 'transfer-encoding']);

/** Decides the requests of one view. Nothing of the window's own folders is ever an answer. */
export class ViewRequests {
  readonly #viewId: number;
  readonly #options: ViewOptions;
  readonly #addresses: ViewAddresses;
  readonly #logins: ViewLogins;
  readonly #sessions = new Set<ProtocolSession>();
  #awaited: string | null = null;

  constructor(viewId: number, options: ViewOptions, addresses: ViewAddresses) {
    this.#viewId = viewId;
    this.#options = options;
    this.#addresses = addresses;
    this.#logins = new ViewLogins((origin, isRefused) => options.loginWanted?.(origin, isRefused));
  }

  /** Has the requests of a frame's session wait for `decide`. */
  hold(session: ProtocolSession, decide: (paused: Result) => void): void {
    this.#sessions.add(session);
    session.onEnd(() => this.#sessions.delete(session));
    holdRequests(session, decide, this.#patterns());
  }

  /** From now on every request to the origin carries the login, as its server wants it. */
  signIn(origin: string, login: ViewLogin): void {
    this.#logins.signIn(origin, login);
    for (const session of this.#sessions) session.tell('Fetch.enable', { patterns: this.#patterns() });
  }

  /** Whether a server has yet to answer for the view's next document. The view's session takes no command so long. */
  get isAwaitingServer(): boolean {
    return this.#awaited !== null;
  }

  /** `isTop` tells whether the request is the view's own, and not that of a frame in it. */
  async decide(session: ProtocolSession, paused: Result, isTop: boolean): Promise<void> {
    const { requestId, request, resourceType, responseStatusCode, responseErrorReason } = paused;
    if (responseStatusCode !== undefined || responseErrorReason !== undefined) {
      if (this.#awaited === requestId) this.#awaited = null;
      const isDocument = resourceType === 'Document';
      if (this.#logins.isOutdated(paused) && isDocument) loadAgain(session, paused);
      else if (isDocument && isTop) await letIntoFrame(session, paused);
      else settleRequest(session, 'Fetch.continueRequest', { requestId });
      return;
    }
    const url = this.#addresses.toOwn(request.url);
    const isDocument = resourceType === 'Document';
    if (isDocument && isTop) this.#awaited = null;
    if (isDocument && !this.#mayNavigate(url, isTop)) refuseRequest(session, paused);
    else if (this.#options.session) await this.#serve(session, paused, url);
    else {
      if (isDocument && isTop) this.#awaited = requestId;
      const headers = this.#logins.sign(paused);
      settleRequest(session, 'Fetch.continueRequest', { requestId, headers, interceptResponse: isDocument });
    }
  }

  #patterns(): readonly HeldRequests[] | undefined {
    if (this.#options.session) return undefined;
    const ofLogins = this.#logins.origins.flatMap((origin): HeldRequests[] => [
      { urlPattern: `${origin}/*` },
      { urlPattern: `${origin}/*`, requestStage: 'Response' },
    ]);
    return [...OF_THE_NETWORK, ...ofLogins];
  }

  #mayNavigate(url: string, isTop: boolean): boolean {
    try {
      return this.#options.mayNavigate(url, isTop);
    } catch (error) {
      console.error('[shell] the guard of a view failed:', error);
      return false;
    }
  }

  async #serve(session: ProtocolSession, paused: Result, url: string): Promise<void> {
    const served = this.#options.session as ShellSession;
    const answer = await served.answer({ url, method: paused['request'].method }, this.#viewId);
    if (!answer || (paused['resourceType'] === 'Document' && answer.status !== 200)) {
      refuseRequest(session, paused);
      return;
    }
    const response = withServedPolicy(answer, (source) => this.#addresses.toServed(source));
    // Without it all hosts of one scheme would share a process.
    answerRequest(session, paused, { ...response, headers: { ...response.headers, 'origin-agent-cluster': '?1' } });
  }
}

/** An answer can't become a redirect any more, but an empty document can ask for itself. */
function loadAgain(session: ProtocolSession, { requestId }: Result): void {
  const responseHeaders = [{ name: 'refresh', value: '0' }];
  settleRequest(session, 'Fetch.fulfillRequest', { requestId, responseCode: 401, responseHeaders });
}

/** A server may forbid frames, which a view is only to the browser. That holds even against changed headers. */
async function letIntoFrame(session: ProtocolSession, paused: Result): Promise<void> {
  const { requestId, responseStatusCode, responseHeaders = [] } = paused;
  const headers = responseHeaders as readonly Header[];
  const allowed = headers.flatMap(withoutFrameRules);
  const isChanged = allowed.length !== headers.length || allowed.some(({ value }, at) => value !== headers[at]?.value);
  // A redirect has no body, and needs none.
  const content = isChanged ? await session.ask('Fetch.getResponseBody', { requestId }).catch(() => null) : null;
  if (!content) {
    settleRequest(session, 'Fetch.continueRequest', { requestId });
    return;
  }
  settleRequest(session, 'Fetch.fulfillRequest', {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: allowed.filter(({ name }) => !OF_THE_TRANSFER.has(name.toLowerCase())),
    body: content['base64Encoded'] ? content['body'] : Buffer.from(content['body']).toString('base64'),
  });
}

function withoutFrameRules({ name, value }: Header): Header[] {
  if (name.toLowerCase() === 'x-frame-options') return [];
  const isPolicy = name.toLowerCase() === 'content-security-policy';
  return [{ name, value: isPolicy ? value.replace(FRAME_ANCESTORS, '$1') : value }];
}
