/*
 * Moves, pastes and imports files and folders through the host, one path after another, so each
 * check for a taken name sees what the steps before it did. A move refuses a taken name, while
 * paste and import look for a numbered one. Where the workbench offers movePaths, it takes the
 * place of the host's rename and the notice that follows it. A failure is shown and the rest goes
 * on; the tree is refreshed at the end if something was done. The clipboard held here also tells
 * which rows are drawn as cut.
 */
import { relativeWithin } from '#core/shared/files/path-relation.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PathMove, SidebarPorts } from '../contract.ts';
import { MAX_NUMBERED_NAMES } from '../limits.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isBelow, isInside, isSameList, joinPath, parentInsideRoot, splitName } from '../paths.ts';

interface TreeTransferPorts {
  readonly workbench: SidebarPorts;
  roots(): readonly string[];
  isDisposed(): boolean;
  /** Reads every listing again. */
  refresh(): Promise<void>;
  clearSelection(): void;
  /** What was cut looks different until it is pasted. */
  clipboardChanged(): void;
}

/**
 * Replaced as a whole and not changed in place, so pasteInto can tell by identity whether it is
 * still the same one.
 */
interface Clipboard {
  readonly paths: ReadonlySet<string>;
  readonly cut: boolean;
}

/** Moves and copies entries between folders, and never writes over anything. */
export class TreeTransfers {
  readonly #ports: TreeTransferPorts;
  #clipboard: Clipboard | undefined;

  constructor(ports: TreeTransferPorts) {
    this.#ports = ports;
  }

  /** The explorer's own clipboard, beside the system's. */
  get clipboard(): Clipboard | undefined {
    return this.#clipboard;
  }

  isCut(path: string): boolean {
    return this.#clipboard?.cut === true && this.#clipboard.paths.has(path);
  }

  copyToClipboard(paths: readonly string[], cut: boolean): void {
    // An empty list clears the clipboard.
    this.#clipboard = paths.length > 0 ? { paths: new Set(paths), cut } : undefined;
    this.#ports.clipboardChanged();
  }

  /** Moves entries into a folder, provided that the tree still shows the same roots. */
  async movePaths(paths: readonly string[], folder: string, roots: readonly string[]): Promise<void> {
    const { workbench } = this.#ports;
    const { host, movePaths, notify } = workbench;
    // Asked again after waiting for the host, because the roots may have changed or the tree may
    // be gone by then.
    const isCurrent = (): boolean => !this.#ports.isDisposed() && isSameList(this.#ports.roots(), roots);
    if (!isCurrent() || !roots.some((root) => isInside(folder, root))) return;
    const batch: PathMove[] = [];
    let moved = 0;
    for (const oldPath of paths) {
      // A path that isn't below a root ends the loop. What was collected before it is still moved
      // if the roots are the same.
      if (!isCurrent() || !roots.some((root) => isBelow(oldPath, root))) break;
      const newPath = joinPath(folder, baseName(oldPath));
      // A folder can't go into itself, and an entry dropped on its own folder stays: /p/a moved
      // into /p gives /p/a again.
      if (isInside(folder, oldPath) || newPath === oldPath) continue;
      try {
        const isTaken = Boolean(await host.statFile(newPath));
        if (!isCurrent()) break;
        if (isTaken) notify(t('explorer.targetExists', { name: baseName(oldPath) }), true);
        else if (movePaths) batch.push({ oldPath, newPath });
        else {
          await host.rename(oldPath, newPath);
          workbench.onFileRenamed(oldPath, newPath);
          moved += 1;
        }
      } catch (error) {
        notify(t('explorer.moveFailed', { name: baseName(oldPath), error: failureText(error) }), true);
      }
    }
    if (movePaths && batch.length > 0 && isCurrent()) {
      try {
        // Counts for the whole batch: if the answer is false, none of it is counted as moved.
        if (await movePaths(batch)) moved += batch.length;
      } catch (error) {
        notify(failureText(error), true);
      }
    }
    if (moved === 0) return;
    this.#ports.clearSelection();
    notify(t('explorer.moved', { count: moved }));
    await this.#ports.refresh();
  }

