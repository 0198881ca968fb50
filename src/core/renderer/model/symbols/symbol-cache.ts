/*
 * Keeps one symbol list per tab and fills it from two sources, the language server and the
 * document's grammar. The first snapshot of a tab starts a refresh; later ones read what is
 * published, and listeners are told when that changes. Both sources are prepared in slices that
 * can be cancelled, and a result is kept only if its job still stands in the entry and the
 * generation shared by all tabs has not moved. An edit or a reset of the servers drops running
 * work and sets a delayed refresh for tabs that have been read.
 */
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { NO_SYMBOLS, type DocumentSymbolSnapshot, type SymbolTree } from './contract.ts';
import { CooperativePreparation, type ChannelConstructor } from './cooperative-preparation.ts';
import { normalizeDocumentSymbolSteps } from './document-symbols.ts';
import { SYMBOL_REFRESH_DELAY_MS } from './limits.ts';
import { prepareSymbolLookupSteps } from './symbol-lookup.ts';

export interface SymbolCachePorts {
  readonly clock: Clock;
  readonly hasLanguageServer: (tabId: string) => boolean;
  /** The server's answer as it came; null without one. */
  readonly requestSymbols: (tabId: string) => Promise<unknown>;
  /** What the document's grammar tells, where no server does. */
  readonly syntaxSymbolSteps?: (tabId: string) => Steps<SymbolTree | null> | null;
  /** The same at once, for a source that is known to be small. Read only without the stepwise one. */
  readonly syntaxSymbols?: (tabId: string) => SymbolTree | null;
}

type Published = Omit<DocumentSymbolSnapshot, 'currentRevision'>;

interface SymbolRequest {
  readonly generation: number;
  done: Promise<void>;
  /**
   * Set once the server has answered. Before that there is nothing to cancel, and a dropped
   * request is recognised by no longer being the pending one.
   */
  work?: CooperativePreparation<SymbolTree>;
}

interface SyntaxJob {
  readonly generation: number;
  readonly work: CooperativePreparation<SymbolTree | null>;
  done: Promise<SymbolTree | null>;
  /**
   * Whether the result is shown in any case or only as a fallback. A later caller that joins the
   * job may raise it to true.
   */
  publish: boolean;
}

/** Its work and its prepared symbols always belong to its revision: a change of the document drops them. */
interface Entry {
  readonly tabId: string;
  revision: number;
  /** Somebody has read it. Others are never requested. */
  interested: boolean;
  /**
   * Dropping work leaves this alone, so views keep the older symbols until newer ones replace
   * them.
   */
  published?: Published;
  pending?: SymbolRequest | undefined;
  timer?: CancelTimer | undefined;
  syntaxPending?: SyntaxJob | undefined;
  /**
   * Null symbols are a result as well: the grammar was asked and had none, so it is not asked
   * again in this state.
   */
  syntaxPrepared?: { readonly generation: number; readonly symbols: SymbolTree | null } | undefined;
  /** The parser went on while its job ran. */
  syntaxDirty: boolean;
}

/** One symbol tree for each tab, and one request for each revision, however many read it. */
export class DocumentSymbolCache {
  readonly #ports: SymbolCachePorts;
  readonly #Channel: ChannelConstructor | undefined;
  readonly #entries = new Map<string, Entry>();
  readonly #listeners = new Set<(tabId: string) => void>();
  /**
   * Raising it makes the work of all tabs stale at once, without visiting their entries.
   */
  #generation = 0;
  #isDisposed = false;

  constructor(ports: SymbolCachePorts, Channel?: ChannelConstructor) {
    this.#ports = ports;
    this.#Channel = Channel;
  }

