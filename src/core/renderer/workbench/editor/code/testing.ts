/*
 * Builds a test window for the code features: a language host that logs each message and keeps
 * document copies, and a real `CodeWorkbenchController` whose ports read from in-memory maps of
 * tabs, editors and disk. Opening a document registers its tab, makes a real editor and tells the
 * controller, whose calls then reach the host. The other way, a test sets `answers` and `started`
 * to script replies, or calls the stored listeners to speak as a server. Time stands still until
 * the test clock is advanced, so what waits for a pause runs only then.
 */
import { onTestFinished } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import {
  LSP_NEEDS_DOCUMENT,
  type LspAnswer,
  type LspDiagnostic,
  type LspRequestParams,
} from '#contracts/shared/lsp/records.ts';
import type { LspMethod } from '#contracts/shared/lsp/methods.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { pathComparison } from '#core/shared/platform/path-comparison.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import type { NoticeAction } from '../../../ui/statusbar/notices.ts';
import type { DiskState } from '../../tabs/contract.ts';
import type { EditorHandle } from '../contract.ts';
import type { ReviewOptions, ReviewOutcome } from '../refactoring/contract.ts';
import { openTestEditor } from '../testing.ts';
import { CodeWorkbenchController } from './code-workbench.ts';
import type { CodeNeighbours, CodeTab, LanguageHost } from './contract.ts';

export function range(line: number, character: number, endCharacter: number, endLine = line): LspRange {
  return { start: { line, character }, end: { line: endLine, character: endCharacter } };
}

export function answered<Value>(value: Value): LspAnswer<Value> {
  return { ok: true, value };
}

/**
 * Takes the callback's type from the host's own subscribing method, so that the fields below
 * follow the contract when it changes.
 */
type Listener<Name extends keyof LanguageHost> = LanguageHost[Name] extends (listener: infer Told) => unknown
  ? Told
  : never;

/** Every editor asks for these by itself. They are listed only for a test that scripts their answer. */
const DRAWING_METHOD = /inlayHint|semanticTokens|codeLens|document(?:Color|Link|Highlight|Symbol)|foldingRange/;

/** A host whose one server keeps a copy of every document, as the real one does. */
export class ScriptedLanguageHost {
  /** The server's copies. */
  readonly texts = new Map<string, string>();
  /** Every message, such as "open /w/a.ts". */
  readonly log: string[] = [];
  /**
   * Leaves out drawing requests unless an answer for their method was set before they came;
   * otherwise their number would depend on what the editor draws.
   */
  readonly requests: LspRequestParams[] = [];
  /**
   * A method without an entry, or whose function gives nothing, is answered with a successful
   * null.
   */
  readonly answers: { [Method in LspMethod]?: (params: LspRequestParams) => LspAnswer | Promise<LspAnswer> } = {};
  /** Answers wait for this, as for a server that starts; a failure refuses whole texts. */
  started: Promise<LspAnswer<null>> | undefined;
  /**
   * Until the controller subscribes, this and the next two fields do nothing. Subscribing puts the
   * controller's listener here, and a test calls it to send what a server would.
   */
  publish: Listener<'onLspDiagnostics'> = () => undefined;
  progress: Listener<'onLspInstallProgress'> = () => undefined;
  askForEdit: Listener<'onLspApplyEdit'> = () => undefined;

