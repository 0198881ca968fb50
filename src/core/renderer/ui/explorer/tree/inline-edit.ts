/*
 * Creates and renames entries through an input placed among the tree rows, and moves entries to
 * the trash after a question. `startRename` and `startCreate` give `InlineInput` a set of
 * callbacks: one places the input, one tries the name, one finishes. The `target` variable in each
 * closure carries the tried path from `submit` to `done`, and `#ended` then frees `#input`, gives
 * focus back and has the tree read again. One edit runs at a time, while trashing works without an
 * input.
 */
import { readDirectoryListing } from '#contracts/shared/files/directory-listing.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import type { SidebarPorts, TreeEntry } from '../contract.ts';
import { validateName } from '../entry-names.ts';
import { InlineInput, type InlineEditRequest, type SubmitOutcome } from '../inline-input.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isBelow, isInside, joinPath } from '../paths.ts';
import type { TreeNavigation } from './navigation.ts';
import type { TreeRow } from './rows.ts';
import type { TreeState } from './state.ts';

interface TreeInlineEditPorts {
  readonly workbench: SidebarPorts;
  readonly platform: string;
  readonly tree: HTMLElement;
  readonly state: TreeState;
  readonly navigation: TreeNavigation;
  isDisposed(): boolean;
  /** Reads every listing again. */
  refresh(): Promise<void>;
  requestRefresh(): Promise<void>;
}

/** Creates, renames and removes files and folders from within the tree. */
export class TreeInlineEdit {
  readonly #ports: TreeInlineEditPorts;
  /**
   * Set from `#open` to `#ended`; meanwhile neither a rename nor a creation begins.
   */
  #input: InlineInput | undefined;

  constructor(ports: TreeInlineEditPorts) {
    this.#ports = ports;
  }

  get editing(): boolean {
    return this.#input !== undefined;
  }

  /**
   * The field isn't cleared here; that is left to the `done` callback, through `#ended`.
   */
  cancelInlineEdit(): void {
    this.#input?.cancel();
  }

