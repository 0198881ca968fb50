import type { LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import type { ConfiguredLanguageServer } from '#contracts/shared/settings/snapshot.ts';
import { languageServersForPath } from '#core/shared/lsp/capabilities.ts';

export interface ServerInstallState {
  readonly serverId: string;
  readonly state: 'checking' | 'downloading' | 'installing';
  /** From 0 to 100, while a download of known size runs. */
  readonly percent: number | null;
}

export function installProgressPercent({ bytes, total }: Pick<LspInstallProgress, 'bytes' | 'total'>): number | null {
  if (!total || bytes === undefined) return null;
  return Math.min(100, Math.max(0, Math.floor((bytes * 100) / total)));
}

export function serverIdsForPath(filePath: string, configs: readonly ConfiguredLanguageServer[]): string[] {
  return languageServersForPath(configs, filePath).map(({ id }) => id);
}

/** The language servers that are being installed right now. */
export class LanguageServerInstalls {
  readonly #active = new Map<string, ServerInstallState>();
  readonly #listeners = new Set<() => void>();

  /** Answers true when the server has just become ready, so that whoever waited for it may ask again. */
  accept(progress: LspInstallProgress): boolean {
    if (progress.admissionId !== undefined) return false;
    const { serverId, state } = progress;
    let isFinished = false;
    if (state === 'checking' || state === 'downloading' || state === 'installing') {
      const percent = state === 'downloading' ? installProgressPercent(progress) : null;
      this.#active.set(serverId, { serverId, state, percent });
    } else {
      isFinished = this.#active.delete(serverId) && state === 'ready';
    }
    for (const listener of Array.from(this.#listeners)) listener();
    return isFinished;
  }

  /** What a file with these servers waits for. Checking is part of every start, and no install. */
  pendingFor(serverIds: readonly string[]): ServerInstallState | null {
    return serverIds.map((id) => this.#active.get(id)).find((each) => each && each.state !== 'checking') ?? null;
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}
