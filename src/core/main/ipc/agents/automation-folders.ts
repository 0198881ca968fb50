import { realpathSync } from 'node:fs';
import path from 'node:path';
import { FolderWatch } from '../../filesystem/watch/folder-watch.ts';

/** Programs save a document in several steps. */
const SETTLE_MS = 200;

/** Tells of changes in the folders where automations are written: the person's own, and that of each open project. */
export class AutomationFolders {
  readonly #personal: string;
  readonly #watch: FolderWatch;
  readonly #pending = new Map<string, NodeJS.Timeout>();

  /** `changed` gets the project's folder, or null for the person's own automations. */
  constructor(personal: string, changed: (project: string | null) => void) {
    this.#personal = personal;
    this.#watch = new FolderWatch({
      authorize: (folder) => realpathSync(folder),
      unavailable: () => undefined,
      changed: ({ path: folder, paths, bulk }) => {
        const documents = folder === personal ? personal : path.join(folder, 'automations');
        const isOurs =
          bulk || paths.some((changed) => changed === documents || changed.startsWith(documents + path.sep));
        if (!isOurs) return;
        clearTimeout(this.#pending.get(folder));
        const tell = (): void => {
          this.#pending.delete(folder);
          changed(folder === personal ? null : path.dirname(folder));
        };
        this.#pending.set(folder, setTimeout(tell, SETTLE_MS).unref());
      },
    });
  }

  async follow(projects: readonly string[]): Promise<void> {
    await this.#watch.follow([this.#personal, ...projects.map((project) => path.join(project, '.vorn'))]);
  }

  async dispose(): Promise<void> {
    for (const timer of this.#pending.values()) clearTimeout(timer);
    this.#pending.clear();
    await this.#watch.dispose();
  }
}
