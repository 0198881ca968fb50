/*
 * Holds a window's diagnostics and server state, and loads the language services on first need.
 * Editor events come in through the `document…` methods and server events through the
 * subscriptions made in `start`. Both reach the services in one of two ways: `run` loads them if
 * need be, while `#services?.` does nothing until they are there. Work that must not be lost takes
 * the first way, answers needed at once take the second. The context is one shared object that
 * `connect` extends in place.
 */
import { Compartment, type Extension } from '@codemirror/state';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspInstallProgress } from '#contracts/shared/lsp/install-progress.ts';
import type { LspApplyEditRequest } from '#contracts/shared/lsp/records.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { DiagnosticsStore } from '../../../model/diagnostics/diagnostics-store.ts';
import { isServerProvider } from '../../../model/diagnostics/file-entry.ts';
import { LanguageServerInstalls } from '../../../model/symbols/server-installs.ts';
import type { PathMove } from '../../../ui/explorer/contract.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import { markText, type EditorHandle, type NavigationMethod, type TextMark } from '../contract.ts';
import { diagnosticGutter } from '../diagnostics/diagnostic-gutter.ts';
import { FORMAT_ON_SAVE_WAIT_MS } from '../language-services/limits.ts';
import { WorkbenchReferences } from '../navigation/routes.ts';
import type { DedicatedRefactoring } from '../refactoring/actions/refactorings.ts';
import { documentPath } from '../refactoring/document-path.ts';
import { createCodeContext } from './code-context.ts';
import type { CodeServices } from './code-services.ts';
import type { CodeContext, CodeNeighbours, CodeWorkbenchPorts } from './contract.ts';
import { DiagnosticPublications, projectEditorDiagnostics } from './diagnostic-publications.ts';
import { refreshBreakpointGutters, toggleBreakpointAtCursor } from './editor-debugging.ts';
import { InstallNotices } from './install-notices.ts';
import { ProjectCodeOffers } from './project-code-offers.ts';

/**
 * The one owner of a window's code features. It holds the problems from the start; all that talks to language servers
 * is loaded with the first editor and reached through `services`.
 */
export class CodeWorkbenchController {
  readonly context: CodeContext;
  readonly diagnostics: DiagnosticsStore;
  readonly diagnosticPublications: DiagnosticPublications;
  readonly installs = new LanguageServerInstalls();
  readonly references: WorkbenchReferences;
  readonly #notices: InstallNotices;
  readonly #projectCode: ProjectCodeOffers;
  /**
   * Set as soon as loading begins, `#services` only when it is done. `restart` asks for the first,
   * synchronous callers for the second.
   */
  #loading: Promise<CodeServices> | undefined;
  #services: CodeServices | undefined;
  /** Whether a server has spoken: the host's own tools start servers too. */
  #hasHeardServers = false;
  #subscriptions: (() => void)[] | undefined;
  #disposal: Promise<void> | undefined;

