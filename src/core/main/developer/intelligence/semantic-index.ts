/*
 * Keeps vectors for the symbols of a project and ranks them against the vector of a query. A
 * refresh runs build(), which takes known rows from memory or storage, has the changed parts
 * embedded and then swaps in the new rows. A search works on the rows it found at its start and
 * checks each candidate against its file and the language server before answering. Both ask
 * #admitted() first, which also withdraws the rows when consent is missing. The generation ties
 * them together: a newer refresh or the end makes older work give up its result.
 */
import path from 'node:path';
import { IDE_INTELLIGENCE_LIMITS as LIMITS } from '#contracts/shared/intelligence/limits.ts';
import {
  type IntelligenceSymbol,
  SEMANTIC_INDEX_REASONS as REASONS,
  type SemanticIndexState,
  type SemanticMatch,
  type SemanticSearchAnswer,
} from '#contracts/shared/intelligence/semantic-index.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { errorCode, isNotFound } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../filesystem/reads/authorized-read.ts';
import type { Authorize } from '../../filesystem/reads/read-control.ts';
import { ImmediateChannel } from '../../platform/immediate-channel.ts';
import { contentDigest } from './content-digest.ts';
import type { EmbeddingProvider } from './embedding-provider.ts';
import type { IndexPlace, IndexRows } from './index-document.ts';
import { buildIndex } from './index-pass.ts';
import type { IndexStorage } from './index-storage.ts';
import { ROWS_PER_STEP } from './limits.ts';
import type { LspIndexPort } from './lsp-index-port.ts';
import { product, unitVector } from './vectors.ts';

const MIN_INDEX_BYTES = 1024;

export interface SemanticIndexPorts {
  readonly root: string;
  /** Outside the project: the index holds texts of it. */
  readonly dataDirectory: string;
  readonly maxBytes: number;
  /** Null while none is configured. */
  readonly provider: () => EmbeddingProvider | null;
  /**
   * Asked again before each embedding during a pass and twice in a search, so its answer may
   * change at any time.
   */
  readonly externalConsent: (providerId: string) => boolean;
  /**
   * Called when the state differs from the last one, not each time it is set.
   */
  readonly changed: (state: SemanticIndexState) => void;
  readonly authorize: Authorize;
  /** The files of the project that may be read for it. */
  readonly listFiles: (signal: AbortSignal) => Promise<readonly string[]>;
  readonly symbols: Pick<LspIndexPort, 'beginSymbols' | 'symbols'>;
  /** Whether a language server still sees the symbol where the index has it. */
  readonly confirm: LspIndexPort['confirm'];
  readonly storage: IndexStorage;
}

/**
 * Finds code of one project by what it does. It keeps a vector for each symbol, and answers only with symbols whose file
 * is unchanged and whose place a language server confirms.
 */
export class SemanticIndex {
  readonly ports: SemanticIndexPorts;
  state: SemanticIndexState = { kind: 'disabled', reason: REASONS.unconfigured };
  /**
   * Replaced as a whole, so a search that holds the old rows isn't disturbed by a new pass.
   */
  rows: IndexRows | null = null;
  /** Whose vectors the rows are. */
  providerId: string | null = null;
  /** Moves on with every refresh, and with the end. */
  generation = 0;
  /**
   * Belongs to the latest refresh; the next one aborts it.
   */
  controller: AbortController | null = null;
  disposed = false;
  /**
   * The latest refresh, which itself waits for the one before. Waiting for this one therefore
   * covers all of them.
   */
  pending: Promise<void> | null = null;

  constructor(ports: SemanticIndexPorts) {
    const { maxBytes, root, dataDirectory } = ports;
    if (!Number.isSafeInteger(maxBytes) || maxBytes < MIN_INDEX_BYTES || maxBytes > LIMITS.maximumIndexBytes) {
      throw new Error('Invalid semantic index size');
    }
    // Gives "" for the project itself and "data" for a folder in it. Outside are "..", "../other"
    // and, on another Windows drive, an absolute path. The separator matters, since "..data" would
    // be a folder inside.
    const relative = path.relative(path.resolve(root), dataDirectory);
    const isOutside = relative === '..' || relative.startsWith(`..${path.sep}`) || path.isAbsolute(relative);
    if (!isOutside) throw new Error(REASONS.insideProject);
    this.ports = ports;
  }

  snapshot(): SemanticIndexState {
    return this.state;
  }

