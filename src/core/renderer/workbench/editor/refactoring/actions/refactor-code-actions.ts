/*
 * Turns what language servers and assistants offer at a place into menus, a light bulb and direct
 * commands, and carries out what is chosen. Each offered action stays with the place and the route
 * that it was asked by, since running it needs both. Menus gather offers from one or two routes,
 * while the commands for one refactoring pick the first enabled match themselves. Answers arrive
 * late, so the editor, and for menus also its text and selection, is noted before the wait and
 * compared after it.
 */
import type { Extension } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import { COMMAND_LABEL_KEYS } from '#core/shared/settings/commands.ts';
import { isTyping } from '../../../../ui/kit/keyboard.ts';
import type { MenuCommand, MenuEntry } from '../../../../ui/menus/context-menu.ts';
import { markText } from '../../base/text/text-marks.ts';
import { messageOf } from '../written-edits.ts';
import { CodeActionRequests, type ActionPlace, type OfferedActions } from './code-action-requests.ts';
import type { CodeAction, CodeActionMenuKind, CodeActionRoute } from './contract.ts';
import { extractedNameSpan } from './extracted-name.ts';
import { GROUPS, KINDS, matchesRefactoring, refactoringGroup, type DedicatedRefactoring } from './refactorings.ts';

interface Point {
  readonly x: number;
  readonly y: number;
}

/** An action, with the server that it came from. */
interface Offer {
  readonly action: CodeAction;
  readonly place: ActionPlace;
  readonly route: CodeActionRoute;
}

/**
 * The route that each menu always asks; `#offers` adds the linter's to the fixes.
 */
const ROUTES: Readonly<Record<CodeActionMenuKind, CodeActionRoute>> = {
  quickfix: 'code-actions',
  refactor: 'refactor',
  source: 'organize-imports',
};

/** How often a command asks anew because somebody typed before the server had answered. */
const MOST_ASKS = 5;

/** From the editor's corner, for a menu whose cursor is out of view. */
const MENU_INSET_PX = 40;

/** The light bulb, the menus of fixes and refactorings, and the commands that choose a refactoring by themselves. */
export class RefactorCodeActions extends CodeActionRequests {
  extensionsFor(tabId: string): Extension {
    // Disabled actions don't light the bulb, though the menu still lists them. The requests are
    // quiet, as the bulb asks without a command from the person.
    const hasEnabled = async (place: ActionPlace | null, kind: CodeActionMenuKind): Promise<boolean> => {
      const offers = await this.#offers(place, kind, true);
      return offers.some(({ action }) => !action.disabled);
    };
    const assistantAvailable = (view: EditorView): boolean => this.#aiEntries(tabId, view).some((one) => one !== 'sep');
    return this.ports.lightbulb({
      createAssistantEntry: this.ports.presentation.createAssistantEntry,
      assistantAvailable,
      query: async (view) => {
        // One place serves both questions, so that fixes and refactorings are told for the same
        // text.
        const place = await this.place(tabId);
        const [fix, refactor] = await Promise.all([hasEnabled(place, 'quickfix'), hasEnabled(place, 'refactor')]);
        return { fix, refactor, ai: assistantAvailable(view), view };
      },
      show: (view, kind) => {
        if (kind === 'ai') this.showAi(tabId, view);
        else this.#inBackground(this.show(tabId, kind === 'fix' ? 'quickfix' : 'refactor'));
      },
    });
  }

  /**
   * Opens the menu of the actions at `offset` or the selection: at a point of the window, or else at the cursor. Among the
   * fixes stand the refactorings of what is selected, and those of a place where nothing is to fix.
   */
  async show(tabId: string, kind: CodeActionMenuKind, offset?: number, at?: Point): Promise<void> {
    const view = this.#viewOf(tabId);
    if (!view) return;
    // Taken before the first wait: what is typed during any later one makes it false.
    const isCurrent = this.#current(tabId, view);
    const { main } = view.state.selection;
    // A selection wins over `offset`. With 3 to 8 selected and an offset of 12 the span is 3 to 8;
    // with a bare cursor at 3 it is 12 to 12.
    const span = offset === undefined || !main.empty ? main : { from: offset, to: offset };
    const place = await this.place(tabId, span);
    const offers = await this.#offers(place, kind);
    const hasRefactorings = kind === 'quickfix' && (offers.length === 0 || !view.state.selection.main.empty);
    // Waits for the fixes, because their number helps to decide whether refactorings are asked for
    // at all.
    const refactorings = hasRefactorings && isCurrent() ? await this.#offers(place, 'refactor') : [];
    if (!isCurrent()) return;
    const entryOf = ({ action, place: asked, route }: Offer): MenuCommand => ({
      label: `${route === 'refactor' ? '◇' : '\u{1F4A1}'} ${action.title}`,
      disabled: Boolean(action.disabled),
      title: action.disabled?.reason,
      // The text can change while the menu is open, so the check is made again at the click. The
      // action runs with the place that it was offered for, not with a new one.
      action: () => {
        if (isCurrent()) this.#inBackground(this.run(tabId, asked, action, route));
      },
    });
    const entries: MenuEntry[] = kind === 'refactor' ? grouped(offers, entryOf) : offers.map(entryOf);
    entries.push(...grouped(refactorings, entryOf));
    const ofAssistants = this.#aiEntries(tabId, view);
    if (ofAssistants.length > 0) entries.push({ label: t('ai.menu'), submenu: guarded(ofAssistants, isCurrent) });
    if (entries.length > 0) this.#openMenu(view, entries, at);
    else this.ports.presentation.notify(t('language.noCodeActions'));
  }

