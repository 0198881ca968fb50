/*
 * Sets permissions for an origin, opens a hidden target, attaches a session and answers the page's
 * requests with a small built-in document, so no server has to stand behind the origin. The
 * session is handed over once that document has loaded.
 */
import type { Protocol, ProtocolSession } from '../browser/protocol.ts';

/** Opens a hidden, empty page of the shell's own origin, the only one that may do what it is for. */
export async function openServicePage(
  protocol: Protocol,
  origin: string,
  permissions: readonly string[],
  { isApart = true }: { readonly isApart?: boolean } = {},
): Promise<ProtocolSession> {
  const { browser } = protocol;
  // Without isApart, browserContextId stays undefined, drops out of the JSON, and permissions and
  // page go to the browser's default context.
  const context = isApart ? await browser.ask('Target.createBrowserContext') : {};
  const { browserContextId } = context;
  for (const name of permissions) {
    const permission = { permission: { name }, setting: 'granted', origin, browserContextId };
    await browser.ask('Browser.setPermission', permission);
  }
  const target = { url: 'about:blank', hidden: true, browserContextId };
  const { targetId } = await browser.ask('Target.createTarget', target);
  const { sessionId } = await browser.ask('Target.attachToTarget', { targetId, flatten: true });
  const page = protocol.session(sessionId);
  page.on('Fetch.requestPaused', ({ requestId }) => {
    const body = Buffer.from('<!doctype html><title>Vorn</title>').toString('base64');
    void page.ask('Fetch.fulfillRequest', { requestId, responseCode: 200, body }).catch(() => {});
  });
  // Listening, and the interception below, must be in place before Page.navigate, or the load
  // event or the request could slip by.
  const loaded = new Promise<void>((resolve) => page.on('Page.loadEventFired', () => resolve()));
  await page.ask('Page.enable');
  await page.ask('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  await page.ask('Emulation.setFocusEmulationEnabled', { enabled: true });
  await page.ask('Page.navigate', { url: `${origin}/` });
  await loaded;
  return page;
}