  /** Reads what changed in the project since the last time. Never rejects; a newer refresh takes over from an older. */
  refresh(): Promise<void> {
    this.controller?.abort();
    const controller = new AbortController();
    this.controller = controller;
    // Searches that began under the old number answer with no matches from now on.
    const generation = (this.generation += 1);
    const previous = this.pending;
    const isCurrent = (): boolean => !this.disposed && !controller.signal.aborted && this.generation === generation;
    const run = async (): Promise<void> => {
      // The older pass is aborted but may still be ending. Waiting for it keeps two passes from
      // writing the storage at once.
      await previous;
      // Of several refreshes in quick succession, those overtaken while they waited end here, and
      // only the last builds.
      if (!isCurrent()) return;
      try {
        await this.build(controller.signal, isCurrent);
      } catch (error) {
        // A pass that was overtaken fails through its own abort, which says nothing about the
        // index.
        if (!isCurrent()) return;
        const reason = error instanceof Error && error.message ? error.message : REASONS.unavailable;
        this.#publish({ kind: 'failed', reason });
      }
    };
    const pending: Promise<void> = run().finally(() => {
      // A newer refresh may have put itself here already and must not be cleared by the end of an
      // older one.
      if (this.pending === pending) this.pending = null;
    });
    this.pending = pending;
    return pending;
  }

  async build(signal: AbortSignal, isCurrent: () => boolean): Promise<void> {
    const provider = this.#admitted();
    if (!provider) return;
    const { storage } = this.ports;
    // Rows that can answer searches right now. After a failure they are still in memory but don't
    // answer, so the progress is shown then.
    const loaded = this.providerId === provider.id && this.state.kind === 'ready' ? this.rows : null;
    const progress = (completed: number): void => {
      // What is loaded goes on answering: each answer is checked against its file anyway.
      if (!loaded && isCurrent()) this.#publish({ kind: 'building', completed });
    };
    progress(0);
    const place = this.#placeOf(provider);
    // Unlike the rows above, these may also come from a failed state, since their vectors are
    // still good for unchanged files. Rows of another provider are not taken, as vectors of two
    // models can't be compared.
    const known = this.providerId === provider.id ? this.rows : await storage.read(place, signal);
    const built = await buildIndex({
      ...this.ports,
      place,
      known,
      signal,
      embed: (texts) => this.#embed(provider, texts, signal),
      progress,
    });
    // Keeps a pass that was aborted at its very end from writing.
    signal.throwIfAborted();
    if (built.changed) await storage.write(place, built.rows, signal);
    // Writing takes time too. An overtaken pass may have stored its rows, but doesn't put them
    // into memory or report them.
    if (!isCurrent()) return;
    // Rows and provider change together with no wait between them, so a search never sees one
    // without the other.
    this.rows = built.rows;
    this.providerId = provider.id;
    const { files, symbols } = built.rows;
    this.#publish({ kind: 'ready', files: files.size, symbols: symbols.length, truncated: built.truncated });
  }

  async search(query: string, signal: AbortSignal): Promise<SemanticSearchAnswer> {
    signal.throwIfAborted();
    if (this.disposed) return { state: { kind: 'disabled', reason: REASONS.disposed }, matches: [] };
    // Has to come before the rows are read below, because it drops them when the consent is gone.
    const provider = this.#admitted();
    const { generation, rows } = this;
    const nothing = (): SemanticSearchAnswer => ({ state: this.state, matches: [] });
    if (!provider || !rows || this.providerId !== provider.id || this.state.kind !== 'ready') return nothing();
    if (query.trim() === '' || query.length > LIMITS.queryCharacters) return nothing();

    const answer = await provider.embed([query], signal);
    signal.throwIfAborted();
    const isSame = (): boolean => !this.disposed && this.generation === generation;
    // While the query was embedded, a refresh may have begun, the provider been changed or the
    // consent taken back.
    if (!isSame() || this.#admitted()?.id !== provider.id) return nothing();
    // One query must give one vector with as many numbers as the rows have, or the products would
    // be meaningless.
    const vector = answer.length === 1 ? unitVector(answer[0], provider.dimensions) : null;
    if (!vector) throw new Error('Invalid query embedding');

    const matches: SemanticMatch[] = [];
    // The candidates come in order of their score, so the matches need no sorting. Those that fail
    // a check are not replaced by others, and the answer may be shorter than the limit.
    for (const { index, score } of await closest(rows, vector, isSame)) {
      const symbol = rows.symbols[index]!;
      // The file is checked first, so the language server isn't asked about a symbol whose place
      // is already out of date.
      const isUnchanged = await this.#isUnchanged(symbol);
      signal.throwIfAborted();
      const isConfirmed = isUnchanged && (await this.ports.confirm(symbol, signal));
      signal.throwIfAborted();
      if (!isSame()) return nothing();
      // A score of 0.834 reads as 83%.
      const percent = Math.round(score * 100);
      const explanation = `${symbol.name}: semantic similarity ${percent}%; location confirmed by language server`;
      if (isConfirmed) matches.push({ symbol, score, explanation });
    }
    // The ranking gives an empty list when it is broken off, so without this an overtaken search
    // would look like one that found nothing.
    return isSame() ? { state: this.state, matches } : nothing();
  }

  /** Resolves once nothing of it runs any more. */
  async dispose(): Promise<void> {
    // The ending is done once, but each call waits for the pass that is still running.
    if (!this.disposed) {
      this.disposed = true;
      this.generation += 1;
      this.controller?.abort();
      this.rows = null;
    }
    await this.pending;
  }

  /** The provider, if the project's code may be sent to it. */
  #admitted(): EmbeddingProvider | null {
    const provider = this.ports.provider();
    if (!provider) {
      this.#publish({ kind: 'disabled', reason: REASONS.setUp });
      return null;
    }
    const { id, dimensions, location } = provider;
    // Throws instead of reporting a disabled state: a refresh turns this into a failed state,
    // while a search rejects.
    if (!id || !Number.isSafeInteger(dimensions) || dimensions < 1 || dimensions > LIMITS.dimensions) {
      throw new Error('Invalid embedding provider');
    }
    if (location === 'local' || this.ports.externalConsent(id)) return provider;
    // Forgetting the provider as well makes the next allowed refresh read the rows from storage
    // again.
    this.rows = null;
    this.providerId = null;
    this.#publish({ kind: 'disabled', reason: REASONS.consent });
    return null;
  }