  startRename({ depth, entry, isRoot, parentPath }: TreeRow): void {
    const { navigation, workbench } = this.#ports;
    const { name, path, type } = entry;
    const row = navigation.ensureTreeRowRendered(path);
    // The input takes the place of a drawn row, so without one there is nothing to edit.
    if (this.editing || isRoot || parentPath === undefined || !row) return;
    const isFolder = type === 'directory';
    // Begins as the old path, so an end without any new name counts as no change.
    let target = path;
    this.#open({
      depth,
      isFolder,
      initial: name,
      placeholder: name,
      selectStem: !isFolder,
      place(input) {
        // The tree names its active row by this id.
        input.id = row.id;
        // The closure keeps the row that was taken out, and `remove` puts the same element back.
        row.replaceWith(input);
      },
      remove: (input) => input.replaceWith(row),
      // Notes the path before the outcome is known; `done` looks at it only if the name was
      // committed.
      submit: (wanted, signal) => {
        target = joinPath(parentPath, wanted);
        return this.#rename(entry, parentPath, wanted, signal);
      },
      done: (committed, hadFocus) => {
        this.#ended(committed && target !== path ? target : undefined, hadFocus);
        // With `movePaths` the rename went through that port, so only a plain `host.rename` is
        // reported from here.
        if (committed && target !== path && !workbench.movePaths) workbench.onFileRenamed(path, target);
      },
      // Reports the rename as `done` does, but leaves the input field, focus and refresh alone.
      lateCommit() {
        if (target !== path && !workbench.movePaths) workbench.onFileRenamed(path, target);
      },
    });
  }

  async startCreate(folder: string, kind: 'file' | 'folder'): Promise<void> {
    const { navigation, workbench, state } = this.#ports;
    if (this.editing) return;
    await navigation.openFolder(folder);
    const folderRow = navigation.rowOfPath(folder);
    const above = navigation.ensureTreeRowRendered(folder);
    // Asked a second time, because another edit may have begun while the folder was being opened.
    if (this.editing || !folderRow || !above) return;
    const isFolder = kind === 'folder';
    let target = folder;
    this.#open({
      depth: folderRow.depth + 1,
      isFolder,
      initial: '',
      placeholder: t(isFolder ? 'sidebar.folderName' : 'sidebar.fileName'),
      selectStem: false,
      place: (input) => above.after(input),
      remove: (input) => input.remove(),
      submit: async (name) => {
        const fault = validateName(name, this.#ports.platform);
        if (fault !== null) return { error: fault };
        target = joinPath(folder, name);
        return attempt(async () => {
          // The throw lands in `attempt` and comes back as the error of the input, so nothing is
          // created over an existing entry found here.
          if (await workbench.host.statFile(target)) throw new Error(t('sidebar.nameExists'));
          await (isFolder ? workbench.host.createDir(target) : workbench.host.createFile(target));
        });
      },
      done: (committed, hadFocus) => {
        this.#ended(committed ? target : undefined, hadFocus);
        // A new folder is only revealed; a new file is also opened, provided it lies below a
        // present root.
        if (committed && !isFolder && state.roots.some((root) => isBelow(target, root))) {
          void workbench.onFileOpen(target);
        }
      },
    });
  }

  /** Moves entries to the system's trash, after a question unless the person wants none. */
  async startTrash(entries: readonly Pick<TreeEntry, 'path' | 'type'>[]): Promise<void> {
    const { workbench } = this.#ports;
    if (entries.length === 0 || !(await this.#confirmTrash(entries))) return;
    // One after another, and a failure is told without holding up the rest. The refresh below runs
    // in either case.
    for (const { path } of entries) {
      try {
        await workbench.host.trash(path);
        workbench.onFileTrashed(path);
      } catch (error) {
        workbench.notify(t('explorer.deleteFailed', { name: baseName(path), error: failureText(error) }), true);
      }
    }
    await this.#ports.refresh();
  }

  #confirmTrash(entries: readonly Pick<TreeEntry, 'path' | 'type'>[]): Promise<boolean> {
    const { confirmDelete, getFileTabState } = this.#ports.workbench;
    const isDirty = entries.some(({ path }) => getFileTabState(path).dirty);
    // Unsaved changes bring up the question even if `confirmDelete` says no. If that function is
    // absent the result is undefined, not false, so the question comes as well.
    if (!isDirty && confirmDelete?.() === false) return Promise.resolve(true);
    const [first] = entries;
    // The gravest case wins: one unsaved file among several folders gives the text about unsaved
    // changes.
    const detail = isDirty
      ? 'dialogs.trashDirtyDetail'
      : entries.some(({ type }) => type === 'directory')
        ? 'dialogs.trashFolderDetail'
        : 'dialogs.trashFileDetail';
    return confirmDialog(
      () =>
        entries.length > 1
          ? t('dialogs.trashManyMessage', { count: entries.length })
          : t('dialogs.trashMessage', { name: baseName(first!.path) }),
      { hint: () => t(detail), ok: () => t('dialogs.moveToTrash'), danger: true },
    );
  }

  async #rename(entry: TreeEntry, folder: string, name: string, signal: AbortSignal): Promise<SubmitOutcome> {
    const { platform, workbench } = this.#ports;
    const { host, movePaths } = workbench;
    // Counts as done without touching the disk; `done` then sees that the path is the old one.
    if (name === entry.name) return 'done';
    const fault = validateName(name, platform);
    if (fault !== null) return { error: fault };
    const newPath = joinPath(folder, name);
    // Stays true when something throws, so that the error gets through. Only an abort or a false
    // from `movePaths` turns the outcome into `cancelled`.
    let isMoved = true;
    const outcome = await attempt(async () => {
      const siblings = readDirectoryListing(await host.readDir(folder));
      // The last chance to stop a plain rename, since `host.rename` isn't given the signal.
      if (signal.aborted) {
        isMoved = false;
        return;
      }
      // The entry's own name is left out, so `readme` may become `README`, while a separate
      // `Readme` beside it blocks that.
      const isTaken = siblings.some((other) => other.name !== entry.name && isSameName(other.name, name));
      if (isTaken) throw new Error(t('sidebar.nameExists'));
      if (!movePaths) await host.rename(entry.path, newPath);
      else isMoved = await movePaths([{ oldPath: entry.path, newPath, isFolder: entry.type === 'directory' }], signal);
    });
    return isMoved ? outcome : 'cancelled';
  }

  #open(request: InlineEditRequest): void {
    // The field is set before `open` runs, so `editing` is already true by then.
    this.#input = new InlineInput(request);
    this.#input.open();
  }

  /** `changed` is the path to show after a change on disk. */
  #ended(changed: string | undefined, hadFocus: boolean): void {
    // Taken off the ports object and called bare, so these functions mustn't rely on `this`.
    const { isDisposed, navigation, refresh, requestRefresh, state, tree } = this.#ports;
    this.#input = undefined;
    if (isDisposed()) return;
    if (hadFocus) tree.focus({ preventScroll: true });
    if (changed === undefined) void requestRefresh();
    else if (state.roots.some((root) => isInside(changed, root))) {
      // The reveal waits for the fresh listings, as the old ones don't hold the new path. A path
      // outside the present roots causes no refresh here.
      void refresh().then(() => navigation.revealPath(changed));
    }
  }
}

/**
 * Turns a throw into an outcome with its text, which the input can show in place of a rejected
 * promise.
 */
async function attempt(act: () => Promise<void>): Promise<SubmitOutcome> {
  try {
    await act();
    return 'done';
  } catch (error) {
    return { error: failureText(error) };
  }
}

function isSameName(left: string, right: string): boolean {
  return left.toLowerCase() === right.toLowerCase();
}
