import { resolveFileHandler, type FileClaim } from '#core/shared/files/resolve-file-handler.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import type { OpenFileOptions } from '../documents/editor-tabs.ts';
import type { HandledDocument } from '../documents/handled-document.ts';
import type { FileHandlerWaitlist } from './waitlist.ts';

/** The tab of a file, as the plugin that draws it has it. */
export interface HandledFile {
  readonly tabId: string;
  /** As it is now. */
  readonly path: string;
  /** The tab is unsaved by the plugin's word alone: its text has not changed. */
  readonly isOnlyMarked: boolean;
  /** The file is read as text at the first call, so a view that needs none costs none. */
  document(): Promise<HandledDocument>;
  setDirty(dirty: boolean): void;
  onSave(save: () => Promise<void>): void;
  onDispose(listener: () => void): void;
  /** The plugin is about to stop. A tab with unsaved text goes on in the text editor. */
  handlerEnding(): void;
  /** Leaves the file to the text editor. */
  showAsText(): void;
}

/** A plugin's way to show files in a view of its own. */
export interface FileHandlerSpec {
  readonly extensions: readonly string[];
  /** It serves only where no other handler claims the file. */
  readonly fallback?: boolean | undefined;
  /** What the plugin's manifest lets assistants do in the view. */
  readonly ai?: unknown;
  /** Mounts the file's view in a pane. */
  open(pane: HTMLElement, file: HandledFile): unknown;
}

export interface FileHandlerRegistration extends FileClaim {
  readonly spec: FileHandlerSpec;
  readonly fallback: boolean;
}

export type FileHandlerTable = Map<string, FileHandlerRegistration>;

export interface FileHandlerPorts {
  readonly table: FileHandlerTable;
  readonly allTabs: () => readonly Tab[];
  readonly requestClose: (tabId: string) => void;
}

let sequence = 0;

/** Puts a handler into the table. Its end asks to close the files that its plugin shows. */
export function registerFileHandler(
  { table, allTabs, requestClose }: FileHandlerPorts,
  pluginId: string,
  spec: FileHandlerSpec,
): { dispose(): void } {
  const key = `${pluginId}:${++sequence}`;
  const patterns = spec.extensions.map((extension) => extension.toLowerCase());
  table.set(key, { pluginId, spec, patterns, fallback: spec.fallback === true });
  return {
    dispose() {
      if (!table.delete(key)) return;
      for (const { id, ownerPluginId, filePath } of allTabs()) {
        if (ownerPluginId === pluginId && filePath !== undefined) requestClose(id);
      }
    },
  };
}

/** The tab that shows a file; undefined leaves the file to the text editor. */
export type HandledOpening = Promise<string | undefined>;

export interface FileHandlersPorts extends Omit<FileHandlerPorts, 'table'> {
  readonly waitlist: FileHandlerWaitlist;
  /** The plugins of the last project are about to stop: none of them takes another file. */
  readonly areHandlersEnding: () => boolean;
  /** Makes the tab, and has the handler draw in it. */
  readonly openHandledFile: (
    handler: FileHandlerRegistration,
    path: string,
    options: OpenFileOptions,
  ) => HandledOpening;
  /** Starts the plugin that declares a handler for the file; false when there is none. */
  readonly openFileWhenHandlerArrives: (path: string, open: () => void, undelivered: () => void) => boolean;
}

/** The window's file handlers, and the files that wait for one. */
export class FileHandlers {
  readonly table: FileHandlerTable = new Map();
  readonly waitlist: FileHandlerWaitlist;
  readonly #ports: FileHandlersPorts;
  /** A second click on a file that is on its way gets the same tab. */
  readonly #openings = new Map<string, HandledOpening>();

  constructor(ports: FileHandlersPorts) {
    this.#ports = ports;
    this.waitlist = ports.waitlist;
  }

  /** Offers every waiting file to the new handler at once. */
  register(pluginId: string, spec: FileHandlerSpec): { dispose(): void } {
    const registration = registerFileHandler({ ...this.#ports, table: this.table }, pluginId, spec);
    this.waitlist.flush();
    return registration;
  }

  /** Undefined, at once, for a file that no plugin claims. */
  open(path: string, options: OpenFileOptions): HandledOpening | undefined {
    const running = this.#openings.get(path);
    if (running) return running;
    const opening = (this.#openNow(path, options) ?? this.#openLater(path, options))?.finally(() =>
      this.#openings.delete(path),
    );
    if (opening) this.#openings.set(path, opening);
    return opening;
  }

  #openNow(path: string, options: OpenFileOptions): HandledOpening | undefined {
    if (this.#ports.areHandlersEnding()) return undefined;
    const handler = resolveFileHandler(path, this.table.values())?.claim;
    return handler && (async () => this.#ports.openHandledFile(handler, path, options))();
  }

  #openLater(path: string, options: OpenFileOptions): HandledOpening | undefined {
    const { promise, resolve } = Promise.withResolvers<string | undefined>();
    let isSettled = false;
    let release: (() => void) | undefined;
    const settle = (opening?: HandledOpening): void => {
      isSettled = true;
      release?.();
      resolve(opening);
    };
    const open = (): boolean => {
      const opening = isSettled ? undefined : this.#openNow(path, options);
      if (opening) settle(opening);
      return isSettled;
    };
    // A plugin may register its handler a while after its start: until then the file stays held.
    if (!this.#ports.openFileWhenHandlerArrives(path, open, () => open() || settle())) return undefined;
    if (!isSettled) this.waitlist.hold(path, open, settle, (given) => (release = given));
    return promise;
  }
}
