/** A plugin's suggestion as ghost text behind the caret: Tab takes it, Escape and any other change drop it. */
import { completionStatus } from '@codemirror/autocomplete';
import { StateEffect, StateField, type Extension } from '@codemirror/state';
import { Decoration, EditorView, ViewPlugin, WidgetType, type ViewUpdate } from '@codemirror/view';
import { PLUGIN_WORKER_EDITOR_LIMITS } from '#contracts/plugin-api/workers/limits.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { excludedInlineCompletionFile } from '#core/shared/plugin-api/editor/completion-exclusions.ts';
import { element } from '../../ui/kit/element.ts';
import type { EditorHooks } from './contract.ts';
import { pluginKeys } from './editor-keys.ts';
import type { EditorQuestions } from './questions.ts';
import { withLineFeeds } from './write-target.ts';

/** The pause in typing after which the plugin is asked. */
const ASK_DELAY_MS = 250;
/**
 * Takes leading space plus either a run of word characters or one other character: ' foo.bar'
 * gives ' foo', and '.bar' gives '.'. Every part is optional, so it matches any text and the
 * result of `exec` is never null.
 */
const FIRST_WORD = /^\s*(?:[\p{L}\p{N}_]+|\S)?/u;

class Ghost extends WidgetType {
  readonly text: string;

  constructor(text: string) {
    super();
    this.text = text;
  }

  /**
   * An equal text keeps the element that is already drawn.
   */
  override eq(other: Ghost): boolean {
    return other.text === this.text;
  }

  override toDOM(): HTMLElement {
    return element('span', { class: 'cm-inline-completion', 'aria-hidden': 'true' }, this.text);
  }
}

export interface InlineCompletionOptions {
  readonly hooks: EditorHooks;
  readonly questions: Pick<EditorQuestions, 'askCompletions'>;
  readonly clock: Clock;
  readonly acceptWordKey?: string | undefined;
  readonly manualKey?: string | undefined;
}

export class WorkerInlineCompletion {
  readonly #options: InlineCompletionOptions;
  readonly #show = StateEffect.define<string>();
  readonly #ghost = StateField.define<string>({
    create: () => '',
    // The effect is looked at before the change, because `#accept` inserts text and sets the
    // remaining ghost in one transaction. Without an effect, an edit or a caret move clears the
    // ghost.
    update: (text, { effects, docChanged, selection }) =>
      effects.find((effect) => effect.is(this.#show))?.value ?? (docChanged || selection ? '' : text),
    provide: (field) =>
      EditorView.decorations.compute([field], (state) => {
        const text = state.field(field);
        // Side 1 places the widget after the caret, so the caret stays in front of the suggestion.
        const ghost = Decoration.widget({ widget: new Ghost(text), side: 1 });
        return text === '' ? Decoration.none : Decoration.set(ghost.range(state.selection.main.head));
      }),
  });
  readonly #registration: Subscription;
  #disposed = false;

  constructor(options: InlineCompletionOptions) {
    this.#options = options;
    this.#registration = options.hooks.register((path) =>
      excludedInlineCompletionFile(path) ? [] : this.#extensionFor(path),
    );
  }

  dispose(): void {
    // Ending the registration doesn't stop a question that is under way; `#ask` checks this flag
    // when its answer arrives.
    this.#disposed = true;
    this.#registration.dispose();
  }

  #extensionFor(path: string): Extension {
    const { hooks, clock, acceptWordKey, manualKey } = this.#options;
    const ask = (view: EditorView, explicit: boolean): void =>
      void this.#ask(view, path, explicit).catch((error: unknown) =>
        console.warn('[plugins] inline completion failed:', error),
      );
    const afterTyping = ViewPlugin.define((view) => {
      let cancel: CancelTimer | undefined;
      return {
        update({ docChanged, selectionSet, transactions }: ViewUpdate) {
          // An edit or a caret move stops the pending question, and only typing starts a new wait.
          // With keys at 0 and 100 ms, the plugin is asked once, at 350 ms. Accepting a suggestion
          // is 'input.complete' and so starts none.
          if (docChanged || selectionSet) cancel?.();
          if (transactions.some((each) => each.isUserEvent('input.type')))
            cancel = clock.after(ASK_DELAY_MS, () => ask(view, false));
        },
        destroy: () => cancel?.(),
      };
    });
    const keys = ['Tab', 'Escape', acceptWordKey, manualKey].filter((key) => key !== undefined);
    const bindings = pluginKeys(keys, hooks.platform, (key, view) => {
      const text = view.state.field(this.#ghost);
      // Tested first, because asking by hand must work while no ghost is shown.
      if (key === manualKey) ask(view, true);
      // An open list of completions has the first claim on these keys.
      else if (text === '' || completionStatus(view.state) === 'active') return false;
      else if (key === 'Escape') view.dispatch({ effects: this.#show.of('') });
      else this.#accept(view, text, key === 'Tab' ? text : FIRST_WORD.exec(text)![0]);
      return true;
    });
    return [this.#ghost, afterTyping, bindings];
  }

  /**
   * Inserts `taken`, which must be the start of `text`, and leaves the rest as the ghost. With '
   * foo.bar' and ' foo' taken, the caret moves on by 4 and '.bar' stays on offer. Taking
   * everything leaves an empty text, which draws nothing.
   */
  #accept(view: EditorView, text: string, taken: string): void {
    const from = view.state.selection.main.head;
    view.dispatch({
      changes: { from, insert: taken },
      selection: { anchor: from + taken.length },
      effects: this.#show.of(text.slice(taken.length)),
      userEvent: 'input.complete',
      scrollIntoView: true,
    });
  }

  async #ask(view: EditorView, path: string, explicit: boolean): Promise<void> {
    const { state } = view;
    const { ranges, main } = state.selection;
    // A suggestion needs one plain caret in an editable document. Past the length limit nothing is
    // asked.
    if (state.readOnly || ranges.length > 1 || !main.empty || main.head > PLUGIN_WORKER_EDITOR_LIMITS.documentLength)
      return;
    const answer = await this.#options.questions.askCompletions(path, { state, pos: main.head, explicit });
    // Options that carry an action are passed over, since a ghost can only insert text.
    const option = answer?.options.find(({ action }) => action === undefined);
    // The answer fits the state it was asked for. Documents are immutable, so a different `doc`
    // object means an edit came in between; a moved caret or a disposal also makes the answer
    // void.
    if (
      this.#disposed ||
      !answer ||
      !option ||
      view.state.doc !== state.doc ||
      !view.state.selection.eq(state.selection)
    )
      return;
    // The answer may begin before the caret. If 'con' is typed and 'console' offered, the ghost is
    // 'sole'; an offer that doesn't continue the typed text is not shown. Line breaks must be
    // single characters here, because `#accept` moves the caret by the length of the string.
    const [typed, offered] = [state.sliceDoc(answer.from, main.head), withLineFeeds(option.apply ?? option.label)];
    if (offered.startsWith(typed)) view.dispatch({ effects: this.#show.of(offered.slice(typed.length)) });
  }
}
