import type { Page, ShellWindow } from '#contracts/shared/shell/index.ts';

interface Entry {
  readonly window: ShellWindow;
  /** The folder that the window was opened for; null for none. */
  readonly folder: string | null;
}

const alive = ({ window }: Entry): boolean => !window.destroyed && !window.page.destroyed;

/** The open workbench windows by their pages: who is allowed to speak for a window. */
export class WorkbenchWindowRegistry {
  readonly #entries = new Map<Page, Entry>();

  register(window: ShellWindow, folder: string | null): void {
    const { page } = window;
    this.#entries.set(page, { window, folder });
    window.on('closed', () => {
      if (this.#entries.get(page)?.window === window) this.#entries.delete(page);
    });
  }

  /** Remembers the folder that a window shows now: its page finds it again when it is loaded anew. */
  moveTo(page: Page, folder: string | null): void {
    const entry = this.#entries.get(page);
    if (entry) this.#entries.set(page, { window: entry.window, folder });
  }

  windowFor(page: Page): ShellWindow | null {
    const entry = this.#entries.get(page);
    return entry && alive(entry) && entry.window.page === page ? entry.window : null;
  }

  list(): ShellWindow[] {
    return [...this.#entries.values()].filter(alive).map(({ window }) => window);
  }

  /** Undefined for a page that is no workbench window. */
  initialFolder(page: Page): string | null | undefined {
    return this.#entries.get(page)?.folder;
  }
}
