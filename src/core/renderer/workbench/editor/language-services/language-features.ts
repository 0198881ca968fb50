/*
 * Wires the language features of code editors together and exposes them to the workbench. The
 * constructor makes one request object and hands it to each feature, so they share its state and
 * end with it. `extensionsFor` collects what one tab's editor needs, while the menu and the keys
 * lead to the same methods for renaming, code actions and formatting. When servers are replaced,
 * the reset generators clear what was learned from the old ones in steps that the caller drives.
 * `dispose` ends the requests first and then the features that have something to release.
 */
import './language-services.css';
import type { Extension } from '@codemirror/state';
import { EditorView, keymap } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { hasLinterFixes } from '#core/shared/lsp/capabilities.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { MenuEntry } from '../../../ui/menus/context-menu.ts';
import type {
  CodeContext,
  CodeDecorations,
  CodeFormatting,
  LanguageRequest,
  RequestOptions,
} from '../code/contract.ts';
import { readLspDiagnosticsAt } from '../diagnostics/diagnostic-query.ts';
import { RefactorCodeActions } from '../refactoring/actions/refactor-code-actions.ts';
import { LanguageDocumentSymbols } from '../symbols/symbol-requests.ts';
import { automaticRequests } from './automatic-requests.ts';
import { codeActionLightbulb } from './code-action-lightbulb.ts';
import { LanguageCompletion } from './completion/completion-source.ts';
import { LanguageDecorationsAdapter } from './decorations/decorations-adapter.ts';
import type { LanguageDocumentSync } from './document-sync.ts';
import { WorkbenchFormattingAdapter } from './formatting/formatting-adapter.ts';
import { LanguageHover } from './hover/language-hover.ts';
import { LanguageRequests } from './language-requests.ts';
import type { CodeLensHost } from './lenses/lens-host.ts';
import { markOpenTexts } from './open-texts.ts';
import { SymbolRename } from './rename-symbol.ts';
import { SignatureHelp } from './signature-help.ts';

/** Makes code editors clients of the language servers. Every feature here asks through `requests`. */
export class LanguageFeatureController {
  /**
   * Shared by all features, so resetting or disposing it here affects each of them.
   */
  readonly requests: LanguageRequests;
  readonly documentSymbolProjection: LanguageDocumentSymbols;
  readonly actions: RefactorCodeActions;
  readonly formatting: CodeFormatting;
  readonly decorations: CodeDecorations;
  readonly #context: CodeContext;
  readonly #completion: LanguageCompletion;
  readonly #signatures: SignatureHelp;
  readonly #hover: LanguageHover;
  readonly #rename: SymbolRename;

  constructor(context: CodeContext, sync: LanguageDocumentSync, codeLens: CodeLensHost) {
    // Has to exist before the features, as they take it in their constructors.
    const requests = new LanguageRequests(context, sync);
    this.#context = context;
    this.requests = requests;
    this.#completion = new LanguageCompletion(context, requests, (tabId) => sync.languageOf(tabId));
    this.#signatures = new SignatureHelp(context, requests);
    this.#hover = new LanguageHover(context, requests);
    this.#rename = new SymbolRename(context, requests, sync);
    this.documentSymbolProjection = new LanguageDocumentSymbols({
      resolve: context.resolve,
      // Read at each call through a function, since a plain value would be fixed at the moment of
      // construction.
      disposed: () => requests.isDisposed,
      documentContext: (tabId) => requests.documentContext(tabId),
      request: (document, params, options) => requests.request(document, params, options),
    });
    this.actions = new RefactorCodeActions({
      presentation: {
        resolve(tabId) {
          const target = context.resolve(tabId);
          // Where the tab has no open target, the empty result is passed on as it is.
          return target && { filePath: target.filePath, editor: target.handle };
        },
        notify: context.notify,
        showContextMenu: context.showContextMenu,
        markTexts: () => markOpenTexts(context),
        applyWorkspaceEdit: (edit, label, madeFor) =>
          context.reviewWorkspaceEdit(edit, { label, source: 'code-action', madeFor }),
        aiMenuItems: (filePath, line) => context.aiMenuItems?.(filePath, line) ?? [],
        // A getter, so that the context is asked at each use; a copied value would miss an entry
        // that is set later.
        get createAssistantEntry() {
          return context.createAssistantEntry;
        },
      },
      documentContext: (tabId) => requests.documentContext(tabId),
      // The list of servers is fetched anew for each question, so one that starts later is taken
      // into account.
      hasLinterFixes: (filePath) => hasLinterFixes(context.languageServers(), filePath),
      request: (document, params, options) => requests.request(document, params, options),
      // Goes through the method above the rename feature, so the code actions, the F2 key and the
      // menu start a rename in the same way.
      renameInline: (tabId) => this.renameSymbol(tabId),
      diagnosticsAt: readLspDiagnosticsAt,
      lightbulb: (options) => codeActionLightbulb(options, context.clock),
    });
    this.formatting = new WorkbenchFormattingAdapter(context, requests);
    // The decorations get their own requester, made for requests that no user asked for, while the
    // features above use `requests` directly.
    this.decorations = new LanguageDecorationsAdapter(context, automaticRequests(context, requests, sync), codeLens);
  }

