import type { LspDiagnostic, LspDiagnosticsEvent } from '#contracts/shared/lsp/records.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { FileEntry, providerKey, TASK_PROVIDER, type DiagnosticRecord, type FileView } from './file-entry.ts';
import { addCounts, countDiagnostic, emptyCounts, type DiagnosticCounts } from './severity.ts';

export interface DiagnosticsSnapshot {
  /** The revision that it shows; the store may have a newer one by now. */
  readonly version: number;
  readonly files: readonly FileView[];
  readonly counts: DiagnosticCounts;
}

const { compare: comparePaths } = new Intl.Collator();

/**
 * The window's one record of the problems of each file, from language servers, tasks and plugins. Every publisher owns a
 * slot of a file and replaces it whole. Counts cost nothing; sorted views are built when they are read.
 */
export class DiagnosticsStore {
  readonly #comparable: (path: string) => string;
  #byFile = new Map<string, FileEntry>();
  /** The publication that is being counted, by file and provider. */
  readonly #pending = new Map<string, Map<string, symbol>>();
  /** The files in which a task source has findings, by its provider key. */
  readonly #sources = new Map<string, Set<string>>();
  #totals = emptyCounts();
  #revision = 0;
  #scopeRevision = 0;
  #snapshot: DiagnosticsSnapshot | undefined;
  readonly #listeners = new Set<(filePath: string) => void>();
  readonly #publicationListeners = new Set<(filePath: string, context: unknown) => void>();
  readonly #scopeListeners = new Set<() => void>();

  constructor(comparablePath: (path: string) => string) {
    this.#comparable = comparablePath;
  }

  get version(): number {
    return this.#revision;
  }

  /** Changes when everything is cleared. */
  get scopeVersion(): number {
    return this.#scopeRevision;
  }

  get fileCount(): number {
    return this.#byFile.size;
  }

