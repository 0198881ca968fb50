import { AsyncLocalStorage } from 'node:async_hooks';
import type { Page } from '#contracts/shared/shell/index.ts';
import { GENERATION_FENCED, type WorkspaceContext, type WorkspaceFrame } from '../filesystem/access/workspace-frame.ts';

/** Names one window for as long as its page lives; compared by identity. */
export interface WindowIdentity {
  readonly ownerId: string;
}

interface WindowEntry {
  readonly page: Page;
  readonly identity: WindowIdentity;
  frame: WorkspaceFrame;
  retired: boolean;
}

interface Invocation {
  readonly entry: WindowEntry;
  /** The frame that this work belongs to; null when it controls the window and so follows it. */
  frame: WorkspaceFrame | null;
}

export interface CapturedFrame {
  readonly folder: string | null;
  readonly window: WindowIdentity;
  run<T>(effect: () => T): T;
  assertCurrent(): void;
}

export interface WindowWorkspacePorts {
  /** The folder that a window starts with. */
  readonly initialFolder: (page: Page) => string | null;
  /** Told of every folder a window moves to, so that a page loaded anew finds it again. */
  readonly folderSelected?: (page: Page, folder: string | null) => void;
  readonly projectKey: (folder: string | null) => string;
  /** Without it a window's identity is unique within this process only. */
  readonly windowOwnerId?: (page: Page) => string;
}

/**
 * Which window, and which of its projects, the running work belongs to. The host serves all windows at
 * once; whatever runs inside `run` keeps its window across every await, and `assertCurrent` tells it when
 * the window has left the project meanwhile.
 */
export class WindowWorkspaceContexts implements WorkspaceContext {
  readonly #ports: WindowWorkspacePorts;
  readonly #entries = new Map<Page, WindowEntry>();
  readonly #invocations = new AsyncLocalStorage<Invocation>();

  constructor(ports: WindowWorkspacePorts) {
    this.#ports = ports;
  }

  /** Runs work for the project that the window shows now. */
  run<T>(page: Page, effect: () => T): T {
    const entry = this.#entryFor(page);
    return this.#invocations.run({ entry, frame: entry.frame }, effect);
  }

  /** Runs work that controls the window itself, such as an activation: it follows the window's newest project. */
  runWindowControl<T>(page: Page, effect: () => T): T {
    return this.#invocations.run({ entry: this.#entryFor(page), frame: null }, effect);
  }

  outside<T>(effect: () => T): T {
    return this.#invocations.exit(effect);
  }

  current(): WorkspaceFrame | null {
    const invocation = this.#invocations.getStore();
    return invocation ? (invocation.frame ?? invocation.entry.frame) : null;
  }

  /** Moves the invocation's window to a folder; all other work of the window is fenced from now on. */
  select(folder: string | null): void {
    const invocation = this.#invocations.getStore();
    if (!invocation) throw new Error('no window invocation is running');
    const { entry } = invocation;
    // Several stores follow one activation: only the first of them begins a new generation.
    if (folder === entry.frame.folder) return;
    entry.frame = Object.freeze({ folder, lifetime: entry.frame.lifetime, generation: {} });
    if (invocation.frame) invocation.frame = entry.frame;
    this.#ports.folderSelected?.(entry.page, folder);
  }

  assertCurrent(): void {
    const invocation = this.#invocations.getStore();
    if (invocation && !isCurrent(invocation)) throw new Error(GENERATION_FENCED);
  }

  isCapturedCurrent(): boolean {
    const invocation = this.#invocations.getStore();
    return !invocation || isCurrent(invocation);
  }

  sender(): Page | null {
    return this.#invocations.getStore()?.entry.page ?? null;
  }

  currentWindowIdentity(): WindowIdentity | null {
    return this.#invocations.getStore()?.entry.identity ?? null;
  }

  windowIdentity(page: Page): WindowIdentity {
    return this.#entryFor(page).identity;
  }

  /** The window's present project, for work that runs later. */
  capture(page: Page): CapturedFrame {
    const entry = this.#entryFor(page);
    const invocation: Invocation = { entry, frame: entry.frame };
    return {
      folder: entry.frame.folder,
      window: entry.identity,
      run: (effect) => this.#invocations.run({ ...invocation }, effect),
      assertCurrent() {
        if (!isCurrent(invocation)) throw new Error(GENERATION_FENCED);
      },
    };
  }

  projectKey(page: Page): string {
    return this.#ports.projectKey(this.#entryFor(page).frame.folder);
  }

  /** Ends one life of the window's page: it was closed, lost or loaded anew. */
  retire(page: Page): void {
    const entry = this.#entries.get(page);
    if (!entry) return;
    entry.retired = true;
    this.#entries.delete(page);
  }

  #entryFor(page: Page): WindowEntry {
    const known = this.#entries.get(page);
    if (known) return known;
    const entry: WindowEntry = {
      page,
      identity: Object.freeze({ ownerId: this.#ports.windowOwnerId?.(page) ?? `window:${page.id}` }),
      frame: Object.freeze({ folder: this.#ports.initialFolder(page), lifetime: {}, generation: {} }),
      retired: false,
    };
    this.#entries.set(page, entry);
    return entry;
  }
}

const isCurrent = ({ entry, frame }: Invocation): boolean =>
  !entry.retired && (frame === null || frame === entry.frame);
