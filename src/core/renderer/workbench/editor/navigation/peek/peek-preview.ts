/*
 * Builds the editor inside a peek and marks one target range in it. PeekPreview.create takes the
 * text from the file's open tab, or reads the file when no tab is open, and then constructs the
 * view. The constructor hands document changes to a PreviewLink, which passes the person's edits
 * on to the tab and copies the tab's changes back. Undo, redo and save act on that tab, so the
 * preview keeps no history of its own. After destroy, reveal, remeasure and focus do nothing.
 */
import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete';
import { defaultKeymap, indentWithTab, redo, undo } from '@codemirror/commands';
import { bracketMatching, indentUnit } from '@codemirror/language';
import { Compartment, EditorState, StateEffect, StateField, type Extension, type Text } from '@codemirror/state';
import {
  Decoration,
  drawSelection,
  EditorView,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
  type Command,
  type DecorationSet,
  type KeyBinding,
} from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import { EditorLanguageController } from '../../base/language-controller.ts';
import { offsetOf } from '../../base/text/positions.ts';
import type { EditorHandle, EditorServices, Span } from '../../contract.ts';
import { codeColours } from '../../highlight/colour-view.ts';
import { parseToView } from '../../highlight/parse-to-view.ts';
import { withLineFeeds } from '../../language-services/text-edit-changes.ts';
import type { PeekDocuments } from './peek-documents.ts';
import { PreviewLink } from './preview-link.ts';

export interface PeekPreviewOptions {
  readonly parent: HTMLElement;
  readonly filePath: string;
  /** The editor in which the peek stands. It lends its indentation, and its look by being around the preview. */
  readonly source: EditorView;
  readonly documents: PeekDocuments;
  readonly services: EditorServices;
  readonly close: () => void;
  readonly notify: (message: string, isError?: boolean) => void;
  /** False once the preview is no longer wanted. */
  readonly current: () => boolean;
}

/**
 * The offsets count in the document as it stands after the transaction, since the field below
 * looks them up in newDoc.
 */
const setTarget = StateEffect.define<Span>();

/**
 * Holds one target at a time: a new one replaces the decorations, and without one the old
 * decorations move along with the edits.
 */
const targetField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(current, { effects, changes, newDoc }) {
    const target = effects.findLast((effect) => effect.is(setTarget))?.value;
    if (!target) return current.map(changes);
    const { from, to } = target;
    // A line decoration has to sit at the start of its line. A target from 12 to 15 on a line that
    // starts at 10 gives the line at 10 and the mark over 12 to 15.
    const line = Decoration.line({ class: 'cm-peek-target-line' }).range(newDoc.lineAt(from).from);
    // CodeMirror refuses an empty mark, so an empty target highlights just its line. The last
    // argument lets the set sort the ranges itself.
    return Decoration.set(
      from < to ? [line, Decoration.mark({ class: 'cm-peek-target' }).range(from, to)] : line,
      true,
    );
  },
  provide: (field) => EditorView.decorations.from(field),
});

/**
 * The two do different work: readOnly makes editing commands refuse, and editable takes
 * contenteditable away. The tabindex among the content attributes keeps such a view focusable.
 */
const READ_ONLY: Extension = [EditorState.readOnly.of(true), EditorView.editable.of(false)];

/** The small editor of a peek. What is typed in it is typed in the file's own tab, which also saves and undoes. */
export class PeekPreview {
  readonly filePath: string;
  readonly view: EditorView;
  readonly #link: PreviewLink;
  #isDestroyed = false;

  /** Null when the file can't be read, or the preview is no longer wanted. */
  static async create(options: PeekPreviewOptions): Promise<PeekPreview | null> {
    const { documents, filePath, current } = options;
    const text = current() && !documents.openEditor(filePath) ? await documents.readFile(filePath) : null;
    // Asked again after the wait, because a tab may have opened during the read. Its text then
    // wins over what was read, as it can hold unsaved edits.
    const handle = documents.openEditor(filePath);
    const doc = handle?.view.state.doc ?? text;
    // Compared with null and not by truthiness, so an empty file still gets a preview.
    return doc === null || !current() ? null : new PeekPreview(options, doc, handle);
  }