  counts(): DiagnosticCounts {
    return { ...this.#totals };
  }

  fileSizeExact(filePath: string): number {
    return this.#byFile.get(this.#comparable(filePath))?.size ?? 0;
  }

  *fileMetadata(): Generator<{ readonly filePath: string; readonly size: number }, void, void> {
    for (const { filePath, size } of this.#byFile.values()) yield { filePath, size };
  }

  /** A file's findings provider by provider, unsorted: what its editors take. */
  recordsFor(filePath: string): readonly DiagnosticRecord[] {
    return [...(this.#byFile.get(this.#comparable(filePath))?.providers.values() ?? [])];
  }

  onChange(listener: (filePath: string) => void): () => void {
    return listen(this.#listeners, listener);
  }

  /** Told before the change listeners, with the context that the publisher gave. */
  onPublication(listener: (filePath: string, context: unknown) => void): () => void {
    return listen(this.#publicationListeners, listener);
  }

  onScopeChange(listener: () => void): () => void {
    return listen(this.#scopeListeners, listener);
  }

  /** The provider's old findings stay until the new ones are counted; a newer event or a clear makes this one void. */
  *applySteps(event: LspDiagnosticsEvent, context?: unknown): Steps {
    const key = this.#comparable(event.filePath);
    const provider = providerKey(event);
    const token = Symbol(provider);
    const tokens = this.#pending.get(key) ?? new Map<string, symbol>();
    this.#pending.set(key, tokens.set(provider, token));
    const isCurrent = (): boolean => this.#pending.get(key) === tokens && tokens.get(provider) === token;
    try {
      const counts = emptyCounts();
      for (const diagnostic of event.diagnostics) {
        if (!isCurrent()) return;
        countDiagnostic(counts, diagnostic);
        yield;
      }
      if (!isCurrent()) return;
      this.#replace(key, event.filePath, provider, event.diagnostics, counts);
      this.#changed();
      this.#emit(event.filePath, context);
    } finally {
      if (isCurrent()) {
        tokens.delete(provider);
        if (tokens.size === 0) this.#pending.delete(key);
      }
    }
  }

  /** Replaces all that a task source found, in every file, at once. */
  replaceSource(source: string, findings: readonly FileView[]): void {
    const provider = `${TASK_PROVIDER}${source}`;
    const touched = new Map<string, string>();
    for (const key of Array.from(this.#sources.get(provider) ?? [])) {
      const { filePath } = this.#byFile.get(key)!;
      touched.set(key, filePath);
      this.#replace(key, filePath, provider, []);
    }
    for (const { filePath, diagnostics } of findings) {
      if (diagnostics.length === 0) continue;
      const key = this.#comparable(filePath);
      touched.set(key, filePath);
      this.#replace(key, filePath, provider, [...diagnostics]);
    }
    this.#changed();
    for (const filePath of touched.values()) this.#emit(filePath);
  }

  /** Drops what all providers found in a file, or some. */
  clearFile(filePath: string, isMeant: (provider: string) => boolean = () => true): void {
    const key = this.#comparable(filePath);
    const pending = this.#pending.get(key);
    for (const provider of Array.from(pending?.keys() ?? []).filter(isMeant)) pending?.delete(provider);
    if (pending?.size === 0) this.#pending.delete(key);
    const entry = this.#byFile.get(key);
    const cleared = Array.from(entry?.providers.keys() ?? []).filter(isMeant);
    if (!entry || cleared.length === 0) return;
    for (const provider of cleared) this.#replace(key, filePath, provider, []);
    this.#changed();
    this.#emit(entry.filePath);
  }

  /** Drops what was published up to a revision, by all providers or by some, and keeps what came since. */
  *clearFileBeforeSteps(filePath: string, version: number, isMeant?: (provider: string) => boolean): Steps {
    const key = this.#comparable(filePath);
    const entry = this.#byFile.get(key);
    if (!entry) return;
    for (const provider of Array.from(entry.providers.keys())) {
      if (this.#byFile.get(key) !== entry) return;
      const slot = entry.providers.get(provider);
      if (slot && slot.version <= version && isMeant?.(provider) !== false) {
        this.#replace(key, filePath, provider, []);
        this.#changed();
        this.#emit(entry.filePath);
      }
      yield;
    }
  }

  /** Empties the store in its first step, and then tells of every file that had findings. */
  *clearAllSteps(publications = true): Steps {
    const retired = this.#byFile;
    this.#byFile = new Map();
    this.#scopeRevision += 1;
    this.#pending.clear();
    this.#sources.clear();
    this.#totals = emptyCounts();
    this.#changed();
    tell(this.#scopeListeners, 'scope listener', []);
    try {
      yield;
      for (const [key, { filePath }] of retired) {
        retired.delete(key);
        this.#emit(filePath, undefined, publications);
        yield;
      }
    } finally {
      retired.clear();
    }
  }

  /** Undefined when everything was cleared on the way. The snapshot stays the same object until the store changes. */
  *snapshotSteps(): Steps<DiagnosticsSnapshot | undefined> {
    if (this.#snapshot) return this.#snapshot;
    const version = this.#revision;
    const isInScope = this.#scopeTest();
    const counts = emptyCounts();
    const views: FileView[] = [];
    for (const entry of this.#byFile.values().take(this.#byFile.size)) {
      const counted = yield* entry.viewSteps(isInScope);
      if (!counted || !isInScope()) return undefined;
      if (counted.view.diagnostics.length > 0) views.push(counted.view);
      addCounts(counts, counted.counts, 1);
      yield;
    }
    const files = yield* stableSortSteps(views, (first, second) => comparePaths(first.filePath, second.filePath));
    if (!isInScope()) return undefined;
    const snapshot = { version, files, counts };
    if (version === this.#revision) this.#snapshot = snapshot;
    return snapshot;
  }

  /** Undefined for a file without findings. */
  *fileSnapshotSteps(filePath: string): Steps<FileView | undefined> {
    const entry = this.#byFile.get(this.#comparable(filePath));
    return entry && (yield* entry.viewSteps(this.#scopeTest()))?.view;
  }

  #scopeTest(): () => boolean {
    const scope = this.#scopeRevision;
    return () => scope === this.#scopeRevision;
  }

  /** Keeps entries, totals and sources in step. The slot is stamped with the revision that `#changed` starts next. */
  #replace(
    key: string,
    filePath: string,
    provider: string,
    diagnostics: readonly LspDiagnostic[],
    counts = countsOf(diagnostics),
  ): void {
    const entry = this.#byFile.get(key) ?? new FileEntry(filePath);
    const old = entry.replace({ provider, diagnostics, counts, version: this.#revision + 1 });
    if (old) addCounts(this.#totals, old.counts, -1);
    addCounts(this.#totals, counts, 1);
    if (entry.providers.size === 0) this.#byFile.delete(key);
    else this.#byFile.set(key, entry);
    if (!provider.startsWith(TASK_PROVIDER)) return;
    const files = this.#sources.get(provider) ?? new Set<string>();
    if (diagnostics.length === 0) files.delete(key);
    else files.add(key);
    if (files.size === 0) this.#sources.delete(provider);
    else this.#sources.set(provider, files);
  }

  #changed(): void {
    this.#revision += 1;
    this.#snapshot = undefined;
  }

  #emit(filePath: string, context?: unknown, publications = true): void {
    if (publications) tell(this.#publicationListeners, 'projection', [filePath, context]);
    tell(this.#listeners, 'listener', [filePath]);
  }
}

function countsOf(diagnostics: readonly LspDiagnostic[]): DiagnosticCounts {
  const counts = emptyCounts();
  for (const diagnostic of diagnostics) countDiagnostic(counts, diagnostic);
  return counts;
}

function listen<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function tell<Told extends unknown[]>(listeners: ReadonlySet<(...told: Told) => void>, role: string, told: Told): void {
  for (const listener of Array.from(listeners)) {
    try {
      listener(...told);
    } catch (error) {
      console.error(`[diagnostics] ${role} failed:`, error);
    }
  }
}