  constructor(ports: CodeWorkbenchPorts) {
    // Has to come first: its `tell` is part of the context and also goes to the install notices.
    // It is handed over as a bare function, so it must work without its object.
    this.#projectCode = new ProjectCodeOffers(ports, () => this.restart());
    this.context = createCodeContext(ports, this.#projectCode.tell);
    this.diagnostics = new DiagnosticsStore(ports.paths.comparable);
    this.diagnosticPublications = new DiagnosticPublications(ports, this.diagnostics);
    this.references = new WorkbenchReferences(this.context, {
      runReferencesCommand: (...values) => this.run(({ navigation }) => navigation.runReferencesCommand(...values)),
      // A menu needs this answer at once, so it is false until the services are there; running the
      // command, above, waits for them.
      typeHierarchyAvailable: (tabId) => this.#services?.navigation.typeHierarchyAvailable(tabId) ?? false,
    });
    this.#notices = new InstallNotices(ports.notify, this.#projectCode.tell);
  }

  /** Listens to the servers, the store and the breakpoints. Answers what ends that. */
  start(): () => void {
    // A second call, or one after disposal, subscribes nothing and gets a function that does
    // nothing. `#stop` empties the list but leaves it in place, so a stopped controller does not
    // start again.
    if (this.#disposal || this.#subscriptions) return () => undefined;
    const { context, diagnostics } = this;
    const { host } = context;
    this.#subscriptions = [
      diagnostics.onPublication((filePath, cause) => projectEditorDiagnostics(context, diagnostics, filePath, cause)),
      host.onLspDiagnostics((event) => {
        this.#hasHeardServers = true;
        this.diagnosticPublications.publish(event);
      }),
      host.onLspInstallProgress((progress) => this.#installProgressed(progress)),
      host.onLspApplyEdit((request) => void this.#applyServerEdit(request)),
    ];
    // Must follow the assignment above, because `#followBreakpoints` adds to that list and does
    // nothing while there is none.
    this.#followBreakpoints(context);
    return () => this.#stop();
  }

  /** For a feature that joins the window after this one. Its gutters stand in the editors that are made from then on. */
  connect(neighbours: CodeNeighbours): void {
    // Changes the context in place, so whoever holds it sees the new neighbours. Connected before
    // `start`, a debugger is followed from there; connected after it, by the next line.
    Object.assign(this.context, neighbours);
    this.#followBreakpoints(neighbours);
  }

  services(): Promise<CodeServices> {
    // Callers that come while the import is under way share its promise, so only one set of
    // services is made.
    this.#loading ??= import('./code-services.ts').then(({ createCodeWorkbenchLanguageControllers }) => {
      // Kept before the promise settles: whoever awaited it already finds `#services` filled. The
      // controller itself serves as the models.
      this.#services = createCodeWorkbenchLanguageControllers(this.context, this);
      return this.#services;
    });
    return this.#loading;
  }

  /** Does something with the services, at once if they are loaded. A failure becomes a notice. */
  run(action: (services: CodeServices) => unknown): void {
    const attempt = async (): Promise<void> => {
      // There is no await when the services are loaded, so the action starts before `run` returns.
      // Otherwise it waits, and is dropped if the controller was disposed of meanwhile.
      const services = this.#services ?? (await this.services());
      if (!this.#disposal) await action(services);
    };
    // The action runs inside an async function, so what it throws directly arrives here as well as
    // what it rejects with.
    attempt().catch((error: unknown) => this.#report(error));
  }

  /** Does something at a place of an editor's text, which moves with what is typed until the services are loaded. */
  runAt(tabId: string, offset: number, action: (services: CodeServices, offset: number) => unknown): void {
    const view = this.context.resolve(tabId)?.handle.view;
    if (!view) return;
    // Taken now, not when the services arrive. With offset 4 and '>> ' typed at the start in
    // between, the action gets 7.
    const text = markText(view);
    this.run((services) => {
      // The mark belongs to this one view. If the tab was closed or got another editor meanwhile,
      // the place means nothing and the action is left out.
      const isThere = this.context.resolve(tabId)?.handle.view === view;
      return isThere ? action(services, text.changesSince().mapPos(offset)) : undefined;
    });
  }

  editorExtensions(tabId: string, largeFile = false): readonly Extension[] {
    const { context } = this;
    const ofServices = ({ languageFeatures, navigation, symbols }: CodeServices): Extension => [
      largeFile ? [] : languageFeatures.extensionsFor(tabId),
      navigation.extensionsFor(tabId),
      symbols.extensionsFor(tabId),
    ];
    // An editor made before the services are loaded starts with an empty slot, which is filled
    // once they arrive. That way it need not be made anew, and its text and selection stay.
    const slot = new Compartment();
    if (!this.#services) {
      // The editor is looked up at the end of the wait, as it does not exist yet while its
      // extensions are being listed; if it is gone by then, nothing happens.
      this.run((services) => context.editor(tabId)?.view.dispatch({ effects: slot.reconfigure(ofServices(services)) }));
    }
    return [
      diagnosticGutter,
      slot.of(this.#services ? ofServices(this.#services) : []),
      context.tests?.extension(tabId) ?? [],
      context.coverageGutterExtension?.() ?? [],
      context.profileGutterExtension?.() ?? [],
      context.debugging?.debugPresentationExtension() ?? [],
    ];
  }

  breakpointGutter(tabId: string): Extension {
    const { debugging, findTab } = this.context;
    // The path is asked for anew through the function, since a tab can be given to another file
    // while its gutter stays.
    return debugging?.breakpointGutterFor(() => findTab(tabId)?.filePath ?? null) ?? [];
  }

  decorateEditor(editor: EditorHandle, filePath: string): void {
    // Findings published before this editor existed come from the store here; later ones arrive
    // through the subscription in `start`.
    editor.setDiagnostics(this.diagnostics.recordsFor(filePath));
    this.refreshBreakpointGutters(filePath);
  }

  /** Also after a tab was given to another file, whose marks it then takes, and when its file went or came back. */
  documentOpened(tabId: string): void {
    const target = this.context.resolve(tabId);
    if (!target) return;
    this.decorateEditor(target.handle, target.filePath);
    this.#services?.languageFeatures.decorations.documentOpened(tabId);
    // This is what loads the services for the first editor. The line above may skip its part: the
    // sync's `opened` callback refreshes the decorations.
    this.run(({ sync }) => sync.openDocument(tabId));
  }

  documentChanged(tabId: string): void {
    // While the services load there is nothing to update, as the `openDocument` asked for in
    // `documentOpened` is still to come.
    this.#services?.sync.changeDocument(tabId);
  }

  /** Formats a document that a person saves, if that is wanted. Never fails, and holds the save only briefly. */
  prepareSave(tabId: string): Promise<void> | undefined {
    // Undefined rather than a settled promise lets a save go on in the same turn.
    if (!this.context.settings().formatOnSave) return undefined;
    const late = new AbortController();
    return new Promise((resolve) => {
      // Time and formatting race for the one `resolve`. When time wins, the signal is aborted
      // first, so that formatting does not go on behind the save.
      const cancel = this.context.clock.after(FORMAT_ON_SAVE_WAIT_MS, () => resolve(late.abort()));
      const options = { silent: true, whole: true, signal: late.signal };
      void this.services()
        .then(({ languageFeatures }) => languageFeatures.formatting.formatDocument(tabId, options))
        .catch((error: unknown) => console.warn('[lsp] formatting before a save failed:', error))
        .then(() => resolve(cancel()));
    });
  }

  documentSaved(tabId: string): void {
    this.run(({ sync }) => sync.saveDocument(tabId));
  }

  /** The servers' document and findings belong to the file: they stay as long as any editor shows it. */
  documentClosed(tabId: string, filePath: string | undefined, receipt: symbol | undefined): void {
    const { editor, editorSessionCurrent, editorsForFile } = this.context;
    const handle = editor(tabId);
    // A late close, whose receipt belongs to an earlier session of the tab, must not end what the
    // present editor uses.
    if (!handle || !receipt || !editorSessionCurrent(tabId, receipt)) return;
    const services = this.#services;
    services?.symbols.forget(tabId);
    services?.languageFeatures.decorations.forget(tabId);
    // What belongs to the tab alone goes first, whether or not other editors still show the file.
    services?.sync.cancelPendingChange(tabId);
    if (filePath === undefined) return;
    // The closing editor may still be in the list, hence the comparison. If another one remains,
    // the server's document passes on to it instead of being closed.
    if (editorsForFile(filePath).some((other) => other !== handle)) {
      services?.sync.followEditors(filePath, tabId);
      return;
    }
    // Closing leads back to `forgetFindings` through the sync's `closed` callback. Without
    // services nothing would call it, so it is done directly.
    if (services) services.sync.closeDocument(filePath);
    else this.forgetFindings(filePath);
  }

  forgetFindings(filePath: string): void {
    // Findings can still be on their way into the store; without this they could show up again
    // after it was cleared.
    this.diagnosticPublications.invalidate((path) => this.context.paths.isSame(path, filePath));
    // What tasks and plugins found stands until they look again, whatever is open.
    this.diagnostics.clearFile(filePath, isServerProvider);
  }

  navigate(tabId: string, method: NavigationMethod, offset: number): void {
    // Pass on `place`, not `offset`: only the first has moved with what was typed during loading.
    this.runAt(tabId, offset, ({ navigation }, place) => navigation.navigate(tabId, method, place));
  }

  followHyperlink(tabId: string, offset: number): void {
    this.runAt(tabId, offset, ({ navigation }, place) => navigation.followHyperlink(tabId, place));
  }

  navigationMenu(tabId: string, offset: number): readonly MenuEntry[] {
    // A menu opens at once and cannot wait, so before loading is done it has no navigation rows.
    return this.#services?.navigation.menuItems(tabId, offset) ?? [];
  }

  /** Runs only while the active tab is the editor of a file; also told where its cursor stands. */
  withActiveCodeTab(action: (tabId: string, offset: number) => void): void {
    const tab = this.context.activeTab();
    const target = tab && this.context.resolve(tab.id);
    if (target) action(tab.id, target.handle.view.state.selection.main.head);
  }

  navigateFromActive(method: NavigationMethod): void {
    this.withActiveCodeTab((tabId, offset) => this.navigate(tabId, method, offset));
  }

  peekFromActive(method: NavigationMethod): void {
    this.withActiveCodeTab((tabId, offset) =>
      this.runAt(tabId, offset, ({ navigation }, place) => navigation.peek(tabId, method, place)),
    );
  }

  /**
   * Unlike `run`, this and the next two pass a failure on to the caller and give no notice of
   * their own.
   */
  async showRefactors(tabId: string): Promise<void> {
    await (await this.services()).languageFeatures.actions.show(tabId, 'refactor');
  }

  async showSourceActions(tabId: string): Promise<void> {
    await (await this.services()).languageFeatures.actions.show(tabId, 'source');
  }

  async runRefactoring(tabId: string, command: DedicatedRefactoring): Promise<void> {
    await (await this.services()).languageFeatures.actions.dedicated(tabId, command);
  }

  undoRefactoring(): Promise<void> {
    return this.context.refactoring.undoLatest();
  }

  /** Moves files and folders together with the imports that name them. Answers whether they moved. */
  async movePaths(moves: readonly PathMove[], signal?: AbortSignal): Promise<boolean> {
    return (await this.services()).fileMoves.move(moves, signal);
  }

  toggleBreakpointAtCursor(): void {
    toggleBreakpointAtCursor(this.context);
  }

  refreshBreakpointGutters(filePath?: string): void {
    refreshBreakpointGutters(this.context, filePath);
  }

  /** The servers' settings or the window's folders changed. For another project, tasks' findings go too. */
  restart(isOtherProject = false): void {
    this.#notices.reset();
    this.#projectCode.withdraw();
    // Nothing loaded or loading, no server heard and no finding stored: a restart would load all
    // the code for nothing. One finding of a task is enough to go on, since another project has to
    // drop it.
    const isUnused = !this.#loading && !this.#hasHeardServers && this.diagnostics.fileCount === 0;
    if (!isUnused) this.run(({ resets }) => resets.restart(isOtherProject));
  }

  /** To be called once the host has restarted the Python servers of one workspace folder. */
  refreshPythonLanguageServers(workspaceRoot: string, platform: string): void {
    this.run(({ resets }) => resets.refreshPython(workspaceRoot, platform));
  }

  refreshLabels(): void {
    this.#services?.navigation.refreshLabels();
  }

  dispose(): Promise<void> {
    // Later calls get the same promise. `#dispose` runs up to its await before the field is set,
    // so the subscriptions are already gone when the first call returns.
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  async #dispose(): Promise<void> {
    const services = this.#services;
    // Both endings are begun here but awaited only at the bottom, so that the steps between them
    // happen without a pause in which events could come in.
    const endings = [services?.resets.dispose(), this.diagnosticPublications.dispose()];
    this.#stop();
    services?.languageFeatures.dispose();
    services?.symbols.dispose();
    this.context.tests?.dispose();
    services?.sync.dispose();
    // Navigation is disposed of after the sync that it was built on, and the whole waits for all
    // three endings.
    await Promise.all([...endings, services?.navigation.dispose()]);
  }

  #stop(): void {
    // `splice(0)` takes the functions out while it hands them over, so a second stop finds none
    // and nothing is unsubscribed twice.
    for (const unsubscribe of this.#subscriptions?.splice(0) ?? []) unsubscribe();
  }

  #followBreakpoints({ debugging }: CodeNeighbours): void {
    if (debugging)
      this.#subscriptions?.push(debugging.onBreakpointsChanged((path) => this.refreshBreakpointGutters(path)));
  }

  #installProgressed(progress: LspInstallProgress): void {
    this.#hasHeardServers = true;
    this.installs.accept(progress);
    // The progress is recorded in any case; the services are told only when the notices' `accept`
    // says so.
    if (!this.#notices.accept(progress)) return;
    this.#services?.sync.retryUnavailable(progress.serverId);
    this.#services?.symbols.serverInstalled(progress.serverId);
  }

  async #applyServerEdit({ requestId, edit, label, texts }: LspApplyEditRequest): Promise<void> {
    const { host, refactoring, paths } = this.context;
    const known = new Map(
      texts.map(({ uri, text }) => [paths.comparable(documentPath(uri, host.platform) ?? uri), text]),
    );
    // Three answers: undefined for a file the server did not name, null for one whose text is
    // unknown or was never sent, else a mark from which positions can be moved to the present
    // text.
    const madeFor = (path: string): TextMark | null | undefined => {
      const text = known.get(paths.comparable(path));
      return typeof text === 'string' ? (this.#services?.sync.sentText(path, text) ?? null) : text;
    };
    let isApplied = false;
    // A failed review is reported and leaves `isApplied` false, so the server still gets its
    // answer below and does not wait for ever.
    try {
      const options = { label: label || t('language.serverEdit'), source: 'server', madeFor } as const;
      const outcome = await refactoring.review(edit, options);
      isApplied = outcome === 'applied';
    } catch (error) {
      this.#report(error);
    }
    // What the server asks or sends next must meet the edited texts.
    this.#services?.sync.flushPendingChanges();
    host.lspApplyEditResult(requestId, isApplied);
  }

  #report(error: unknown): void {
    // Aborted work was ended on purpose, and after disposal there is nobody to tell.
    if (this.#disposal || (error instanceof Error && error.name === 'AbortError')) return;
    console.error('[lsp] operation failed:', error);
    this.context.notify(failureText(error), true);
  }
}