  /**
   * Shows nothing, and says nothing, where no assistant has an entry.
   */
  showAi(tabId: string, view: EditorView): void {
    const entries = guarded(this.#aiEntries(tabId, view), this.#current(tabId, view));
    if (entries.length > 0) this.#openMenu(view, entries);
  }

  /** Carries out one refactoring without a menu. What it extracted is offered for renaming. */
  async dedicated(tabId: string, command: DedicatedRefactoring): Promise<void> {
    const { presentation } = this.ports;
    const editor = presentation.resolve(tabId)?.editor;
    const context = this.ports.documentContext(tabId);
    if (!editor || !context) {
      this.#tellUnavailable(command, context?.languageId ?? 'file');
      return;
    }
    const { view } = editor;
    const offer = await this.#offered(tabId, view, command);
    if (this.#viewOf(tabId) !== view) return;
    // Without a place there was no answer for a text that stayed the same, which is told apart
    // from an answer that has no match.
    if (!offer?.place) {
      presentation.notify(t('refactorPreview.typedMeanwhile', { label: t(COMMAND_LABEL_KEYS[command]) }), true);
      return;
    }
    const { place, actions } = offer;
    const action = actions.find(({ disabled }) => !disabled);
    if (!action) {
      // Where all matches are disabled, the first one's reason is told; with no match there is
      // none to add.
      this.#tellUnavailable(command, context.languageId, actions[0]?.disabled?.reason);
      return;
    }
    const applied = await this.run(tabId, place, action, 'refactor');
    // Selecting the name moves the cursor, so it is left out if the edit wasn't applied, another
    // editor is shown or `isTyping` tells of typing.
    if (!applied || !command.startsWith('extract-') || this.#viewOf(tabId) !== view || isTyping()) return;
    // Compares the text that was asked about with the present one. When `f(a + b)` becomes `const
    // x = a + b;` with `f(x)` on the next line, the span is 6 to 7, the `x` that is declared.
    const name = extractedNameSpan(place.document.text, editor.getDoc());
    if (!name) return;
    // The rename asks about the symbol at the selection, so the name has to be selected first.
    view.dispatch({ selection: { anchor: name.from, head: name.to }, scrollIntoView: true });
    await this.ports.renameInline(tabId);
  }

  /**
   * Asks for the whole text, whatever is selected, and runs the first enabled action. Success is
   * told only when `run` answers so.
   */
  async organizeImports(tabId: string): Promise<void> {
    const { presentation } = this.ports;
    const route = 'organize-imports';
    const view = this.#viewOf(tabId);
    const all = { from: 0, to: view?.state.doc.length ?? 0 };
    const { place, actions } = await this.actions(tabId, route, ['source.organizeImports'], all);
    if (this.#viewOf(tabId) !== view) return;
    const action = actions.find(({ disabled }) => !disabled);
    if (!place || !action) presentation.notify(t('language.organizeImportsUnavailable'));
    else if (await this.run(tabId, place, action, route)) presentation.notify(t('language.organizeImportsDone'));
  }

  /**
   * What is offered for a refactoring of the selection of this moment, wherever that is once the server has answered. Null
   * when somebody typed in it, or never paused.
   */
  async #offered(tabId: string, view: EditorView, command: DedicatedRefactoring): Promise<OfferedActions | null> {
    const { from, to } = view.state.selection.main;
    // `from` and `to` stay offsets in the text of this moment; the mark tells what has changed
    // since, for each new round.
    const text = markText(view);
    for (let asks = 0; asks < MOST_ASKS && this.#viewOf(tabId) === view; asks++) {
      const changes = text.changesSince();
      // `touchesRange` answers true, false or "cover", so anything but false means that the
      // selection itself was edited.
      if (!changes.empty && changes.touchesRange(from, to) !== false) return null;
      // Typing elsewhere only shifts the span: after 4 characters inserted at 2, a selection of 10
      // to 15 is asked for as 14 to 19.
      const span = { from: changes.mapPos(from), to: changes.mapPos(to) };
      // The exact kind goes first. The general one follows for servers whose actions are
      // recognized by their title.
      for (const kind of [KINDS[command], 'refactor']) {
        const { place, actions } = await this.actions(tabId, 'refactor', [kind], span);
        // Leaves only the inner loop: the next round maps the span anew and starts again with the
        // exact kind.
        if (!place?.isCurrent()) break;
        const matching = actions.filter((action) => matchesRefactoring(action, command));
        // After the general kind even an empty list is an answer, so that the caller can say that
        // nothing is offered.
        if (matching.length > 0 || kind === 'refactor') return { place, actions: matching };
      }
    }
    return null;
  }

  /** What all servers offer that are asked for this menu. */
  async #offers(place: ActionPlace | null, kind: CodeActionMenuKind, quiet = false): Promise<Offer[]> {
    if (!place) return [];
    const asksLinter = kind === 'quickfix' && this.ports.hasLinterFixes(place.document.filePath);
    const routes: readonly CodeActionRoute[] = asksLinter ? [ROUTES[kind], 'lint'] : [ROUTES[kind]];
    const asked = routes.map(async (route) => {
      const actions = await this.actionsAt(place, route, [kind], quiet);
      return actions.map((action) => ({ action, place, route }));
    });
    // Keeps the order of the routes, so the linter's fixes come last whichever answers first. One
    // rejected request rejects the whole.
    return (await Promise.all(asked)).flat();
  }

  #viewOf(tabId: string): EditorView | undefined {
    return this.ports.presentation.resolve(tabId)?.editor.view;
  }

  /** Tells whether the tab still shows this editor, with the text and the selection of this moment. */
  #current(tabId: string, view: EditorView): () => boolean {
    // A document is immutable in CodeMirror, so comparing the object notices each edit, even one
    // that was typed and taken back.
    const { doc, selection } = view.state;
    return () => this.#viewOf(tabId) === view && view.state.doc === doc && view.state.selection.eq(selection);
  }