  readonly api: LanguageHost = {
    platform: 'linux',
    devQualityFacts: async () => ({ applicability: 'inapplicable' }),
    devQualityFormat: () => Promise.reject(new Error('Prettier is not there')),
    allowProjectCode: async () => void this.log.push('allow project code'),
    lspOpen: ({ filePath, text }) => this.#take('open', filePath, text),
    lspChange: ({ filePath, text }) => this.#take('change', filePath, text),
    // An edit applies only to a copy of the length it was made for. With "abcdef" held, base
    // length 6 and "X" for 2 to 4, the copy becomes "abXef". With another length, or no copy at
    // all, the copy stays as it is and the answer asks for the whole text. The edit is logged in
    // either case.
    lspChangeEdit: async ({ filePath, text, baseLength, start, end }) => {
      this.log.push(`edit ${filePath} ${start}-${end} ${text}`);
      const held = this.texts.get(filePath);
      if (held?.length !== baseLength) return answered({ resync: true });
      this.texts.set(filePath, held.slice(0, start) + text + held.slice(end));
      return answered({ resync: false });
    },
    lspSave: async (filePath) => void this.log.push(`save ${filePath}`),
    lspClose: async (filePath) => {
      this.log.push(`close ${filePath}`);
      this.texts.delete(filePath);
    },
    // A restarted server holds no documents, so a later request that says its document is
    // unchanged is refused until the text is sent again.
    lspRestart: async () => {
      this.log.push('restart');
      this.texts.clear();
    },
    lspRequest: async (params) => {
      const { filePath, text } = params.document;
      if (!DRAWING_METHOD.test(params.method) || params.method in this.answers) this.requests.push(params);
      // A request either brings the text, which replaces the copy, or relies on the copy held. The
      // latter fails without one, except for a request that names `files` in its extras.
      if (!params.documentUnchanged) {
        this.texts.set(filePath, text);
      } else if (!this.texts.has(filePath) && !params.extra?.['files']) {
        return { ok: false, error: 'not held', code: LSP_NEEDS_DOCUMENT };
      }
      // Only the waiting counts here: unlike in `#take`, a failed start does not become the answer
      // of the request.
      if (this.started) await this.started;
      return this.answers[params.method]?.(params) ?? answered(null);
    },
    lspCancel: () => undefined,
    lspApplyEditResult: (requestId, applied) => void this.log.push(`applied ${requestId} ${applied}`),
    // There is room for one listener of each kind: a later subscription replaces the earlier one,
    // and the function returned for unsubscribing changes nothing.
    onLspDiagnostics: (listener) => ((this.publish = listener), () => undefined),
    onLspInstallProgress: (listener) => ((this.progress = listener), () => undefined),
    onLspApplyEdit: (listener) => ((this.askForEdit = listener), () => undefined),
    rename: async (oldPath, newPath) => void this.log.push(`rename ${oldPath} ${newPath}`),
    readDir: () => Promise.reject(new Error('no folders here')),
    statFile: async () => null,
  };

  async #take(name: string, filePath: string, text: string): Promise<LspAnswer<null>> {
    this.log.push(`${name} ${filePath}`);
    // The host has the text before its servers do.
    this.texts.set(filePath, text);
    // The copy is dropped again after a failed start, so that requests relying on it are told that
    // the document is not held.
    const answer = this.started ? await this.started : answered(null);
    if (!answer.ok) this.texts.delete(filePath);
    return answer;
  }
}

export interface TestCodeOptions extends CodeNeighbours {
  readonly settings?: Partial<SettingsSnapshot>;
  readonly folders?: readonly string[];
}

