/** The hidden page in which files are decoded. To its pool it is a process like any other. */
import { PLUGIN_DECODER_SCHEME } from '#contracts/plugin-api/contracts/schemes.ts';
import { PLUGIN_DECODER_PDF_LIMITS, PLUGIN_DECODER_PORT_CHANNEL } from '#contracts/plugin-api/decoder/limits.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { HiddenPage, Session, Shell, ShellWindow, UtilityProcess } from '#contracts/shared/shell/index.ts';

export const PLUGIN_DECODER_PARTITION = 'plugin-decoder';
export const PLUGIN_DECODER_DOCUMENT_URL = `${PLUGIN_DECODER_SCHEME}://container/`;
/** The page shows and reads only blobs that it has made itself. The PDF renderer's image codecs are WebAssembly. */
export const PLUGIN_DECODER_CONTENT_SECURITY_POLICY =
  "default-src 'none'; img-src blob:; connect-src blob:; script-src 'wasm-unsafe-eval'; base-uri 'none'; form-action 'none'";

/**
 * The body is empty: the decoding code comes in as the bridge script when the page is created.
 */
const DOCUMENT = '<!doctype html><head><meta charset="utf-8"><title>Decoder</title></head><body></body>';
const GONE = 'the decoder container is gone';

export type DecoderShell = Pick<Shell, 'session' | 'createPage' | 'channel' | 'print'>;
export type PrintAnswer = { readonly ok: true } | { readonly ok: false; readonly reason: string };

export interface PrintJob {
  readonly title: string;
  readonly window: ShellWindow | undefined;
}

/**
 * Sessions that already have their handler and filter. The containers share one partition, so a
 * later spawn may be given the same session again.
 */
const configured = new WeakSet<Session>();

export function pluginDecoderRequestAllowed(url: string): boolean {
  // Compared whole, so a query or a further path makes it another address. The same test decides
  // what is served and what the session's filter lets through.
  return url === PLUGIN_DECODER_DOCUMENT_URL;
}

/** The shell denies it permissions, downloads and a cache. */
export function decoderSession(shell: Pick<Shell, 'session'>): Session {
  const session = shell.session(PLUGIN_DECODER_PARTITION);
  if (configured.has(session)) return session;
  configured.add(session);
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': PLUGIN_DECODER_CONTENT_SECURITY_POLICY,
  };
  session.serve(PLUGIN_DECODER_SCHEME, async ({ url }) =>
    pluginDecoderRequestAllowed(url)
      ? { status: 200, headers, body: Buffer.from(DOCUMENT) }
      : { status: 404, headers: {} },
  );
  session.filter(pluginDecoderRequestAllowed);
  return session;
}

/** The PNG of each page; null unless all of them bear this print's stamp. */
async function preparedPages(page: HiddenPage, printId: string): Promise<Uint8Array[] | null> {
  const pictures = "document.querySelectorAll('img[data-vorn-print]')";
  // The stamp is checked again in each read, together with the value. If another print takes over
  // the page between two pictures, the rest comes back as null, not as pictures of the wrong
  // document. A page that has gone gives null too.
  const read = (expression: string) =>
    page
      .run(`document.body.dataset.vornPrintId === ${JSON.stringify(printId)} ? ${expression} : null`)
      .catch(() => null);
  const count = await read(`${pictures}.length`);
  if (!isWholeNumber(count, 1, PLUGIN_DECODER_PDF_LIMITS.maxPrintPages)) return null;
  const pages: Uint8Array[] = [];
  for (let index = 0; index < count; index++) {
    // The picture crosses from the page as base64 text, one page at a time, and is turned back
    // into bytes here.
    const png = await read(`fetch(${pictures}[${index}].src).then(async (blob) => (await blob.bytes()).toBase64())`);
    if (typeof png !== 'string') return null;
    pages.push(Buffer.from(png, 'base64'));
  }
  return pages;
}

