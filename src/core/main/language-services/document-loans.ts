/** Documents that the host's own tools open in a window's servers, beside those that the window has open. */
import type {
  LspDiagnostic,
  LspDiagnosticsEvent,
  LspDocument,
  LspRequestParams,
} from '#contracts/shared/lsp/records.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { comparableFsPath } from '../platform/paths/comparable-path.ts';
import { LENT_FINDINGS_QUIET_MS, LENT_FINDINGS_TIMEOUT_MS, LENT_FINDINGS_UNCHANGED_MS } from './limits.ts';

export interface DocumentLoanPorts {
  readonly clock: Clock;
  /** Tells the window. */
  readonly publish: (event: LspDiagnosticsEvent) => void;
  readonly textOf: (filePath: string) => string | undefined;
  readonly update: (document: LspDocument) => void;
  readonly serve: (document: LspDocument) => Promise<void>;
  readonly request: (params: LspRequestParams, lane: string) => Promise<unknown>;
  readonly cancel: (lane: string) => void;
  readonly close: (filePath: string) => void;
}

/**
 * One tool's use of a window's servers. A document that the window has open keeps the window's text, and positions in
 * answers are of that text. Its requests replace nobody else's. Close it when done.
 */
export interface DocumentLoan {
  /** Resolves once a server holds the document. */
  open(document: LspDocument): Promise<void>;
  /** Gives a document that only loans have open another text. */
  change(document: LspDocument): Promise<void>;
  /** Of a document that this loan has opened; its text is not sent again. */
  request(params: Omit<LspRequestParams, 'documentUnchanged'>): Promise<unknown>;
  /** What the servers hold of a document, which is the window's text where it has one open. */
  textOf(filePath: string): string | undefined;
  /** What the servers find in a document's present text. Fails when none of them says anything in time. */
  findings(filePath: string, signal: AbortSignal): Promise<readonly LspDiagnostic[]>;
  /** Closes one document, such as one whose file is gone. */
  release(filePath: string): void;
  /** Closes what no one else has open, and ends the loan's requests. */
  close(): void;
}

interface LentDocument {
  /** As the tool read it. It comes back when the window closes the document first. */
  document: LspDocument;
  holders: number;
}

/** Who holds which document, and what the servers last said of it. */
export class DocumentLoans {
  readonly #ports: DocumentLoanPorts;
  readonly #own = new Set<string>();
  readonly #lent = new Map<string, LentDocument>();
  readonly #findings = new Map<string, Map<string, LspDiagnosticsEvent>>();
  /** Their texts have changed since. */
  readonly #stale = new Set<string>();
  readonly #listeners = new Set<(key: string) => void>();
  readonly #ended = new AbortController();
  /** When a text changed last, or a server last said something of one. */
  #newsAt = 0;
  #count = 0;

  constructor(ports: DocumentLoanPorts) {
    this.#ports = ports;
  }