/** A window's code features with real editors, a scripted host and a test clock. */
export async function openTestCode({ settings, folders = ['/w'], ...neighbours }: TestCodeOptions = {}) {
  // Notices are compared and looked up by their text, so the language has to be fixed before any
  // is made.
  setLanguage('en');
  const host = new ScriptedLanguageHost();
  const clock = createTestClock();
  const tabs = new Map<string, { id: string; kind: string; filePath: string } & Pick<CodeTab, 'dirty' | 'diskState'>>();
  const editors = new Map<string, EditorHandle>();
  const disk = new Map<string, string>();
  const notices: string[] = [];
  // Keyed by the message: a second offer with the same text takes the place of the first, and
  // withdrawing either removes the entry.
  const offers = new Map<string, NoticeAction | undefined>();
  const reviews: { edit: unknown; options: ReviewOptions }[] = [];
  // An object, so that a test can set another outcome after the window was opened; `review` reads
  // it at each call.
  const review = { outcome: 'applied' as ReviewOutcome };
  // The one session receipt that counts as current. A test can hand `close` any other value to
  // play a session that is over.
  const receipt = Symbol('current');
  const hub = new CodeWorkbenchController({
    ...neighbours,
    host: host.api,
    clock,
    paths: pathComparison('linux'),
    refactoring: {
      async review(edit, options) {
        reviews.push({ edit, options });
        return review.outcome;
      },
      undoLatest: async () => undefined,
    },
    settings: () => ({ ...DEFAULT_SETTINGS, ...settings }),
    languageServers: () => settings?.languageServers ?? DEFAULT_SETTINGS.languageServers,
    workspaceFolders: () => folders,
    findTab: (tabId) => tabs.get(tabId),
    allTabs: () => [...tabs.values()],
    // The tab added last counts as active, as a map keeps the order of insertion; focusing an
    // earlier editor does not change that.
    activeTab: () => [...tabs.values()].at(-1),
    editor: (tabId) => editors.get(tabId),
    editorsForFile: (path) => [...editors].flatMap(([id, editor]) => (tabs.get(id)?.filePath === path ? [editor] : [])),
    editorSessionCurrent: (_tabId, given) => given === receipt,
    // A file that is already open gives its tab's id. Otherwise a new tab shows the text from
    // `disk`, or an empty one when the path is not there.
    openFile: async (path) =>
      [...tabs.values()].find(({ filePath }) => filePath === path)?.id ?? open(path, disk.get(path) ?? '').tabId,
    readText: async (path) => disk.get(path) ?? null,
    saveTab: async (tabId) => disk.set(tabs.get(tabId)!.filePath, editors.get(tabId)!.getDoc()),
    editorServices: { declaredLanguage: () => undefined },
    loadUnsaved: async () => undefined,
    fileMoved: () => undefined,
    showContextMenu: () => undefined,
    notify: (message) => notices.push(message),
    offer(message, action) {
      notices.push(message);
      offers.set(message, action);
      // Withdrawing removes the offer only; `notices` keeps the message as a record of what was
      // told.
      return () => offers.delete(message);
    },
    // Starts at once and waits for nothing, so a test has to let the work finish, for example with
    // `rest`.
    runBackground: (_label, operation) => void operation(),
    updateStatus: () => undefined,
  });
  hub.start();
  // Vitest accepts this only while a test runs, so `openTestCode` must be called from within one.
  onTestFinished(() => hub.dispose());

  let count = 0;
  function open(filePath: string, doc: string, largeFile = false) {
    const tabId = `tab-${++count}`;
    // The tab comes before the editor, and the editor is stored before `documentOpened`, so that
    // the controller finds both through its ports when it is told.
    tabs.set(tabId, { id: tabId, kind: 'file', filePath });
    const editor = openTestEditor({
      doc,
      largeFile,
      fileName: filePath,
      languageExtensions: [...hub.editorExtensions(tabId, largeFile), hub.breakpointGutter(tabId)],
      onDocChanged() {
        Object.assign(tabs.get(tabId)!, { dirty: true });
        hub.documentChanged(tabId);
      },
    });
    editors.set(tabId, editor);
    editor.view.dispatch({ selection: { anchor: doc.length } });
    editor.focus();
    hub.documentOpened(tabId);
    return Object.assign(editor, { tabId });
  }
  function close({ tabId }: { readonly tabId: string }, given = receipt): void {
    // Told first, while the tab and its editor can still be looked up.
    hub.documentClosed(tabId, tabs.get(tabId)?.filePath, given);
    tabs.delete(tabId);
    editors.delete(tabId);
  }
  /** As when the file is renamed: its editor stays. */
  function move({ tabId }: { readonly tabId: string }, filePath: string): void {
    const tab = tabs.get(tabId)!;
    // The old path is closed while the tab still bears it; the new one is then opened under the
    // same tab id.
    hub.documentClosed(tabId, tab.filePath, receipt);
    tab.filePath = filePath;
    hub.documentOpened(tabId);
  }
  function setDiskState({ tabId }: { readonly tabId: string }, diskState: DiskState): void {
    Object.assign(tabs.get(tabId)!, { diskState });
    hub.documentOpened(tabId);
  }
  const publish = (filePath: string, diagnostics: readonly LspDiagnostic[], serverId = 'ts'): void =>
    host.publish({ filePath, serverId, diagnostics });
  /** Lets the typing pause, and every answer arrive. */
  const rest = (): Promise<void> => clock.advance(1000);
  return {
    hub,
    ...(await hub.services()),
    host,
    clock,
    disk,
    notices,
    /** The notices that offer something and still stand. */
    offers,
    reviews,
    review,
    open,
    close,
    move,
    setDiskState,
    publish,
    rest,
  };
}