  /** Puts what was copied or cut into a folder, under a numbered name where its own is taken. */
  async pasteInto(folder: string): Promise<void> {
    const { notify } = this.#ports.workbench;
    const clipboard = this.#clipboard;
    if (!clipboard) {
      notify(t('explorer.clipboardEmpty'));
      return;
    }
    const { cut, paths } = clipboard;
    const refused = new Set<string>();
    const pasted = await this.#each(paths, async (path) => {
      // Something cut and pasted where it already lies is left alone. Otherwise #freePath would
      // find its own name taken and give it a numbered one.
      const isThere = cut && joinPath(folder, baseName(path)) === path;
      // A copied folder is often still the selected one: its copy belongs beside it.
      const root = this.#ports.roots().find((each) => isBelow(path, each));
      // With /p/src copied and still selected, the folder is /p/src itself. The place becomes /p,
      // and the copy gets the name "src (1)" if that is free.
      const place = !cut && folder === path && root !== undefined ? parentInsideRoot(path, root) : folder;
      if (isInside(place, path) || isThere) return false;
      const target = await this.#freePath(place, baseName(path));
      if (!cut) await this.#ports.workbench.host.copyPath(path, target);
      else if (!(await this.#move(path, target))) {
        refused.add(path);
        return false;
      }
      return true;
    });
    // Entries that #move refused stay cut for another paste; with none refused, the empty list
    // clears the clipboard. If something else was copied or cut meanwhile, that newer clipboard is
    // kept.
    if (cut && this.#clipboard === clipboard) this.copyToClipboard([...refused], true);
    await this.#report(pasted, 'explorer.pasted');
  }

  /** Copies files and folders from outside the window into a folder. */
  async importFiles(files: readonly File[], folder: string): Promise<void> {
    const { host } = this.#ports.workbench;
    const paths = await Promise.all(files.map((file) => host.pathForFile(file)));
    // Files for which the host gives no path are left out.
    const imported = await this.#each(
      paths.filter((path) => path !== null),
      async (path) => {
        if (isInside(folder, path)) return false;
        await host.copyPath(path, await this.#freePath(folder, baseName(path)));
        return true;
      },
    );
    await this.#report(imported, 'explorer.copied');
  }

  async copyPathToClipboard(path: string, relative: boolean): Promise<void> {
    const { notify, writeClipboardText } = this.#ports.workbench;
    const root = relative ? this.#ports.roots().find((each) => isInside(path, each)) : undefined;
    const below = root === undefined ? null : relativeWithin(root, path);
    // The relative path keeps the separators of its system.
    const text = below === null ? path : path.slice(path.length - below.length);
    try {
      await writeClipboardText(text);
    } catch {
      // If the clipboard can't be written, the text itself is shown instead.
      notify(text);
    }
  }

  /** Runs an operation on each path. A failure is shown and doesn't stop the others. Answers how many were done. */
  async #each(paths: Iterable<string>, operation: (path: string) => Promise<boolean>): Promise<number> {
    let done = 0;
    for (const path of paths) {
      try {
        if (await operation(path)) done += 1;
      } catch (error) {
        const text = t('explorer.pasteFailed', { name: baseName(path), error: failureText(error) });
        this.#ports.workbench.notify(text, true);
      }
    }
    return done;
  }

  async #report(count: number, key: 'explorer.pasted' | 'explorer.copied'): Promise<void> {
    // With nothing done there is nothing to announce or to read again; failures were already shown
    // by #each.
    if (count === 0 || this.#ports.isDisposed()) return;
    this.#ports.workbench.notify(t(key, { count }));
    await this.#ports.refresh();
  }

  /**
   * Answers false only where movePaths does. A failed rename throws instead, and #each shows it.
   */
  async #move(oldPath: string, newPath: string): Promise<boolean> {
    const { host, movePaths, onFileRenamed } = this.#ports.workbench;
    if (movePaths) return movePaths([{ oldPath, newPath }]);
    await host.rename(oldPath, newPath);
    onFileRenamed(oldPath, newPath);
    return true;
  }

  /**
   * Tries the name itself, then numbers from 1 up to the limit: with the stem "a" and the
   * extension ".txt", a taken a.txt leads to "a (1).txt", then "a (2).txt". If all are taken it
   * throws, which #each reports for that entry alone.
   */
  async #freePath(folder: string, name: string): Promise<string> {
    const [stem, extension] = splitName(name);
    for (let attempt = 0; attempt <= MAX_NUMBERED_NAMES; attempt += 1) {
      const path = joinPath(folder, attempt === 0 ? name : `${stem} (${attempt})${extension}`);
      if (!(await this.#ports.workbench.host.statFile(path))) return path;
    }
    throw new Error(t('sidebar.nameExists'));
  }
}
