import type { QuickPickItem } from '../quick-pick/contract.ts';
import type { PalettePorts } from './contract.ts';
import { relativeTo } from './paths.ts';
import { buildInSteps } from './project-items.ts';

/** Files between two steps of building their items. */
const FILES_PER_STEP = 64;

interface FileList {
  readonly revision: unknown;
  readonly listing: AbortController;
  readonly items: Promise<readonly QuickPickItem[]>;
  isComplete: boolean;
}

type FileListPorts = Pick<PalettePorts, 'listFiles' | 'workspaceFolders' | 'workspaceRevision'>;

/** The project's files as items, listed once for all openings until the workspace changes. */
export class PaletteFileItems {
  readonly #ports: FileListPorts;
  #list: FileList | undefined;

  constructor(ports: FileListPorts) {
    this.#ports = ports;
  }

  /** The signal only ends the waiting: the next keystroke needs the same list. */
  async source(signal: AbortSignal): Promise<readonly QuickPickItem[]> {
    for (;;) {
      if (this.#list?.revision !== this.#ports.workspaceRevision()) this.invalidate();
      this.#list ??= this.#startListing();
      const { items, listing } = this.#list;
      try {
        return await items;
      } catch (error) {
        // A list that was given up meanwhile is made anew for those who still wait.
        if (signal.aborted || !listing.signal.aborted) throw error;
      }
    }
  }

  /** Ends a listing in progress; one that is complete is kept. */
  cancelPending(): void {
    if (!this.#list?.isComplete) this.invalidate();
  }

  invalidate(): void {
    this.#list?.listing.abort();
    this.#list = undefined;
  }

  #startListing(): FileList {
    const listing = new AbortController();
    const items = this.#load(listing.signal);
    const list: FileList = { revision: this.#ports.workspaceRevision(), listing, items, isComplete: false };
    const complete = (): void => void (list.isComplete = true);
    const fail = (): void => {
      if (this.#list === list) this.#list = undefined;
    };
    items.then(complete, fail);
    return list;
  }

  async #load(signal: AbortSignal): Promise<readonly QuickPickItem[]> {
    const paths = await this.#ports.listFiles(signal);
    return buildInSteps(fileSteps(paths, this.#ports.workspaceFolders()), signal);
  }
}

/** Shorter paths first: of files with one name, the ranking keeps that order. */
function* fileSteps(
  paths: readonly string[],
  folders: readonly string[],
): Generator<void, readonly QuickPickItem[], void> {
  const byLength: (QuickPickItem[] | undefined)[] = [];
  for (const [index, path] of paths.entries()) {
    const searchText = relativeTo(path, folders);
    const folderEnd = searchText.lastIndexOf('/');
    const label = searchText.slice(folderEnd + 1);
    const description = searchText.slice(0, Math.max(folderEnd, 0));
    (byLength[searchText.length] ??= []).push({
      id: fileItemId(path),
      label,
      description,
      searchText,
      icon: { file: label },
    });
    if (index % FILES_PER_STEP === 0) yield;
  }
  return byLength.flatMap((items) => items ?? []);
}

export function fileItemId(path: string): string {
  return `file:${path}`;
}