  /** The first one of a tab starts its request; later ones only read. */
  snapshot(tabId: string): DocumentSymbolSnapshot {
    if (this.#isDisposed) return { ...withoutSymbols('no-server', 0), currentRevision: 0 };
    const entry = this.#entryOf(tabId);
    const { hasLanguageServer, syntaxSymbolSteps } = this.#ports;
    if (!entry.interested) {
      // Set before anything starts, so that a listener which reads the snapshot again does not
      // begin a second request.
      entry.interested = true;
      if (syntaxSymbolSteps || hasLanguageServer(tabId)) void this.refresh(tabId);
      else entry.published = ofSyntax(this.#plainSyntax(tabId), entry.revision);
    }
    const currentRevision = entry.revision;
    // The present revision is added at each read. Symbols published at revision 3 and read after
    // one more edit show 3 against 4, which marks them as outdated.
    if (entry.published) return { ...entry.published, currentRevision };
    const isLoading = entry.pending || entry.syntaxPending || hasLanguageServer(tabId);
    return { ...withoutSymbols(isLoading ? 'loading' : 'no-server', 0), currentRevision };
  }

  /** Asks now, or joins the request that is on its way. Never rejects. */
  async refresh(tabId: string): Promise<void> {
    const entry = this.#entries.get(tabId);
    if (!entry) return;
    entry.timer?.();
    if (!this.#ports.hasLanguageServer(tabId)) {
      if (this.#ports.syntaxSymbolSteps) await this.#prepareSyntax(entry, true);
      else this.#publish(entry, ofSyntax(this.#plainSyntax(tabId), entry.revision));
      return;
    }
    // Also true when nothing is pending. A request of an older generation is replaced, not joined.
    if (entry.pending?.generation !== this.#generation) {
      entry.pending?.work?.cancel();
      // Loading is put off by a microtask because it first checks that this request is the pending
      // one, which holds only after the assignment below.
      const request: SymbolRequest = {
        generation: this.#generation,
        done: Promise.resolve().then(() => this.#load(entry, request)),
      };
      entry.pending = request;
    }
    await entry.pending.done;
  }

  /** What is published stays until the typing pauses and newer symbols have come. */
  documentChanged(tabId: string): void {
    const entry = this.#entries.get(tabId);
    if (!entry) return;
    entry.revision += 1;
    this.#startOver(entry);
  }

  /** The parser has read more of the same text. */
  syntaxChanged(tabId: string): void {
    if (this.#isDisposed || !this.#ports.syntaxSymbolSteps) return;
    const entry = this.#entryOf(tabId);
    entry.syntaxPrepared = undefined;
    if (!entry.interested || hasServerSymbols(entry)) return;
    // A running job is marked and not cancelled, so a parser that reports progress often cannot
    // keep it from ever finishing. With a server at hand the new job only prepares; without one it
    // publishes.
    if (entry.syntaxPending?.generation === this.#generation) entry.syntaxDirty = true;
    else void this.#prepareSyntax(entry, !this.#ports.hasLanguageServer(tabId));
  }

  /** The servers are new. Every answer on its way is void after the first step. */
  *invalidateAllSteps(): Steps {
    if (this.#isDisposed) return;
    // Must come before the first pause, or an answer arriving in between would still pass as
    // current.
    this.#generation += 1;
    // A fixed list, since tabs may come and go between the steps.
    const entries = [...this.#entries.values()];
    yield;
    for (const entry of entries) {
      // A tab that was forgotten and opened again under the same id has a new entry, which needs
      // no restart.
      if (this.#entries.get(entry.tabId) === entry) this.#startOver(entry);
      yield;
    }
  }

  forget(tabId: string): void {
    const entry = this.#entries.get(tabId);
    // Removing the entry from the map would not stop a load that still holds it; clearing its
    // pending work makes that load fail its own check.
    if (entry) dropWork(entry);
    this.#entries.delete(tabId);
  }

  /** The listener hears of a tab whose symbols were published, or whose grammar's symbols are ready. */
  subscribe(listener: (tabId: string) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const tabId of this.#entries.keys()) this.forget(tabId);
    this.#listeners.clear();
  }

  #entryOf(tabId: string): Entry {
    // An entry can exist before anybody reads the tab, as when the parser reports first. It then
    // starts no request until a snapshot is taken.
    const entry = this.#entries.get(tabId) ?? { tabId, revision: 0, interested: false, syntaxDirty: false };
    this.#entries.set(tabId, entry);
    return entry;
  }

  #startOver(entry: Entry): void {
    dropWork(entry);
    if (!entry.interested) return;
    // Each change cancels the earlier timer. Edits at 0, 200 and 400 ms lead to one refresh at 750
    // ms, as the delay is 350.
    entry.timer = this.#ports.clock.after(SYMBOL_REFRESH_DELAY_MS, () => void this.refresh(entry.tabId));
  }

  async #load(entry: Entry, request: SymbolRequest): Promise<void> {
    const { tabId, revision } = entry;
    const { requestSymbols, syntaxSymbolSteps } = this.#ports;
    // The identity fails after an edit or when the tab is forgotten, the generation after a reset
    // of the servers. Every wait below is followed by this check.
    const isCurrent = (): boolean => entry.pending === request && request.generation === this.#generation;
    const giveUp = (): void => {
      // Symbols that are ready stay on view even if they belong to an older revision; a failure
      // replaces only a state without symbols.
      if (entry.published?.status !== 'ready') this.#publish(entry, withoutSymbols('unavailable', revision));
    };
    try {
      if (!isCurrent()) return;
      // A rejected request counts as no answer and leads to the grammar below.
      const asked = requestSymbols(tabId).catch(() => null);
      // Runs beside the server's request and is not awaited, so the grammar's symbols can be shown
      // while the server is still working.
      if (syntaxSymbolSteps && (!entry.published || entry.published.syntactic)) void this.#prepareSyntax(entry, false);
      const answer = await asked;
      if (!isCurrent()) return;
      // An empty list is an answer too, and is published as ready with no symbols.
      if (answer !== null && answer !== undefined) {
        // Kept on the request so that an edit can cancel the preparation midway.
        request.work = new CooperativePreparation(serverTreeSteps(answer), isCurrent, this.#Channel);
        const tree = await request.work.done;
        if (!tree || !isCurrent()) return;
        this.#publish(entry, { status: 'ready', symbols: tree.value, revision, syntactic: false });
      } else if (!hasServerSymbols(entry)) {
        // Joins the job begun above, or takes its prepared result, so the grammar is not walked
        // twice.
        const symbols = syntaxSymbolSteps ? await this.#prepareSyntax(entry, false) : this.#plainSyntax(tabId);
        if (!isCurrent()) return;
        if (symbols) this.#publish(entry, ofSyntax(symbols, revision));
        else giveUp();
      }
    } catch (error) {
      // Errors of work that nobody waits for any more are dropped without a message.
      if (!isCurrent()) return;
      console.error('[symbols] preparation failed:', error);
      giveUp();
    } finally {
      // A newer request may have taken the place by now and must not be cleared.
      if (entry.pending === request) entry.pending = undefined;
    }
  }

  async #prepareSyntax(entry: Entry, publish: boolean): Promise<SymbolTree | null> {
    const generation = this.#generation;
    const { syntaxPrepared, syntaxPending } = entry;
    if (syntaxPrepared?.generation === generation) {
      if (publish) this.#publish(entry, ofSyntax(syntaxPrepared.symbols, entry.revision));
      return syntaxPrepared.symbols;
    }
    if (syntaxPending?.generation === generation) {
      // Joining can turn a quiet job into a publishing one, never the other way round.
      syntaxPending.publish ||= publish;
      return syntaxPending.done;
    }
    syntaxPending?.work.cancel();
    entry.syntaxDirty = false;
    const isCurrent = (): boolean => entry.syntaxPending === job && generation === this.#generation;
    const work = new CooperativePreparation(this.#syntaxTreeSteps(entry.tabId), isCurrent, this.#Channel);
    // Deferred so that the job object, which the call and the check both refer to, exists by the
    // time they run.
    const done = Promise.resolve().then(() => this.#finishSyntax(entry, job, isCurrent));
    const job: SyntaxJob = { generation, work, publish, done };
    entry.syntaxPending = job;
    return done;
  }

  async #finishSyntax(entry: Entry, job: SyntaxJob, isCurrent: () => boolean): Promise<SymbolTree | null> {
    try {
      const tree = await job.work.done;
      if (!tree || !isCurrent()) return null;
      const symbols = tree.value;
      entry.syntaxPrepared = { generation: job.generation, symbols };
      // If nothing has been published yet and the job is quiet, listeners are only told that the
      // grammar is ready; the snapshot goes on showing "loading" while the server may still
      // answer.
      const isFallback = symbols !== null && !hasServerSymbols(entry);
      // The server may have failed before the grammar was loaded: then nothing else would ever publish these.
      if (job.publish || (isFallback && entry.published)) this.#publish(entry, ofSyntax(symbols, entry.revision));
      else if (isFallback) this.#notify(entry.tabId);
      return symbols;
    } catch (error) {
      if (isCurrent()) console.error('[symbols] syntax preparation failed:', error);
      return null;
    } finally {
      // Worked out before the job is cleared, because the check compares against the entry's
      // pending job.
      const isBehind = isCurrent() && entry.syntaxDirty;
      if (entry.syntaxPending === job) entry.syntaxPending = undefined;
      if (isBehind) {
        entry.syntaxDirty = false;
        entry.syntaxPrepared = undefined;
        // What was just published stays on view while this second pass reads the parser's newer
        // state; it inherits the wish to publish.
        if (!hasServerSymbols(entry)) void this.#prepareSyntax(entry, job.publish);
      }
    }
  }

  *#syntaxTreeSteps(tabId: string): Steps<SymbolTree | null> {
    const steps = this.#ports.syntaxSymbolSteps?.(tabId);
    const symbols = steps ? yield* steps : null;
    // The lookup is prepared on the frozen list before anyone receives it.
    if (symbols) yield* prepareSymbolLookupSteps(Object.freeze(symbols));
    return symbols;
  }

  #plainSyntax(tabId: string): SymbolTree | null {
    const symbols = this.#ports.syntaxSymbols?.(tabId);
    // Copied first, so that the list owned by the port is not frozen.
    return symbols ? Object.freeze([...symbols]) : null;
  }

  #publish(entry: Entry, published: Published): void {
    entry.published = published;
    this.#notify(entry.tabId);
  }

  #notify(tabId: string): void {
    // Goes over a copy, so a listener that subscribes or leaves during the call does not alter
    // this round.
    for (const listener of Array.from(this.#listeners)) listener(tabId);
  }
}

function* serverTreeSteps(answer: unknown): Steps<SymbolTree> {
  const symbols = Object.freeze(yield* normalizeDocumentSymbolSteps(answer));
  yield* prepareSymbolLookupSteps(symbols);
  return symbols;
}

function dropWork(entry: Entry): void {
  entry.timer?.();
  entry.pending?.work?.cancel();
  entry.syntaxPending?.work.cancel();
  // The published symbols are left out on purpose: only work and prepared results are tied to the
  // revision.
  entry.timer = entry.pending = entry.syntaxPending = entry.syntaxPrepared = undefined;
}

function hasServerSymbols({ published }: Entry): boolean {
  return published?.status === 'ready' && !published.syntactic;
}

function ofSyntax(symbols: SymbolTree | null, revision: number): Published {
  // An empty list still counts as ready; only null means that the grammar offers nothing.
  return symbols ? { status: 'ready', symbols, revision, syntactic: true } : withoutSymbols('no-server', revision);
}

function withoutSymbols(status: Published['status'], revision: number): Published {
  return { status, symbols: NO_SYMBOLS, revision, syntactic: false };
}