  /** The person may take the consent back while a pass runs. */
  async #embed(provider: EmbeddingProvider, texts: readonly string[], signal: AbortSignal): Promise<Float32Array[]> {
    if (provider.location === 'external' && !this.ports.externalConsent(provider.id)) throw new Error(REASONS.consent);
    const answer = await provider.embed(texts, signal);
    signal.throwIfAborted();
    const vectors = answer.map((vector) => unitVector(vector, provider.dimensions));
    // Vectors belong to their texts by position, so one too few or one of the wrong size spoils
    // the whole batch.
    if (vectors.length === texts.length && vectors.every((vector) => vector !== null)) return vectors;
    throw new Error(REASONS.otherSize);
  }

  async #isUnchanged({ filePath, revision }: IntelligenceSymbol): Promise<boolean> {
    try {
      const { bytes } = await readAuthorizedFileBounded(filePath, this.ports.authorize, LIMITS.fileBytes);
      // The digest covers the whole file, so an edit anywhere in it rules out all its symbols
      // until the next refresh.
      return contentDigest(bytes.toString('utf8')) === revision;
    } catch (error) {
      // One that has outgrown the index since is not as it was either.
      if (isNotFound(error) || errorCode(error) === 'EFBIG') return false;
      throw error;
    }
  }

  #placeOf({ id, dimensions }: EmbeddingProvider): IndexPlace {
    const { root, dataDirectory, maxBytes } = this.ports;
    return { root, dataDirectory, maxBytes, provider: id, dimensions };
  }

  #publish(state: SemanticIndexState): void {
    // Compared by content, since each caller builds a new object. The state is set before the
    // report, so a listener that asks for the snapshot gets the new one.
    const isNews = JSON.stringify(state) !== JSON.stringify(this.state);
    this.state = state;
    if (isNews) this.ports.changed(state);
  }
}

/**
 * The index is the row's place among the symbols and, times the length of a vector, among the
 * numbers.
 */
interface Scored {
  readonly index: number;
  readonly score: number;
}

/** The closest rows, in slices between which the host goes on. Of equal ones the first counts. */
async function closest(rows: IndexRows, query: Float32Array, isWanted: () => boolean): Promise<readonly Scored[]> {
  const task = new CooperativeTask(Number.POSITIVE_INFINITY, ImmediateChannel);
  // Without a result, because the search is no longer wanted, there are no candidates.
  return (await runSteps(closestSteps(rows, query), task, isWanted)) ?? [];
}

function* closestSteps({ symbols, vectors }: IndexRows, query: Float32Array): Generator<void, readonly Scored[], void> {
  const best: Scored[] = [];
  // The lowest score kept once the list is full. Until then it stays at -Infinity and everything
  // gets in.
  let least = -Infinity;
  for (let index = 0; index < symbols.length; index += 1) {
    // The vectors lie one after another in a single array: with 4 numbers each, row 2 starts at 8.
    const score = product(vectors, index * query.length, query);
    if (score > least || best.length < LIMITS.results) {
      // Goes before the first lower score. With 0.9 and 0.5 in the list, 0.7 lands between them,
      // while another 0.5 finds none lower and goes to the end.
      const place = best.findIndex((other) => other.score < score);
      best.splice(place === -1 ? best.length : place, 0, { index, score });
      // The list is one too long for a moment, and the lowest drops out.
      if (best.length > LIMITS.results) best.pop();
      if (best.length === LIMITS.results) least = best.at(-1)!.score;
    }
    // Row 0 pauses as well, so the host gets its first turn almost at once and then after every
    // ROWS_PER_STEP rows.
    if (index % ROWS_PER_STEP === 0) yield;
  }
  return best;
}
