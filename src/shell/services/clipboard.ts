import type { Clipboard } from '#contracts/shared/shell/index.ts';
import type { Protocol, ProtocolSession, Result } from '../browser/protocol.ts';

const ORIGIN = 'https://clipboard.shell.invalid';

const PNG_SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10];

/** Whether bytes begin as a PNG image does. The browser would decode any other format under that name as well. */
export function isPng(bytes: Uint8Array): boolean {
  return PNG_SIGNATURE.every((byte, index) => bytes[index] === byte);
}

/**
 * The system's clipboard, reached through a hidden page of the shell's own, the only one that may use it. So it works
 * on every system without further programs, and no page of a window ever gets the permission.
 */
export function createClipboard(browser: () => Protocol): Clipboard {
  let page: Promise<ProtocolSession> | null = null;
  const ask = async (expression: string): Promise<Result> => {
    page ??= openPage(browser());
    const parameters = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
    return await (await page).ask('Runtime.evaluate', parameters);
  };
  const run = async (expression: string): Promise<unknown> => {
    const { result, exceptionDetails } = await ask(expression).catch(() => {
      // The page or its whole browser ended since the last use.
      page = null;
      return ask(expression);
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  };
  return {
    async readText() {
      return String(await run('navigator.clipboard.readText()'));
    },
    async writeText(text) {
      await run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
    },
    async writePng(png) {
      if (!isPng(png)) throw new TypeError('The bytes are no PNG image');
      const base64 = Buffer.from(png.buffer, png.byteOffset, png.byteLength).toString('base64');
      await run(`(async () => {
        const image = new Blob([Uint8Array.fromBase64('${base64}')], { type: 'image/png' });
        (await createImageBitmap(image)).close();
        await navigator.clipboard.write([new ClipboardItem({ 'image/png': image })]);
      })()`);
    },
    async hasImage() {
      const question = `navigator.clipboard.read().then((items) => items.some(({ types }) => types.includes('image/png')))`;
      return (await run(question)) === true;
    },
  };
}

async function openPage(protocol: Protocol): Promise<ProtocolSession> {
  const { browser } = protocol;
  const { browserContextId } = await browser.ask('Target.createBrowserContext');
  for (const name of ['clipboard-read', 'clipboard-write']) {
    const permission = { permission: { name }, setting: 'granted', origin: ORIGIN, browserContextId };
    await browser.ask('Browser.setPermission', permission);
  }
  const target = { url: 'about:blank', hidden: true, browserContextId };
  const { targetId } = await browser.ask('Target.createTarget', target);
  const { sessionId } = await browser.ask('Target.attachToTarget', { targetId, flatten: true });
  const page = protocol.session(sessionId);
  page.on('Fetch.requestPaused', ({ requestId }) => {
    const body = Buffer.from('<!doctype html><title>Clipboard</title>').toString('base64');
    void page.ask('Fetch.fulfillRequest', { requestId, responseCode: 200, body }).catch(() => {});
  });
  const loaded = new Promise<void>((resolve) => page.on('Page.loadEventFired', () => resolve()));
  await page.ask('Page.enable');
  await page.ask('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  await page.ask('Emulation.setFocusEmulationEnabled', { enabled: true });
  await page.ask('Page.navigate', { url: `${ORIGIN}/` });
  await loaded;
  return page;
}
