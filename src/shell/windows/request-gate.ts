import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { answerRequest, holdRequests, refuseRequest } from '../browser/requests.ts';
import type { ServedFiles } from './served-files.ts';

export interface RequestGatePorts {
  readonly session: ProtocolSession;
  readonly files: ServedFiles;
  /** The page's own frame: its document is the page itself. */
  readonly mainFrame: string;
  readonly hostPort: number;
  /** Settles when the browser has taken the scripts that run before the page's own. */
  readonly installed: Promise<unknown>;
  /** Whether the page may go to this address; asked for documents of the main frame only. */
  mayNavigate(url: string): boolean;
  /** Answers true when the request is that of a view, which has taken it. */
  isOfView(paused: Result): boolean;
}

/** Answers every request of a page and its workers from the served folders and refuses all others. */
export function gateRequests(ports: RequestGatePorts): void {
  const { session, files, mainFrame, hostPort, installed, mayNavigate, isOfView } = ports;
  holdRequests(session, async (paused) => {
    if (isOfView(paused)) return;
    const { request, resourceType, frameId } = paused;
    const isPage = resourceType === 'Document' && frameId === mainFrame;
    const served = isPage && !mayNavigate(request.url) ? null : await files.answer(request.url);
    // The document's process starts meanwhile. It knows only scripts that were taken before the document came.
    if (isPage) await installed;
    if (!served) refuseRequest(session, paused);
    else answerRequest(session, paused, isPage ? { ...served, body: withHostPort(served.body, hostPort) } : served);
  });
}

/** The shell's world lives under the document's policy, and must be able to open a new socket at any time. */
function withHostPort(document: Buffer, port: number): Buffer {
  return Buffer.from(document.toString().replace(/connect-src[^;"]*/, `$& ws://127.0.0.1:${port}`));
}
