/*
 * Builds a working editor area for tests, with real tabs and editors over a host that lives in
 * memory. TestDisk holds what outlasts a window: files, sessions and drafts. openTestWindow
 * composes the tabs over a host of that disk and records notices and questions, while queued
 * answers stand in for the person. Handing the same disk to a second window plays a restart. Each
 * window adds its own close function to a shared set, which closeTestWindows empties after a test.
 */
import { vi } from 'vitest';
import type { TextPieces } from '#contracts/shared/channels/long-text.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { DocumentChange, FolderChanges, WatchUnavailable } from '#contracts/shared/files/file-records.ts';
import type { StartupFolder } from '#contracts/shared/channels/workspace.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { SessionSnapshot, SessionTab } from '#contracts/shared/workspace/session.ts';
import { systemClock, type Clock } from '#core/shared/lifecycle/clock.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import '../../ui/frame/frame.css';
import '../../ui/kit/styles.ts';
import { element } from '../../ui/kit/element.ts';
import { createEditor } from '../../workbench/editor/create-editor.ts';
import { AppLifecycle } from '../lifecycle/app-lifecycle.ts';
import { composeTabs, type Tabs, type TabsHost, type TabsWindow } from './compose-tabs.ts';

/**
 * A small event source. Callbacks run synchronously in the order they were added, and adding the
 * same function twice keeps one entry. Neither function uses `this`, so `on` can be handed to the
 * host by itself.
 */
function subject<Payload>(): {
  on: (callback: (payload: Payload) => void) => () => void;
  emit: (payload: Payload) => void;
} {
  const callbacks = new Set<(payload: Payload) => void>();
  return {
    on(callback) {
      callbacks.add(callback);
      return () => void callbacks.delete(callback);
    },
    emit: (payload) => callbacks.forEach((callback) => callback(payload)),
  };
}

/**
 * Equal texts give equal revisions, which is what the stale check in writeFile relies on. The
 * shift by zero keeps the hash an unsigned 32-bit number. For "a" it is 7 * 31 + 97 = 314, or 13a
 * in hex, padded with zeros to 64 characters.
 */
const revisionOf = (text: string): string => {
  let hash = 7;
  for (const character of text) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  return hash.toString(16).padStart(64, '0');
};
/**
 * The code is both the message and a property, so callers can test `code` as they do with Node's
 * file errors.
 */
const failure = (code: string): Error => Object.assign(new Error(code), { code });

/** What a page gives to be written, as the host stores it. */
export function joined(text: string | TextPieces): string {
  return typeof text === 'string' ? text : text.textPieces.join('');
}

/** The host's files and sessions in memory, for as many windows after one another as a test opens. */
export class TestDisk {
  readonly files = new Map<string, string>();
  /**
   * Keyed by the first folder of the session, or null for a window without a folder.
   */
  readonly sessions = new Map<string | null, SessionSnapshot>();
  /**
   * Complete drafts by their id; the folder that the host calls pass along plays no part.
   */
  readonly drafts = new Map<string, string>();
  /** Every piece of unsaved text on its way to the host. */
  readonly draftPieces: string[] = [];
  /**
   * Paths in the order they were asked for, including those of files that do not exist.
   */
  readonly reads: string[] = [];
  readonly changed = subject<DocumentChange>();
  readonly #folders = subject<FolderChanges>();
  readonly #unwatchable = subject<WatchUnavailable>();
  /** While set, writes wait for it. */
  writeGate: Promise<void> | undefined;
  /**
   * While set, every draft write fails with ENOSPC; the next field does the same for sessions.
   */
  draftsFull = false;
  sessionsFull = false;
  /** What the next window starts with. */
  startup: StartupFolder = { folder: null, isAlone: false };
  /** Folders that the host refuses. */
  readonly closedFolders = new Set<string>();

  /** Another program writes or deletes a file. */
  change(path: string, text: string | null): void {
    if (text === null) this.files.delete(path);
    else this.files.set(path, text);
    // Told after the map has changed, so a listener that reads at once gets the new state.
    this.changed.emit({ path, kind: text === null ? 'removed' : 'changed' });
  }

