import { type FSWatcher, unwatchFile, watch, watchFile } from 'node:fs';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { settingsChannels } from '#contracts/shared/channels/settings.ts';
import type { SettingsState } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { WindowWorkspaceContexts } from '../workspace/contexts.ts';
import { SETTINGS_SETTLE_MS, SETTINGS_WATCH_INTERVAL_MS } from './limits.ts';
import type { SettingsStore } from './settings-store.ts';

export interface SettingsAnnouncerPorts {
  readonly store: SettingsStore;
  /** The pages of the open workbench windows. */
  readonly pages: () => readonly Page[];
  readonly contexts: Pick<WindowWorkspaceContexts, 'run' | 'outside'>;
  readonly onChanged?: () => void;
}

/**
 * Keeps the windows' settings up to date: tells each page of changes that it doesn't know yet, whether
 * another window, the host or a person with an editor made them.
 */
export class SettingsAnnouncer {
  readonly #ports: SettingsAnnouncerPorts;
  readonly #known = new WeakMap<Page, SettingsState>();
  /** The watcher of each file's folder, null where there is none to be had. */
  readonly #watched = new Map<string, FSWatcher | null>();
  #settling: NodeJS.Timeout | undefined;
  readonly #unsubscribe: () => void;
  #revision = 0;
  #pending = false;
  #disposed = false;

  constructor(ports: SettingsAnnouncerPorts) {
    this.#ports = ports;
    this.#unsubscribe = ports.store.onWritten(this.changed);
  }

  /** The state to answer a page with. It counts as known to the page from now on. */
  stateFor(page: Page): SettingsState {
    const state = this.#read(page);
    this.#known.set(page, state);
    return state;
  }

  /** Something changed. Pages are told at the end of this turn, when the one that asked has its answer. */
  readonly changed = (): void => {
    if (this.#pending) return;
    this.#pending = true;
    queueMicrotask(() => {
      this.#pending = false;
      this.#announce();
    });
  };

  /** Watches the settings files of the projects that are open now. */
  rewatch(): void {
    if (this.#disposed) return;
    const { contexts, pages, store } = this.#ports;
    const wanted = new Set([
      store.userFile,
      ...pages().flatMap((page) => contexts.run(page, () => store.filesFor(store.activeWorkspace))),
    ]);
    for (const file of this.#watched.keys()) if (!wanted.has(file)) this.#unwatch(file);
    for (const file of wanted) {
      if (this.#watched.has(file)) continue;
      this.#watched.set(file, this.#watchFolder(file));
      contexts.outside(() =>
        watchFile(file, { interval: SETTINGS_WATCH_INTERVAL_MS, persistent: false }, this.changed),
      );
    }
  }

  dispose(): void {
    this.#disposed = true;
    this.#unsubscribe();
    for (const file of this.#watched.keys()) this.#unwatch(file);
    clearTimeout(this.#settling);
  }

  #read(page: Page): SettingsState {
    const { contexts, store } = this.#ports;
    this.#revision += 1;
    return contexts.run(page, () => ({
      revision: this.#revision,
      settings: store.get(),
      rejected: store.rejectedFor(store.activeWorkspace),
    }));
  }

  #announce(): void {
    // The folder of a file may only have come with it.
    for (const [file, watcher] of this.#watched) if (!watcher) this.#watched.set(file, this.#watchFolder(file));
    for (const page of this.#ports.pages()) {
      const known = this.#known.get(page);
      // A page that never asked will; until then there is nothing to keep up to date.
      if (!known || page.destroyed) continue;
      const state = this.#read(page);
      if (isDeepStrictEqual({ ...state, revision: known.revision }, known)) continue;
      this.#known.set(page, state);
      sendEvent(page, settingsChannels.onSettingsChanged, state);
    }
    this.#ports.onChanged?.();
  }

  /** A watcher reports in the context that it is made in, and outlives the window whose call this may be. */
  #watchFolder(file: string): FSWatcher | null {
    const changed = (_kind: string, name: string | null): void => {
      if (name !== null && name !== path.basename(file)) return;
      clearTimeout(this.#settling);
      this.#settling = setTimeout(this.changed, SETTINGS_SETTLE_MS).unref();
    };
    try {
      const watcher = this.#ports.contexts.outside(() => watch(path.dirname(file), { persistent: false }, changed));
      return watcher.on('error', () => watcher.close());
    } catch {
      // There is no such folder yet.
      return null;
    }
  }

  #unwatch(file: string): void {
    this.#watched.get(file)?.close();
    this.#watched.delete(file);
    unwatchFile(file, this.changed);
  }
}
