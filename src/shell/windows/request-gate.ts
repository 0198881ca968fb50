import type { ProtocolSession, Result } from '../browser/protocol.ts';
import type { ServedFiles } from './served-files.ts';

export interface RequestGatePorts {
  readonly session: ProtocolSession;
  readonly files: ServedFiles;
  /** The page's own frame: its document is the page itself. */
  readonly mainFrame: string;
  readonly hostPort: number;
  /** Whether the page may go to this address; asked for documents of the main frame only. */
  mayNavigate(url: string): boolean;
}

/** Answers every request of a page and its workers from the served folders and refuses all others. */
export function gateRequests({ session, files, mainFrame, hostPort, mayNavigate }: RequestGatePorts): void {
  async function decide({ requestId, request, resourceType, frameId }: Result): Promise<void> {
    const isPage = resourceType === 'Document' && frameId === mainFrame;
    if (isPage && !mayNavigate(request.url)) {
      // An aborted navigation leaves the page as it is; any other reason would show an error page.
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const served = await files.answer(request.url);
    if (!served) {
      session.tell('Fetch.failRequest', { requestId, errorReason: isPage ? 'Aborted' : 'BlockedByClient' });
      return;
    }
    session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: served.status,
      responseHeaders: Object.entries(served.headers).map(([name, value]) => ({ name, value })),
      body: (isPage ? withHostPort(served.body, hostPort) : served.body).toString('base64'),
    });
  }

  session.on('Fetch.requestPaused', (event) => void decide(event));
  session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
}

/** The shell's world lives under the document's policy, and must be able to open a new socket at any time. */
function withHostPort(document: Buffer, port: number): Buffer {
  return Buffer.from(document.toString().replace(/connect-src[^;"]*/, `$& ws://127.0.0.1:${port}`));
}
