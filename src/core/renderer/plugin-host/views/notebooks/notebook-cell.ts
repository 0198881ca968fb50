/*
 * Builds the element of a notebook cell and its buttons, and keeps the cell's text as the user
 * edits it. A cell starts as plain text in a `pre`; `show` or `focus` replaces that with a
 * CodeMirror editor, whose language is added once it has loaded. Each change of the text makes a
 * new cell record before the owner is told through the ports, so the owner can read the current
 * `cell` in that call. The owner also carries out adding and removing, as the buttons just report
 * the click.
 */
import { StateEffect } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { PluginNotebookCell } from '#contracts/plugin-api/views/notebook-model.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../../ui/kit/element.ts';
import { kitButton, type KitButtonContent, setKitButtonContent } from '../../../ui/kit/kit-button.ts';
import { liveLabel } from '../../../ui/kit/live-label.ts';
import { loadEmbeddedLanguage, smallEditorExtensions } from '../surface/editor-extensions.ts';

export interface NotebookCellPorts {
  edited(): void;
  addBelow(): void;
  remove(): void;
}

export function notebookButton(
  content: Omit<KitButtonContent, 'label'>,
  name: 'notebookAdd' | 'notebookShowText' | 'notebookAddBelow' | 'notebookRemove',
  onClick: () => void,
): HTMLButtonElement {
  // The label starts empty because the callback given to `liveLabel` writes the translated text,
  // together with the same icon or other content.
  const button = kitButton({ ...content, label: '', onClick });
  return liveLabel(button, () => setKitButtonContent(button, { ...content, label: t(`pluginTabs.${name}`) }));
}

/** One cell of a notebook. Until it comes near the screen it has no editor, so a long notebook opens at once. */
export class NotebookCellView {
  readonly element: HTMLElement;
  readonly #ports: NotebookCellPorts;
  readonly #body: HTMLElement;
  /**
   * Replaced by a fresh copy on an edit, not changed in place, so a record read earlier keeps its
   * old text.
   */
  #cell: PluginNotebookCell;
  #editor: EditorView | undefined;

  constructor(cell: PluginNotebookCell, ports: NotebookCellPorts) {
    this.#cell = cell;
    this.#ports = ports;
    this.#body = element('div', { class: 'notebook-cell-text' }, element('pre', {}, cell.source));
    this.element = element(
      'div',
      { class: 'notebook-cell', role: 'group' },
      this.#body,
      element(
        'div',
        { class: 'notebook-cell-actions' },
        notebookButton({ icon: 'add' }, 'notebookAddBelow', () => ports.addBelow()),
        notebookButton({ icon: 'trash' }, 'notebookRemove', () => ports.remove()),
      ),
    );
  }

  get cell(): PluginNotebookCell {
    return this.#cell;
  }

  number(position: number): void {
    liveLabel(this.element, (cell) => (cell.ariaLabel = t('pluginTabs.notebookCell', { number: position })));
  }

  /** Makes the editor, if there is none yet. */
  show(): void {
    if (this.#editor) return;
    const editor = new EditorView({
      doc: this.#cell.source,
      extensions: [
        smallEditorExtensions(),
        EditorView.lineWrapping,
        EditorView.updateListener.of(({ docChanged, state }) => {
          // The listener also hears of updates that leave the text alone, such as a moved cursor;
          // those must not count as edits.
          if (!docChanged) return;
          this.#cell = { ...this.#cell, source: state.doc.toString() };
          this.#ports.edited();
        }),
      ],
    });
    this.#editor = editor;
    liveLabel(editor.contentDOM, (text) => (text.ariaLabel = t('pluginTabs.notebookCellText')));
    this.#body.replaceChildren(editor.dom);
    // The editor is usable before its language arrives. By then the cell may have been disposed,
    // hence the comparison with the current editor. A failed load leaves plain text and a warning.
    loadEmbeddedLanguage(this.#cell.language ?? 'plain').then(
      (language) =>
        language && this.#editor === editor && editor.dispatch({ effects: StateEffect.appendConfig.of(language) }),
      (error: unknown) => console.warn('[notebooks] language not loaded:', error),
    );
  }

  focus(): void {
    // A cell that has not come near the screen has no editor to focus yet.
    this.show();
    this.#editor?.focus();
  }

  dispose(): void {
    this.#editor?.destroy();
    // Clearing the field also keeps a language that loads late from being sent to the destroyed
    // editor.
    this.#editor = undefined;
    this.element.remove();
  }
}
