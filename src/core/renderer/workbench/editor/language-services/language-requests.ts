/*
 * Sends the editor features' language requests and turns each reply into an outcome: answered,
 * failed, unsupported or cancelled. `request` builds on `outcome`, which repeats cancelled asks,
 * and `outcome` builds on `#ask`, which goes to the document sync once and unpacks a successful
 * value. The set of unsupported keys is shared by `#ask`, which fills and consults it, and by the
 * two reset methods, which empty it wholly or by file. Disposal aborts one signal, after which new
 * asks end as cancelled.
 */
import type { Text } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import { isLspCancellation, LSP_METHOD_NOT_FOUND, type LspDocument } from '#contracts/shared/lsp/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { delay } from '#core/shared/lifecycle/clock.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { unpackSymbolSteps } from '#core/shared/lsp/packed-symbols.ts';
import { unpackTokens } from '#core/shared/lsp/packed-tokens.ts';
import { LANGUAGE_SLICE_STEPS } from '../../../model/diagnostics/limits.ts';
import type {
  CodeContext,
  LanguageRequest,
  LanguageRequester,
  RequestOptions,
  RequestOutcome,
} from '../code/contract.ts';
import type { LanguageDocumentSync } from './document-sync.ts';
import { CANCELLED_REQUEST_RETRIES, CANCELLED_REQUEST_WAIT_MS } from './limits.ts';
import { serverReason } from './synced-documents.ts';

/** A person asked for these and waits for the result. */
const LOUD_METHODS: ReadonlySet<LspMethod> = new Set<LspMethod>([
  'textDocument/formatting',
  'textDocument/rangeFormatting',
  'textDocument/rename',
  'textDocument/codeAction',
  'textDocument/documentSymbol',
]);

const CANCELLED: RequestOutcome = { status: 'cancelled' };

/** The way of the features' requests: remembers what a server lacks, and decides which failures a person sees. */
export class LanguageRequests implements LanguageRequester {
  readonly #ports: Pick<CodeContext, 'clock' | 'notify'>;
  readonly #sync: LanguageDocumentSync;
  /** File, method and route, parted by NUL. */
  readonly #unsupported = new Set<string>();
  /**
   * Aborting it both marks the object as disposed and ends a wait between two retries.
   */
  readonly #lifetime = new AbortController();

  constructor(ports: Pick<CodeContext, 'clock' | 'notify'>, sync: LanguageDocumentSync) {
    this.#ports = ports;
    this.#sync = sync;
  }

  get isDisposed(): boolean {
    return this.#lifetime.signal.aborted;
  }

  documentContext(tabId: string, revision?: Text): LspDocument | null {
    return this.#sync.documentContext(tabId, revision);
  }

  /**
   * Null stands for an empty answer as well as for a failure, so a caller that must tell them
   * apart sets `throwOnFailure`. Then a cancellation comes as an `AbortError` and the rest as
   * plain errors. Without it, unsupported and cancelled requests end silently, and failed ones are
   * reported unless `quiet` is set.
   */
  async request(document: LspDocument, params: LanguageRequest, options: RequestOptions = {}): Promise<unknown> {
    const outcome = await this.outcome(document, params, options.isCurrent);
    if (outcome.status === 'answered') return outcome.value ?? null;
    if (options.throwOnFailure) {
      if (outcome.status === 'cancelled') throw new DOMException(t('refactoring.operationCancelled'), 'AbortError');
      throw new Error(outcome.error);
    }
    if (outcome.status === 'failed' && !options.quiet) this.reportFailure(params.method, outcome.error);
    return null;
  }

  /**
   * Asks again only after a cancellation, and only while `isCurrent` is given and holds. The wait
   * grows with the attempt: one unit after the first ask, two after the second. A retry limit of 2
   * would allow at most three asks.
   */
  async outcome(document: LspDocument, params: LanguageRequest, isCurrent?: () => boolean): Promise<RequestOutcome> {
    for (let attempt = 1; ; attempt++) {
      const outcome = await this.#ask(document, params);
      if (outcome.status !== 'cancelled' || attempt > CANCELLED_REQUEST_RETRIES || !isCurrent?.()) return outcome;
      try {
        await delay(this.#ports.clock, attempt * CANCELLED_REQUEST_WAIT_MS, this.#lifetime.signal);
      } catch {
        return CANCELLED;
      }
      if (!isCurrent()) return CANCELLED;
    }
  }

  reportFailure(method: LspMethod, error: string): void {
    if (LOUD_METHODS.has(method)) this.#ports.notify(t('navigation.failed', { error }), true);
    else console.warn(`[lsp] ${method} failed: ${error}`);
  }

  resetUnsupportedMethods(): void {
    this.#unsupported.clear();
  }

  /** Paths are compared as they are written. */
  *resetUnsupportedMethodsSteps(filePaths: Iterable<string>): Steps {
    const meant = new Set<string>();
    for (const filePath of filePaths) {
      meant.add(filePath);
      yield;
    }
    // Each key begins with its path, so the part before the first NUL is the file. A set may lose
    // the visited entry during iteration without skipping others.
    for (const key of this.#unsupported) {
      if (meant.has(key.slice(0, key.indexOf('\0')))) this.#unsupported.delete(key);
      yield;
    }
  }

  dispose(): void {
    this.#lifetime.abort();
  }

  async #ask(document: LspDocument, params: LanguageRequest): Promise<RequestOutcome> {
    if (this.isDisposed) return CANCELLED;
    // The route is part of the key, so a method missing on one route can still be asked for on
    // another.
    const key = `${document.filePath}\0${params.method}\0${params.route ?? ''}`;
    if (this.#unsupported.has(key)) return { status: 'unsupported', error: t('language.noCodeActions') };
    // Taken before the send, so that a restart during the wait shows as a difference afterwards.
    const generation = this.#sync.availabilityGeneration;
    const answer = await this.#sync.send({ ...params, document });
    if (this.isDisposed) return CANCELLED;
    // A good answer is kept even if the generation changed; the comparison below concerns the
    // other answers.
    if (answer.ok) return { status: 'answered', value: await unpacked(answer.value) };
    // What a server of before a restart lacked says nothing of the present one.
    if (isLspCancellation(answer) || generation !== this.#sync.availabilityGeneration) return CANCELLED;
    if (answer.code !== LSP_METHOD_NOT_FOUND) {
      // The protocol's own codes are numbers.
      const isRefused = typeof answer.code === 'number';
      return { status: 'failed', error: serverReason(params.method, answer.error), isRefused };
    }
    this.#unsupported.add(key);
    return { status: 'unsupported', error: answer.error };
  }
}

/** Long lists come as texts, and lists of numbers as bytes. */
async function unpacked(value: unknown): Promise<unknown> {
  const texts = isRecord(value) ? value['packedSymbols'] : undefined;
  // Values without packed symbols go to the token unpacker. Symbols are unpacked step by step in a
  // cooperative task, so that a long list need not hold the thread in one stretch.
  if (!Array.isArray(texts)) return unpackTokens(value);
  const task = new CooperativeTask(LANGUAGE_SLICE_STEPS, MessageChannel);
  return await runSteps(unpackSymbolSteps(texts as readonly string[]), task, () => true);
}
