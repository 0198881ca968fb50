import { element } from '../kit/element.ts';
import { paintFileIcon, workspaceEntryIcon } from '../kit/file-icon.ts';
import { splitName } from './paths.ts';

/** What became of a name that the person entered. An error keeps the input open. */
export type SubmitOutcome = 'done' | 'cancelled' | { readonly error: string };

export interface InlineEditRequest {
  readonly isFolder: boolean;
  readonly depth: number;
  readonly initial: string;
  readonly placeholder: string;
  /** Selects the name without its extension. */
  readonly selectStem: boolean;
  /** Puts the input into the tree. */
  readonly place: (row: HTMLElement) => void;
  /** Takes the input out of the tree again. */
  readonly remove: (row: HTMLElement) => void;
  readonly submit: (name: string, signal: AbortSignal) => Promise<SubmitOutcome>;
  /** Runs once, when the input is gone. `hadFocus` tells whether the keyboard was in it. */
  readonly done: (committed: boolean, hadFocus: boolean) => void;
  /** A submit came to a good end after the edit was cancelled. */
  readonly lateCommit?: (() => void) | undefined;
}

/** A name typed in the place of a row. Enter and a press elsewhere take it, Escape drops it. */
export class InlineInput {
  readonly #request: InlineEditRequest;
  readonly #input: HTMLInputElement;
  readonly #error = element('div', { class: 'tree-error', role: 'alert', hidden: true });
  readonly #row: HTMLElement;
  readonly #cancelled = new AbortController();
  #isSubmitting = false;
  #isOver = false;

  constructor(request: InlineEditRequest) {
    const { depth, initial, isFolder, placeholder } = request;
    this.#request = request;
    const slot = workspaceEntryIcon(initial, isFolder);
    this.#input = element('input', {
      type: 'text',
      class: 'tree-input',
      value: initial,
      placeholder,
      'aria-label': placeholder,
      autocomplete: 'off',
      spellcheck: false,
      oninput: () => {
        this.#error.hidden = true;
        if (!isFolder) paintFileIcon(slot, this.#input.value);
      },
      onkeydown: (event) => this.#onKey(event),
      onblur: () => this.#onBlur(),
    });
    this.#row = element(
      'div',
      { class: 'tree-row tree-edit', role: 'treeitem', 'aria-level': depth + 1, '--depth': depth },
      element('span', { class: 'tree-arrow' }),
      slot,
      this.#input,
      this.#error,
    );
  }

  open(): void {
    const { initial, place, selectStem } = this.#request;
    place(this.#row);
    this.#row.scrollIntoView({ block: 'nearest' });
    this.#input.focus({ preventScroll: true });
    this.#input.setSelectionRange(0, selectStem ? splitName(initial)[0].length : initial.length);
  }

  cancel(): void {
    this.#cancelled.abort();
    this.#finish(false);
  }

  #onKey(event: KeyboardEvent): void {
    // The tree's own keys mean nothing here.
    event.stopPropagation();
    if (event.isComposing) return;
    if (event.key === 'Escape') this.cancel();
    else if (event.key === 'Enter') void this.#submit();
    else return;
    event.preventDefault();
  }

  #onBlur(): void {
    // The person may come back from another window.
    if (this.#isOver || this.#isSubmitting || !document.hasFocus()) return;
    const name = this.#input.value.trim();
    if (name === '' || name === this.#request.initial || !this.#error.hidden) this.cancel();
    else void this.#submit();
  }

  async #submit(): Promise<void> {
    if (this.#isSubmitting || this.#isOver) return;
    this.#isSubmitting = true;
    const outcome = await this.#request.submit(this.#input.value.trim(), this.#cancelled.signal);
    this.#isSubmitting = false;
    if (this.#isOver) {
      if (outcome === 'done') this.#request.lateCommit?.();
    } else if (typeof outcome === 'string') {
      this.#finish(outcome === 'done');
    } else {
      this.#error.textContent = outcome.error;
      this.#error.hidden = false;
      this.#input.focus();
    }
  }

  #finish(committed: boolean): void {
    if (this.#isOver) return;
    this.#isOver = true;
    const hadFocus = document.activeElement === this.#input;
    this.#request.remove(this.#row);
    this.#request.done(committed, hadFocus);
  }
}