/**
 * Dresses a hidden page up as a utility process: a channel carries the messages, and several signs
 * of the page's end lead to one exit. Containers are independent of each other except for the
 * print target, which is the newest.
 */
export class PluginDecoderContainers {
  readonly #shell: DecoderShell;
  /** The newest container, until it exits. */
  #printTarget: HiddenPage | null = null;

  constructor(shell: DecoderShell) {
    this.#shell = shell;
  }

  /** Answers at once. What is posted before the document has loaded waits in the port. */
  spawnPluginDecoderContainer(script: string): UtilityProcess {
    const page = this.#shell.createPage({ session: decoderSession(this.#shell), preferences: { bridge: script } });
    const [port, pagePort] = this.#shell.channel();
    const listeners = { message: [] as ((message: unknown) => void)[], exit: [] as ((code: number) => void)[] };
    let pid: number | undefined;
    let hasExited = false;
    // A newer container takes over printing while an older one may still be running.
    this.#printTarget = page;

    // Kill, a lost process, a closed port and a failed start all end here, and the first one's
    // code is the one reported. The flag is set first because closing the port and the page can
    // lead back into this function.
    const exit = (code: number): void => {
      if (hasExited) return;
      hasExited = true;
      // An older container that exits late must not clear the target of a newer one.
      if (this.#printTarget === page) this.#printTarget = null;
      port.close();
      for (const listener of listeners.exit) listener(code);
      if (page.destroyed) return;
      try {
        page.crash();
      } catch {
        // Its process has gone already.
      }
      page.close();
    };
    const start = async (): Promise<void> => {
      await page.load(PLUGIN_DECODER_DOCUMENT_URL);
      const processId = await page.processId();
      // The container may have been killed during either wait. Throwing leads to the catch below,
      // which closes the port that was never handed over.
      if (hasExited) throw new Error(GONE);
      pid = processId ?? undefined;
      // Sent only after the document has loaded, when there is a page to receive it.
      page.sendPorts(PLUGIN_DECODER_PORT_CHANNEL, null, [pagePort]);
    };

    // A lost process that reports code 0 still exits with 1, so that it doesn't pass for an
    // ordinary end.
    page.onGone((_reason, code) => exit(code || 1));
    page.on('destroyed', () => exit(0));
    port.onClose(() => exit(1));
    port.onMessage((message, along) => {
      // Only the message itself is passed on. Ports that come along have no taker and would stay
      // open.
      for (const stray of along) stray.close();
      for (const listener of listeners.message) listener(message);
    });
    // Started once the handlers are in place, so that no early message or close is missed.
    port.start();
    start().catch(() => {
      exit(1);
      // exit() closes only this side's port, and does nothing if the container had already ended.
      pagePort.close();
    });
    return {
      get pid() {
        return pid;
      },
      postMessage(message) {
        if (hasExited) throw new Error(GONE);
        port.post(message);
      },
      kill() {
        // The exit listeners have been called by the time kill() returns.
        exit(0);
        return true;
      },
      on(event: 'message' | 'exit', listener: (value: never) => void) {
        // An exit that has already happened isn't repeated for a listener added later.
        listeners[event].push(listener as () => void);
        return this;
      },
    };
  }

  /** A hidden page can't print, so its pictures go to the shell. Never rejects. */
  async printPluginDecoderContainer(printId: string, { title, window }: PrintJob): Promise<PrintAnswer> {
    const page = this.#printTarget;
    if (!page || page.destroyed) return { ok: false, reason: GONE };
    const pages = await preparedPages(page, printId);
    if (!pages) return { ok: false, reason: 'the prepared pages are gone' };
    try {
      // A falsy answer from the shell counts as cancelled; a failure throws and gives its own
      // reason.
      return (await this.#shell.print({ title, pages }, window)) ? { ok: true } : { ok: false, reason: 'cancelled' };
    } catch (error) {
      return { ok: false, reason: String(error) };
    }
  }
}
