/*
 * Keeps a plugin's open PDFs under ids of its own while the host's handles behind them may change.
 * Each request looks up its document, asks the host with the current handle and, when the host no
 * longer knows it, reopens the file once and asks again. Opens and decoding calls pass through a
 * shared queue with few slots; printing and closing do not. Disposal closes what is held, wakes
 * the queue and makes later work fail.
 */
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import type {
  DecodedPdfAnswer,
  DecodedPdfVerb,
  DecoderFailure,
  OpenedPdf,
} from '#contracts/plugin-api/decoder/records.ts';
import { PLUGIN_WORKER_PDF_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { endQuietly } from '../../api/facades/contract.ts';

/** Host calls of one plugin at once: a page can be drawn while another's text is read. */
export const WORKER_PDF_CONCURRENCY = 2;

const UNKNOWN = 'pdf_document_unknown';

export type DecodedPdfApi = Pick<HostApi, 'openDecodedPdf' | 'callDecodedPdf' | 'printDecodedPdf' | 'closeDecodedPdf'>;

/**
 * What is needed to open the file again, and the facts that tell whether it is still the same
 * version.
 */
export interface HeldPdf extends Pick<OpenedPdf, 'pages' | 'bytes' | 'mtime'> {
  /** The host's handle, another one after every reopening. */
  main: string;
  readonly path: string;
  readonly password: string | null;
  reopening: Promise<void> | undefined;
  /** Lists that are being read in windows, by verb and page, the oldest first. */
  readonly windows: Map<string, readonly object[]>;
}

function failureOf({ code, message }: DecoderFailure): Error {
  return Object.assign(new Error(`${code}: ${message}`), { code });
}

/** The PDF documents that one plugin has open. The host may forget one at any time; it is then opened again. */
export class PdfDocuments {
  readonly #bridge: DecodedPdfApi;
  readonly #principal: PluginPrincipal;
  readonly #held = new Map<string, HeldPdf>();
  readonly #waiting: (() => void)[] = [];
  #running = 0;
  /**
   * Opens under way count towards the limit, or several started together would all see the same
   * free place.
   */
  #opening = 0;
  #disposed = false;

  constructor(bridge: DecodedPdfApi, principal: PluginPrincipal) {
    this.#bridge = bridge;
    this.#principal = principal;
  }

  get disposed(): boolean {
    return this.#disposed;
  }

  capacityHolds(): readonly string[] {
    return [...(this.#held.size > 0 ? ['handle'] : []), ...(this.#running > 0 ? ['call'] : [])];
  }

  get(doc: string): HeldPdf {
    const held = this.#held.get(doc);
    if (!held) throw new Error(`${UNKNOWN}: that document is not open for this viewer`);
    return held;
  }

  async open(path: string, password: string | null) {
    const { documents } = PLUGIN_WORKER_PDF_LIMITS;
    const stopped = `${UNKNOWN}: the viewer has stopped`;
    if (this.#disposed) throw new Error(stopped);
    if (this.#held.size + this.#opening >= documents) {
      throw new Error(`pdf_document_capacity: at most ${documents} documents are open`);
    }
    this.#opening += 1;
    try {
      const { handle, pages, bytes, mtime } = await this.#openInHost(path, password);
      // The viewer can stop while the host is opening. `dispose` could not see this handle yet, so
      // it is closed here.
      if (this.#disposed) {
        this.#closeInHost(handle);
        throw new Error(stopped);
      }
      const doc = mintPluginRefHandle();
      this.#held.set(doc, {
        main: handle,
        path,
        password,
        pages,
        bytes,
        mtime,
        reopening: undefined,
        windows: new Map(),
      });
      return { doc, pages, bytes, mtime };
    } finally {
      this.#opening -= 1;
    }
  }

  /** Null when the answer was no longer wanted by the time that its turn came. */
  async call(
    doc: string,
    verb: DecodedPdfVerb,
    options: Readonly<Record<string, number>>,
    current = () => true,
  ): Promise<DecodedPdfAnswer | null> {
    // The slot is taken inside `#reopening`, not around it. A reopening needs a slot itself, and
    // calls that kept theirs meanwhile could fill both and wait forever.
    const answer = await this.#reopening(doc, (main) =>
      this.#slot(async () => (current() ? this.#bridge.callDecodedPdf(main, verb, options, this.#principal) : null)),
    );
    if (answer?.ok === false) throw failureOf(answer);
    return answer;
  }

  async print(doc: string): Promise<boolean> {
    const answer = await this.#reopening(doc, (main) => this.#bridge.printDecodedPdf(main, this.#principal));
    // A print that was not done is an ordinary false; other refusals throw.
    if (!answer.ok && answer.code !== 'pdf_print_not_done') throw failureOf(answer);
    return answer.ok;
  }

  async close(doc: string): Promise<void> {
    const held = this.#held.get(doc);
    // Deleted before the host is asked, so a reopening under way finds the document gone and
    // closes its new handle.
    this.#held.delete(doc);
    if (held) await this.#bridge.closeDecodedPdf(held.main, this.#principal);
  }

  dispose(): void {
    this.#disposed = true;
    for (const { main } of this.#held.values()) this.#closeInHost(main);
    this.#held.clear();
    // Each woken waiter lowers the count when it leaves, so all are added first. With 2 running
    // and 3 waiting the count goes to 5 and ends at 0.
    this.#running += this.#waiting.length;
    for (const wake of this.#waiting.splice(0)) wake();
  }

  async #reopening<Answer extends { readonly ok: true } | DecoderFailure | null>(
    doc: string,
    ask: (main: string) => Promise<Answer>,
  ): Promise<Answer> {
    const held = this.get(doc);
    // A call that comes during a reopening waits for it, so that it does not ask with the
    // forgotten handle.
    await held.reopening;
    const { main } = held;
    const answer = await ask(main);
    if (answer?.ok !== false || answer.code !== UNKNOWN) return answer;
    // Another call that met the same refusal may have opened it again already.
    if (held.main === main)
      await (held.reopening ??= this.#reopen(doc, held).finally(() => (held.reopening = undefined)));
    // The second answer stands, even another refusal, so one call cannot reopen without end.
    return ask(held.main);
  }

  async #reopen(doc: string, held: HeldPdf): Promise<void> {
    const { handle, pages, bytes, mtime } = await this.#openInHost(held.path, held.password);
    // Compared by identity, as the document may have been closed during the wait. The new handle
    // is taken over only if pages, size and time also match; otherwise it is closed.
    const isHeld = this.#held.get(doc) === held;
    if (isHeld && pages === held.pages && bytes === held.bytes && mtime === held.mtime) {
      held.main = handle;
      return;
    }
    this.#closeInHost(handle);
    throw new Error(
      isHeld
        ? 'pdf_document_changed: the file is no longer the version that was opened'
        : `${UNKNOWN}: that document was closed`,
    );
  }

  async #openInHost(path: string, password: string | null): Promise<OpenedPdf> {
    const opened = await this.#slot(() => this.#bridge.openDecodedPdf(path, password, this.#principal));
    if (!opened.ok) throw failureOf(opened);
    return opened;
  }

  #closeInHost(main: string): void {
    void endQuietly(() => this.#bridge.closeDecodedPdf(main, this.#principal));
  }

  /**
   * Runs `ask` when one of the slots is free, in order of arrival. After disposal nobody queues;
   * the call passes straight to the error below.
   */
  async #slot<Result>(ask: () => Promise<Result>): Promise<Result> {
    if (this.#running < WORKER_PDF_CONCURRENCY || this.#disposed) this.#running += 1;
    else await new Promise<void>((wake) => this.#waiting.push(wake));
    try {
      if (this.#disposed) throw new Error(`${UNKNOWN}: the viewer that opened it has stopped`);
      return await ask();
    } finally {
      const next = this.#waiting.shift();
      // The slot is handed on with the count unchanged, so a newcomer cannot slip in before the
      // one just woken.
      if (next) next();
      else this.#running -= 1;
    }
  }
}