  host(): TabsHost {
    // Both maps belong to one host, not to the disk. A later window can read a finished draft, but
    // cannot refer to pieces that an earlier window sent.
    const stored = new Map<string, readonly string[]>();
    const incoming = new Map<string, string[]>();
    return {
      platform: 'linux',
      // Content comes whole and never as a stream, so the chunk calls below have nothing to do.
      // The size counts UTF-16 units, not bytes, and a replacement character marks the text as
      // lossy.
      readFile: async (path) => {
        this.reads.push(path);
        const content = this.files.get(path);
        if (content === undefined) throw failure('ENOENT');
        return {
          streamed: false,
          content,
          size: content.length,
          encoding: 'utf8',
          eol: 'lf',
          revision: revisionOf(content),
          lossy: content.includes('\ufffd'),
          external: false,
        };
      },
      fileReadStart: async () => undefined,
      fileReadReceived: () => undefined,
      fileReadCancel: () => undefined,
      onFileChunk: () => () => undefined,
      // A missing file answers null here, where reading it throws ENOENT.
      statFile: async (path) => {
        const text = this.files.get(path);
        return text === undefined ? null : { mtime: 0, size: text.length, directory: false, identity: path };
      },
      writeFile: async (path, given, options = {}) => {
        const text = joined(given);
        // The wait comes before the look at the file, so a change made while the gate is held
        // counts. If a test changes the file in that time, a write with the old revision fails
        // with ESTALE.
        await this.writeGate;
        const present = this.files.get(path);
        const { expectedRevision, encoding, allowLossyEncoding } = options;
        // A deleted file is stale too. Without an expected revision the write replaces whatever is
        // there.
        if (expectedRevision !== undefined && (present === undefined || revisionOf(present) !== expectedRevision)) {
          throw failure('ESTALE');
        }
        // An omitted encoding is refused just like a foreign one, unless lossy encoding is
        // allowed.
        if (encoding !== 'utf8' && !allowLossyEncoding) throw failure('EILSEQ');
        this.files.set(path, text);
        // The window's own writes are announced like those of another program, so the code under
        // test has to tell them apart.
        this.changed.emit({ path, kind: 'changed' });
        return { contentRevision: revisionOf(text), size: text.length };
      },
      watchDocuments: async () => undefined,
      onDocumentsChanged: this.changed.on,
      onWatchUnavailable: this.#unwatchable.on,
      saveSession: async (snapshot) => {
        if (this.sessionsFull) throw failure('ENOSPC');
        // Tabs whose draft text has not arrived in full are reported by title, but the session is
        // stored all the same.
        const lost = snapshot.tabs.filter(({ draft }) => draft && !this.drafts.has(draft.id));
        // A deep copy, so later changes to the snapshot's objects do not reach the stored session.
        this.sessions.set(snapshot.folders[0] ?? null, structuredClone(snapshot));
        return { lostDrafts: lost.map(({ title }) => title), droppedTabs: 0 };
      },
      // Can carry tabs over from another session. With `along` naming the null session and draft
      // d1, the tab with d1 is added after the tabs of the requested folder and removed from the
      // null session. If no tab matches, the folder's own session is returned unchanged, or null.
      loadSession: async (folder, along) => {
        const origin = along && this.sessions.get(along.folder);
        const isAlong = ({ draft }: SessionTab): boolean => along?.drafts.includes(draft?.id ?? '') ?? false;
        const taken = origin?.tabs.filter(isAlong) ?? [];
        if (!origin || taken.length === 0) return this.sessions.get(folder) ?? null;
        const folders = folder === null ? [] : [folder];
        // A folder without a session gets an empty one, so that the tabs taken along have a place.
        const stored = this.sessions.get(folder) ?? { version: 1, savedAt: 0, folders, tabs: [], activeGroup: 0 };
        this.sessions.set(folder, { ...stored, tabs: [...stored.tabs, ...taken] });
        this.sessions.set(along.folder, { ...origin, tabs: origin.tabs.filter((tab) => !isAlong(tab)) });
        return this.sessions.get(folder)!;
      },
      clearSession: async (folder) => void this.sessions.delete(folder),
      writeDraft: async (_folder, id, message, part, last) => {
        if (this.draftsFull) throw failure('ENOSPC');
        if (typeof part === 'string') this.draftPieces.push(part);
        // Message 0 starts a new list; later messages add to the list begun under the same id.
        const pieces = message === 0 ? [] : incoming.get(id)!;
        // A part is either new text or a range of the last complete version. With stored pieces
        // ab, cd, ef, the range 0 to 2 followed by the text x gives abcdx.
        pieces.push(...(typeof part === 'string' ? [part] : stored.get(id)!.slice(part.from, part.to)));
        incoming.set(id, pieces);
        if (!last) return;
        // Only the last message replaces the complete version. Until then ranges still refer to
        // the previous one, and readDraft answers the previous text.
        stored.set(id, pieces);
        this.drafts.set(id, pieces.join(''));
      },
      readDraft: async (_folder, id) => this.drafts.get(id) ?? null,
      startupFolder: async () => this.startup,
      activateWorkspace: async () => true,
      setWorkspaceRoots: async (roots) => {
        // One refused folder fails the whole request.
        if (roots.some((root) => this.closedFolders.has(root))) throw failure('EACCES');
      },
      chooseFolder: async () => null,
      watchFolders: async () => undefined,
      onFoldersChanged: this.#folders.on,
    };
  }
}

