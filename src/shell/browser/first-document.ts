import type { ProtocolSession } from './protocol.ts';
import { settleRequest } from './requests.ts';

/** The made-up site of an application's pages, which exists nowhere else. */
export function siteOf(applicationName: string): string {
  return applicationName.toLowerCase().replace(/[^a-z0-9]+/g, '-');
}

/** A window begins at the site of its page, which then finds its process running. */
export function firstAddress(applicationName: string): string {
  return `https://first.${siteOf(applicationName)}.invalid/`;
}

/** Shown until the page is loaded: the window appears in its title and colour. */
export function answerFirstRequest(session: ProtocolSession, address: string, title: string, background: string): void {
  const document = `<title>${escapeText(title)}</title><body style="background:${escapeText(background)}">`;
  const body = Buffer.from(document).toString('base64');
  const responseHeaders = [{ name: 'content-type', value: 'text/html; charset=utf-8' }];
  const remove = session.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (request.url !== address) return;
    remove();
    settleRequest(session, 'Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body });
  });
  session.tell('Fetch.enable', { patterns: [{ urlPattern: address }] });
}

function escapeText(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