  /** The window has sent a text of its own. */
  noteOwn(filePath: string): void {
    const key = comparableFsPath(filePath);
    const isNew = !this.#own.has(key);
    this.#own.add(key);
    // What was found for a loan alone: servers may not say it again for a text that they have already.
    if (isNew) for (const event of this.#findings.get(key)?.values() ?? []) this.#ports.publish(event);
    this.#markStale(key);
  }

  /** The window has closed a document. Answers whether a loan goes on with it. */
  takeBack(filePath: string): boolean {
    const key = comparableFsPath(filePath);
    this.#own.delete(key);
    const lent = this.#lent.get(key);
    if (!lent) {
      this.#forget(key);
      return false;
    }
    if (this.#ports.textOf(filePath) !== lent.document.text) this.#markStale(key);
    this.#ports.update(lent.document);
    return true;
  }

  record(event: LspDiagnosticsEvent): void {
    const key = comparableFsPath(event.filePath);
    const isOwn = this.#own.has(key);
    const isLent = this.#lent.has(key);
    if (isOwn || isLent) {
      const found = this.#findings.get(key) ?? new Map<string, LspDiagnosticsEvent>();
      this.#findings.set(key, found.set(event.capability ?? event.serverId, event));
      this.#stale.delete(key);
      this.#newsAt = this.#ports.clock.monotonic();
      for (const listener of this.#listeners) listener(key);
    }
    // The window shows no problems of a file because a tool looked at it.
    if (isOwn || !isLent) this.#ports.publish(event);
  }

  open(): DocumentLoan {
    const lane = `loan-${(this.#count += 1)}`;
    const held = new Set<string>();
    let isClosed = false;
    const assertOpen = (): void => {
      if (isClosed || this.#ended.signal.aborted) throw new Error('The loan of documents has ended');
    };
    return {
      open: async (document) => {
        assertOpen();
        const key = comparableFsPath(document.filePath);
        if (!held.has(key)) {
          held.add(key);
          const lent = this.#lent.get(key) ?? { document, holders: 0 };
          lent.holders += 1;
          this.#lent.set(key, lent);
          if (this.#ports.textOf(document.filePath) === undefined) this.#ports.update(document);
        }
        await this.#ports.serve(document);
      },
      change: async (document) => {
        assertOpen();
        const key = comparableFsPath(document.filePath);
        const lent = held.has(key) ? this.#lent.get(key) : undefined;
        if (!lent) throw new Error('The document is not open in this loan');
        lent.document = document;
        // Servers say nothing of a text that they have already.
        if (this.#own.has(key) || this.#ports.textOf(document.filePath) === document.text) return;
        this.#markStale(key);
        this.#ports.update(document);
      },
      request: async (params) => {
        assertOpen();
        if (!held.has(comparableFsPath(params.document.filePath))) {
          throw new Error('The document is not open in this loan');
        }
        return await this.#ports.request({ ...params, documentUnchanged: true }, lane);
      },
      textOf: (filePath) => this.#ports.textOf(filePath),
      findings: async (filePath, signal) => {
        assertOpen();
        return await this.#settledFindings(comparableFsPath(filePath), signal);
      },
      release: (filePath) => {
        const key = comparableFsPath(filePath);
        if (held.delete(key)) this.#release(key);
      },
      close: () => {
        if (isClosed) return;
        isClosed = true;
        this.#ports.cancel(lane);
        for (const key of held) this.#release(key);
      },
    };
  }

  dispose(): void {
    this.#ended.abort(new Error('Language server manager is disposed'));
    this.#own.clear();
    this.#lent.clear();
    this.#findings.clear();
    this.#stale.clear();
  }

  #markStale(key: string): void {
    this.#stale.add(key);
    this.#newsAt = this.#ports.clock.monotonic();
  }

  #forget(key: string): void {
    this.#findings.delete(key);
    this.#stale.delete(key);
  }

  #release(key: string): void {
    const lent = this.#lent.get(key);
    if (!lent) return;
    lent.holders -= 1;
    if (lent.holders > 0) return;
    this.#lent.delete(key);
    if (this.#own.has(key)) return;
    this.#forget(key);
    this.#ports.close(lent.document.filePath);
  }

  /** Servers often send a first, incomplete list, so it counts only once they are quiet. */
  #settledFindings(key: string, signal: AbortSignal): Promise<readonly LspDiagnostic[]> {
    const { clock } = this.#ports;
    const ended = AbortSignal.any([signal, this.#ended.signal]);
    ended.throwIfAborted();
    return new Promise((resolve, reject) => {
      let cancelQuiet: CancelTimer | undefined;
      const finish = (settle: () => void): void => {
        cancelQuiet?.();
        cancelDeadline();
        this.#listeners.delete(heard);
        ended.removeEventListener('abort', stop);
        settle();
      };
      const answer = (): void => {
        const found = this.#findings.get(key);
        if (found) finish(() => resolve([...found.values()].flatMap(({ diagnostics }) => diagnostics)));
      };
      const heard = (changed: string): void => {
        if (changed !== key) return;
        cancelQuiet?.();
        cancelQuiet = clock.after(LENT_FINDINGS_QUIET_MS, answer, { background: true });
      };
      const stop = (): void => finish(() => reject(ended.reason as Error));
      const cancelDeadline = clock.after(
        LENT_FINDINGS_TIMEOUT_MS,
        () => finish(() => reject(new Error('No language server has checked the document'))),
        { background: true },
      );
      this.#listeners.add(heard);
      ended.addEventListener('abort', stop, { once: true });
      if (!this.#findings.has(key)) return;
      // A server may say nothing of a change that brought nothing new. Many files share one such silence.
      const silence = clock.monotonic() - this.#newsAt;
      const wait = this.#stale.has(key)
        ? Math.max(LENT_FINDINGS_UNCHANGED_MS - silence, LENT_FINDINGS_QUIET_MS)
        : Math.max(LENT_FINDINGS_QUIET_MS - silence, 0);
      cancelQuiet = clock.after(wait, answer, { background: true });
    });
  }
}