export interface TestWindow extends Tabs {
  readonly notices: string[];
  readonly questions: string[];
  /** What the person answers to the next questions, in order; afterwards they dismiss. */
  readonly answers: string[];
  readonly texts: () => Record<string, string>;
  readonly type: (text: string) => void;
  readonly close: () => Promise<void>;
}

export interface TestWindowOptions {
  readonly disk?: TestDisk;
  readonly settings?: Partial<SettingsSnapshot>;
  readonly clock?: Clock;
  readonly ports?: Partial<TabsWindow>;
}

/**
 * The close functions of the windows that are still open.
 */
const open = new Set<() => Promise<void>>();

/** Call it after each test, registered later than `failOnLeaks`. */
export async function closeTestWindows(): Promise<void> {
  // Each close removes itself from the set during the loop, which a Set's iteration allows.
  for (const close of open) await close();
}

/** The editor area of a window, with real editors over a disk in memory. */
export function openTestWindow(options: TestWindowOptions = {}): TestWindow {
  const { disk = new TestDisk(), clock = systemClock } = options;
  const container = element('div', { id: 'groups' });
  document.body.append(container);
  setLanguage('en');
  const lifecycle = new AppLifecycle('renderer:test');
  lifecycle.start();
  const [notices, questions, answers]: string[][] = [[], [], []];
  // Dialog texts may arrive as functions; they are evaluated here so that a test can compare plain
  // strings.
  const say = (text: unknown): string => String(typeof text === 'function' ? (text as () => string)() : text);
  const settings = { ...DEFAULT_SETTINGS, ...options.settings };
  const report = (label: string, error: unknown): void => void notices!.push(`${label}: ${String(error)}`);

  const tabs = composeTabs({
    host: disk.host(),
    clock,
    container,
    lifecycle,
    settings: () => settings,
    theme: () => ({ type: 'dark' }),
    createEditor: (editor) => createEditor(editor, { declaredLanguage: () => undefined }),
    // All dialogs draw from one queue, including the save path below, so answers must be listed in
    // the order the questions come up, whatever their kind.
    choose: async (title, { dismissId }) => {
      questions!.push(say(title));
      return (answers!.shift() ?? dismissId) as typeof dismissId;
    },
    confirmUnsaved: async (title) => {
      questions!.push(say(title));
      return (answers!.shift() ?? 'cancel') as 'save' | 'discard' | 'cancel';
    },
    // The queued answer is the path itself; an empty queue means that the person chose none.
    chooseSavePath: async () => answers!.shift() ?? null,
    showMenu: vi.fn(),
    newTerminal: () => {},
    notify: (message) => void notices!.push(message),
    reportBackgroundError: report,
    // A failed background operation ends up among the notices, where a test can see it, instead of
    // as an unhandled rejection.
    runBackground: (label, operation) => void operation().catch((error: unknown) => report(label, error)),
    updateStatus: vi.fn(),
    tabsChanged: vi.fn(),
    projectChanged: vi.fn(),
    reloadConfiguration: async () => undefined,
    explorer: {
      foldersAsked: vi.fn(),
      commitRoots: vi.fn(),
      revealRoot: vi.fn(),
      revealPath: async () => undefined,
      applyFolderChanges: vi.fn(),
    },
    ...options.ports,
  });
  // Leaves the set first, so a test that closes its window by hand does not have it closed again
  // afterwards. The tabs are disposed while their container is still in the page and the lifecycle
  // has not stopped.
  const close = async (): Promise<void> => {
    open.delete(close);
    tabs.dispose();
    container.remove();
    await lifecycle.stop();
  };
  open.add(close);
  return {
    ...tabs,
    notices: notices!,
    questions: questions!,
    answers: answers!,
    // Maps titles to texts, with a star after the title of a dirty tab: { 'a.txt*': 'new' }. Tabs
    // with the same title share one key, and the last one wins. A tab without an editor shows as
    // "(unread)".
    texts: () =>
      Object.fromEntries(
        tabs.groups
          .allTabs()
          .map(({ tab }) => [
            tab.title + (tab.dirty ? '*' : ''),
            tabs.sessions.getEditor(tab.id)?.getDoc() ?? '(unread)',
          ]),
      ),
    type(text) {
      // Needs an active tab with an editor, and throws otherwise.
      const { view } = tabs.sessions.getEditor(tabs.groups.activeTab!.id)!;
      // One transaction for each character, marked as typing, so the editor's extensions see input
      // as from a keyboard. The state is read anew each time, because every insertion moves the
      // cursor.
      for (const character of text) view.dispatch(view.state.replaceSelection(character), { userEvent: 'input.type' });
    },
    close,
  };
}
