import type { LspDiagnostic, LspDiagnosticsEvent } from '#contracts/shared/lsp/records.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { compareDiagnostics, countDiagnostic, emptyCounts, onlyFades, type DiagnosticCounts } from './severity.ts';

export const TASK_PROVIDER = 'task:';
const PLUGIN_PROVIDER = 'server:plugin:';

/** The slot of a file that an event replaces. */
export function providerKey({ capability, serverId }: Omit<LspDiagnosticsEvent, 'diagnostics' | 'filePath'>): string {
  return capability === undefined ? `server:${serverId}` : `capability:${capability}`;
}

/** Whether a slot holds what a language server said, which a restart of the servers makes void. */
export function isServerProvider(provider: string): boolean {
  return !provider.startsWith(TASK_PROVIDER) && !provider.startsWith(PLUGIN_PROVIDER);
}

/** What one provider says of a file. The list stays the same object until that provider publishes again. */
export interface DiagnosticRecord {
  readonly provider: string;
  readonly diagnostics: readonly LspDiagnostic[];
}

export interface ProviderSlot extends DiagnosticRecord {
  readonly counts: DiagnosticCounts;
  /** The store's revision at which it was published. */
  readonly version: number;
}

/** The problems that all providers found in one file, by position. */
export interface FileView {
  readonly filePath: string;
  readonly diagnostics: readonly LspDiagnostic[];
}

export interface CountedView {
  readonly view: FileView;
  readonly counts: DiagnosticCounts;
}

/** One file of the store. */
export class FileEntry {
  /** As it was first published. */
  readonly filePath: string;
  readonly providers = new Map<string, ProviderSlot>();
  size = 0;
  #generation = 0;
  #view: CountedView | undefined;

  constructor(filePath: string) {
    this.filePath = filePath;
  }

  /** Swaps one slot whole, and answers the one that stood there. An empty list takes the provider away. */
  replace(slot: ProviderSlot): ProviderSlot | undefined {
    const old = this.providers.get(slot.provider);
    this.size += slot.diagnostics.length - (old?.diagnostics.length ?? 0);
    if (slot.diagnostics.length === 0) this.providers.delete(slot.provider);
    else this.providers.set(slot.provider, slot);
    this.#view = undefined;
    this.#generation += 1;
    return old;
  }

  /** Built when first read, and kept unless a slot was replaced on the way. */
  *viewSteps(isInScope: () => boolean): Steps<CountedView | undefined> {
    if (this.#view) return this.#view;
    const generation = this.#generation;
    const counts = emptyCounts();
    const all: LspDiagnostic[] = [];
    for (const slot of Array.from(this.providers.values())) {
      for (const diagnostic of slot.diagnostics) {
        if (!isInScope()) return undefined;
        if (!onlyFades(diagnostic)) all.push(diagnostic);
        countDiagnostic(counts, diagnostic);
        yield;
      }
    }
    const diagnostics = yield* stableSortSteps(all, compareDiagnostics);
    if (!isInScope()) return undefined;
    const counted = { view: { filePath: this.filePath, diagnostics }, counts };
    if (generation === this.#generation) this.#view = counted;
    return counted;
  }
}