  private constructor(options: PeekPreviewOptions, doc: Text | string, handle: EditorHandle | null) {
    const { filePath, documents, source, services } = options;
    // Both are filled in anew later: the language when its extensions arrive, and editable when no
    // tab can take the edits.
    const [language, editable] = [new Compartment(), new Compartment()];
    this.filePath = filePath;
    this.view = new EditorView({
      parent: options.parent,
      doc,
      extensions: [
        lineNumbers(),
        highlightActiveLineGutter(),
        drawSelection({ cursorBlinkRate: 0 }),
        bracketMatching(),
        closeBrackets(),
        EditorState.allowMultipleSelections.of(true),
        EditorState.lineSeparator.of('\n'),
        EditorView.clipboardInputFilter.of(withLineFeeds),
        EditorView.contentAttributes.of({ 'aria-label': filePath, tabindex: '0' }),
        EditorView.darkTheme.of(source.state.facet(EditorView.darkTheme)),
        EditorState.tabSize.of(source.state.tabSize),
        indentUnit.of(source.state.facet(indentUnit)),
        codeColours,
        parseToView,
        language.of([]),
        editable.of(handle?.view.state.readOnly ? READ_ONLY : []),
        targetField,
        keymap.of([...this.#keys(options.close), ...closeBracketsKeymap, ...defaultKeymap, indentWithTab]),
        EditorView.updateListener.of((update) => update.docChanged && this.#link.forward(update)),
      ],
    });
    // The link needs the view, so it comes second. The update listener above reads this field when
    // the document changes, so nothing may change the preview's text before this line.
    this.#link = new PreviewLink(this.view, {
      filePath,
      documents,
      failed: () => {
        options.notify(t('peek.openFailed', { path: filePath }), true);
        // A tab can fail to open after the peek has closed, and a destroyed view must not be
        // dispatched to.
        if (!this.#isDestroyed) this.view.dispatch({ effects: editable.reconfigure(READ_ONLY) });
      },
    });
    void new EditorLanguageController({
      services,
      largeFile: handle?.largeFile ?? false,
      current: () => !this.#isDestroyed,
      label: () => undefined,
      publish: (extensions) => this.view.dispatch({ effects: language.reconfigure(extensions) }),
    }).request(filePath);
    if (handle) this.#link.link(handle);
  }

  /**
   * Asking can also drop the link: liveTarget lets go of a tab that no longer shows the file.
   */
  get isLinked(): boolean {
    return this.#link.liveTarget() !== null;
  }

  reveal({ start, end }: LspRange): void {
    if (this.#isDestroyed) return;
    const { view } = this;
    const from = offsetOf(view.state.doc, start);
    // An end that falls before the start becomes an empty target at the start.
    const to = Math.max(from, offsetOf(view.state.doc, end));
    view.dispatch({ selection: { anchor: from }, effects: setTarget.of({ from, to }) });
    // The editor's own way to the middle would also scroll the editor around it.
    view.requestMeasure({
      // The measuring runs later, when the text may have become shorter, so the offset is clamped
      // again. With a line top of 900, a height of 200 and lines of 20, the scroll is 900 - 100 +
      // 10 = 810, which puts the middle of the line at the middle of the view.
      read: () => view.lineBlockAt(Math.min(from, view.state.doc.length)).top - view.scrollDOM.clientHeight / 2,
      write: (top) => void (view.scrollDOM.scrollTop = top + view.defaultLineHeight / 2),
    });
  }

  remeasure(): void {
    if (!this.#isDestroyed) this.view.requestMeasure();
  }

  focus(): void {
    if (!this.#isDestroyed) this.view.focus();
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    // Set first, so that late language results and failures find the preview gone. The link then
    // stops listening to the tab before the view that it writes to is destroyed.
    this.#isDestroyed = true;
    this.#link.destroy();
    this.view.destroy();
  }

  /** Always handled: else the window would save or undo in the editor around the peek. */
  #keys(close: () => void): KeyBinding[] {
    // The tab is looked up at each key press, since it may have opened or closed in the meantime.
    // Without one, undo and redo do nothing.
    const inTab = (command: Command) => (): void => {
      const target = this.#link.liveTarget();
      if (target) command(target.view);
    };
    const actions = {
      Escape: close,
      'Mod-s': () => this.#link.save(),
      'Mod-z': inTab(undo),
      'Mod-y': inTab(redo),
      'Mod-Shift-z': inTab(redo),
    };
    return Object.entries(actions).map(([key, act]) => ({
      key,
      run() {
        act();
        return true;
      },
    }));
  }
}