  #aiEntries(tabId: string, { state }: EditorView): readonly MenuEntry[] {
    const { presentation } = this.ports;
    const filePath = presentation.resolve(tabId)?.filePath;
    const line = state.doc.lineAt(state.selection.main.head).number - 1;
    return (filePath === undefined ? undefined : presentation.aiMenuItems?.(filePath, line)) ?? [];
  }

  #openMenu(view: EditorView, entries: readonly MenuEntry[], at?: Point): void {
    const cursor = view.coordsAtPos(view.state.selection.main.head);
    const { left, top } = view.dom.getBoundingClientRect();
    const inset = { x: left + MENU_INSET_PX, y: top + MENU_INSET_PX };
    // A given point wins, then the lower end of the cursor. `coordsAtPos` is null for a cursor
    // that isn't drawn; an editor with its corner at 200, 100 then gets the menu at 240, 140.
    const { x, y } = at ?? (cursor ? { x: cursor.left, y: cursor.bottom } : inset);
    this.ports.presentation.showContextMenu(x, y, entries);
  }

  #tellUnavailable(command: DedicatedRefactoring, language: string, reason?: string): void {
    const sentence = t('refactoring.unavailable', { command: t(COMMAND_LABEL_KEYS[command]), language });
    this.ports.presentation.notify(`${sentence}${reason ? ` — ${reason}` : ''} ${t('refactoring.unavailableHint')}`);
  }

  /** A click has nobody who waits for its work. */
  #inBackground(work: Promise<unknown>): void {
    work.catch((error: unknown) =>
      this.ports.presentation.notify(messageOf(error, t('refactorPreview.operationFailed')), true),
    );
  }
}

/**
 * Submenus follow the order of `GROUPS` and keep the servers' order within; empty ones are
 * dropped. `refactor.extract.function` lands in `extract`, a kind that fits no group in `other`.
 */
function grouped(offers: readonly Offer[], entryOf: (offer: Offer) => MenuCommand): MenuEntry[] {
  return GROUPS.map((group) => ({
    label: t(`refactoring.group.${group}`),
    submenu: offers.filter(({ action }) => refactoringGroup(action) === group).map(entryOf),
  })).filter(({ submenu }) => submenu.length > 0);
}

/**
 * Wraps every action, at any depth of submenus, so that it does nothing once the text or selection
 * has changed. The entries are copied, and those passed in stay as they are.
 */
function guarded(entries: readonly MenuEntry[], isCurrent: () => boolean): MenuEntry[] {
  return entries.map((entry) => {
    if (entry === 'sep') return entry;
    if ('submenu' in entry) return { ...entry, submenu: guarded(entry.submenu, isCurrent) };
    const action = (): void => {
      if (isCurrent()) entry.action();
    };
    return { ...entry, action };
  });
}
