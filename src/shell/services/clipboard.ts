import type { Clipboard } from '#contracts/shared/shell/index.ts';
import type { Protocol, ProtocolSession, Result } from '../browser/protocol.ts';
import { openServicePage } from './service-page.ts';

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
    page ??= openServicePage(browser(), ORIGIN, ['clipboard-read', 'clipboard-write']);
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