  extensionsFor(tabId: string): Extension {
    // A key handler must say at once whether it took the key, but the work is asynchronous. So it
    // answers true, which keeps the key from other handlers, and a later failure is shown as a
    // notice.
    const start = (work: Promise<unknown>): boolean => {
      work.catch((error: unknown) => this.#context.notify(failureText(error), true));
      return true;
    };
    // Order matters to CodeMirror: of extensions with equal precedence the earlier one goes first.
    // A key that a feature binds itself is therefore offered to that feature before the key map at
    // the end.
    return [
      this.#signatures.extensionsFor(tabId),
      this.decorations.extensionsFor(tabId),
      this.actions.extensionsFor(tabId),
      this.#completion.extensionsFor(tabId),
      this.#hover.extensionsFor(tabId),
      EditorView.updateListener.of(({ docChanged }) => {
        // Moving the cursor or scrolling also triggers an update, but only a changed text makes
        // the debugger's hover outdated.
        if (docChanged) this.#context.debugging?.invalidateHover?.();
      }),
      keymap.of([
        { key: 'Mod-.', run: ({ state }) => start(this.showCodeActions(tabId, state.selection.main.head)) },
        { key: 'F2', run: () => start(this.renameSymbol(tabId)) },
        { key: 'Shift-Alt-f', run: () => start(this.formatDocument(tabId)) },
      ]),
    ];
  }

  /** What changes the code at a place, for the editor's menu. */
  editingMenuItems(tabId: string, offset: number): MenuEntry[] {
    // The keys serve twice, as the command's name for `runBackground` and as the end of its
    // translation key, and their order is the order of the menu. A new entry thus needs a text
    // under `commands.` as well.
    const actions = {
      'rename-symbol': () => this.renameSymbol(tabId),
      'quick-fix': () => this.showCodeActions(tabId, offset),
      // Takes no offset, unlike the quick fix, which is asked for at the place the menu was opened
      // on.
      refactor: () => this.actions.show(tabId, 'refactor'),
      'organize-imports': () => this.actions.organizeImports(tabId),
      'format-document': () => this.formatDocument(tabId),
    };
    return (Object.keys(actions) as (keyof typeof actions)[]).map((command) => ({
      label: t(`commands.${command}`),
      // The function itself is handed over, not its promise, so nothing starts until the entry is
      // chosen.
      action: () => this.#context.runBackground(command, actions[command]),
    }));
  }

  documentContext(tabId: string): LspDocument | null {
    return this.requests.documentContext(tabId);
  }

  request(document: LspDocument, params: LanguageRequest, options?: RequestOptions): Promise<unknown> {
    return this.requests.request(document, params, options);
  }

  /** The server's answer as it came; null without one, and when the tab's text has changed since. */
  documentSymbolAnswer(tabId: string, quiet = false): Promise<unknown> {
    return this.documentSymbolProjection.answer(tabId, quiet);
  }

  showCodeActions(tabId: string, offset: number): Promise<void> {
    return this.actions.show(tabId, 'quickfix', offset);
  }

  renameSymbol(tabId: string): Promise<void> {
    return this.#rename.run(tabId);
  }

  formatDocument(tabId: string): Promise<boolean> {
    // Called without the silent option that saving uses, so a repeated failure is told each time.
    return this.formatting.formatDocument(tabId);
  }

  /** All servers are new. Everything is void after the first step. */
  *resetSteps(): Steps {
    // As in any generator, nothing runs until the caller asks for the first step. These two resets
    // then happen together, with no pause in which one would be done and the other not.
    this.requests.resetUnsupportedMethods();
    this.formatting.reset();
    yield* this.decorations.resetSteps();
  }

  /** The servers of some files are new. */
  *resetForSteps(filePaths: Iterable<string>, tabIds: Iterable<string>): Steps {
    // What the servers were found not to support is forgotten before the tabs are reset, so it is
    // cleared by the time their turn comes.
    yield* this.requests.resetUnsupportedMethodsSteps(filePaths);
    for (const tabId of tabIds) {
      this.formatting.resetFor([tabId]);
      // Hands control back after each tab, so that many open tabs don't hold up the window in one
      // go.
      yield;
    }
  }

  dispose(): void {
    // Goes first, so that `isDisposed`, which the document symbols ask for, can already tell the
    // end while the others are being closed.
    this.requests.dispose();
    this.documentSymbolProjection.dispose();
    this.formatting.dispose();
    this.decorations.dispose();
  }
}
