import { getIndentUnit, indentUnit } from '@codemirror/language';
import { ChangeSet, EditorState, Transaction, type Extension, type Text } from '@codemirror/state';
import { ViewPlugin, type EditorView, type PluginValue, type ViewUpdate } from '@codemirror/view';
import { normalizeLinkedEditingRanges } from '#contracts/shared/lsp/presentation.ts';
import { normalizeTextEdits } from '#contracts/shared/lsp/protocol.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { positionAtOffset } from '../../base/text/positions.ts';
import type { LanguageRequest } from '../../code/contract.ts';
import { RestartableTimer } from '../restartable-timer.ts';
import { LINKED_RANGES_DELAY_MS, LINKED_RANGES_MOVE_DELAY_MS } from './limits.ts';
import {
  linkedRangesField,
  isTyped,
  mirrorLinkedEdit,
  repeatTyped,
  resolveLinkedRanges,
  setLinkedRanges,
  typingEdit,
} from './linked-editing.ts';
import { editChanges } from './spans.ts';

export interface TypingEditsPorts {
  readonly clock: Clock;
  linkedEditing(): boolean;
  formatOnType(): boolean;
  generation(): number;
  /** Undefined when it was cancelled, or is no longer current. */
  request(params: LanguageRequest, isCurrent: () => boolean, revision?: Text): Promise<unknown>;
}

/** Linked editing, and formatting after a typed character. */
export function typingEditsExtension(ports: TypingEditsPorts): Extension {
  return [
    linkedRangesField,
    EditorState.transactionFilter.of(mirrorLinkedEdit),
    ViewPlugin.define((view) => new TypingEditsView(view, ports)),
  ];
}

const views = new WeakMap<EditorView, TypingEditsView>();

/** For when servers have started or come back: what was asked before may never have been answered. */
export function refreshLinkedRanges(view: EditorView): void {
  views.get(view)?.askSoon();
}

/** The character after which a server may format: punctuation, a line break, or a closing sign that was stepped over. */
export function typedCharacter(transaction: Transaction): string | null {
  const event = transaction.annotation(Transaction.userEvent);
  if (transaction.annotation(typingEdit) || (event !== 'input.type' && event !== 'input')) return null;
  if (!transaction.docChanged) {
    const head = transaction.selection?.main.head;
    if (event !== 'input.type' || head !== transaction.startState.selection.main.head + 1) return null;
    const stepped = transaction.newDoc.sliceString(head - 1, head);
    return /^[)\]}>"'`]$/.test(stepped) ? stepped : null;
  }
  const inserted: string[] = [];
  transaction.changes.iterChanges((_from, _to, _newFrom, _newTo, text) => inserted.push(text.toString()));
  const text = inserted.length === 1 ? inserted[0]! : '';
  if (/^\r?\n[ \t]*$/.test(text)) return '\n';
  return /^[^\p{L}\p{N}_\s]$/u.test(text) ? text : null;
}

/** A question about linked ranges that is due or under way, with what was typed since the caret came to its place. */
interface Question {
  readonly state: EditorState;
  typed: ChangeSet;
  isAsked: boolean;
}

function questionAbout(state: EditorState): Question {
  return { state, typed: ChangeSet.empty(state.doc.length), isAsked: false };
}

class TypingEditsView implements PluginValue {
  readonly #view: EditorView;
  readonly #ports: TypingEditsPorts;
  readonly #timer: RestartableTimer;
  #question: Question | null;
  #isDestroyed = false;

  constructor(view: EditorView, ports: TypingEditsPorts) {
    this.#view = view;
    this.#ports = ports;
    this.#question = questionAbout(view.state);
    this.#timer = new RestartableTimer(ports.clock, () => this.#refreshLinkedRanges());
    views.set(view, this);
  }

  update({ transactions, docChanged, selectionSet }: ViewUpdate): void {
    const last = transactions.at(-1);
    const character = last && this.#ports.formatOnType() ? typedCharacter(last) : null;
    if (character !== null) void this.#formatOnType(character);
    if (docChanged) this.#follow(transactions);
    // The answer for where the caret was says nothing of where it is.
    else if (selectionSet && this.#question?.typed.empty !== false) this.#question = questionAbout(this.#view.state);
    // Typing puts off no question about the text before it.
    if (docChanged) this.askSoon(this.#question?.isAsked === false ? 0 : LINKED_RANGES_DELAY_MS);
    else if (selectionSet || last?.reconfigured) this.askSoon(LINKED_RANGES_MOVE_DELAY_MS);
  }

  askSoon(delayMs = LINKED_RANGES_DELAY_MS): void {
    const isLinked = this.#view.state.field(linkedRangesField, false);
    if (!this.#isDestroyed && (isLinked || this.#ports.linkedEditing())) this.#timer.start(delayMs);
    else this.#question = null;
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.#timer.cancel();
  }

  #follow(transactions: readonly Transaction[]): void {
    for (const transaction of transactions) {
      if (!this.#question || !transaction.docChanged) continue;
      if (isTyped(transaction)) this.#question.typed = this.#question.typed.compose(transaction.changes);
      else this.#question = null;
    }
  }

  #fence(): () => boolean {
    const { doc } = this.#view.state;
    const generation = this.#ports.generation();
    return () => !this.#isDestroyed && this.#view.state.doc === doc && this.#ports.generation() === generation;
  }

  async #refreshLinkedRanges(): Promise<void> {
    const view = this.#view;
    const active = view.state.field(linkedRangesField);
    if (!this.#ports.linkedEditing()) {
      this.#question = null;
      if (active) view.dispatch({ effects: setLinkedRanges.of(null) });
      return;
    }
    // No server links two names that are empty for the moment.
    if (active?.ranges.every(({ from, to }) => from === to)) return;
    // Names that differ by what was typed are linked only by the answer for the text before.
    const isBehind = !active && this.#question?.typed.empty === false;
    if (isBehind && this.#question?.isAsked) return;
    const question = isBehind && this.#question ? this.#question : questionAbout(view.state);
    question.isAsked = true;
    this.#question = question;
    const generation = this.#ports.generation();
    const isCurrent = (): boolean =>
      !this.#isDestroyed && this.#question === question && this.#ports.generation() === generation;
    const { doc, selection } = question.state;
    const position = positionAtOffset(doc, selection.main.head);
    const answer = await this.#ports.request({ method: 'textDocument/linkedEditingRange', position }, isCurrent, doc);
    if (this.#question !== question) return;
    const isAnswered = answer !== undefined;
    // Other servers may know.
    question.isAsked = isAnswered || this.#ports.generation() === generation;
    if (question.isAsked) this.#question = null;
    if (isAnswered) this.#link(question, answer);
    if (!question.typed.empty) this.askSoon();
  }

  #link({ state, typed }: Question, answer: unknown): void {
    const view = this.#view;
    const active = view.state.field(linkedRangesField);
    const linked = resolveLinkedRanges(state, normalizeLinkedEditingRanges(answer));
    if (typed.empty) {
      if (linked || active) view.dispatch({ effects: setLinkedRanges.of(linked) });
    } else if (linked && !active) {
      const repeated = repeatTyped(view.state, linked, typed);
      if (repeated) view.dispatch(repeated);
    }
  }

  async #formatOnType(ch: string): Promise<void> {
    const view = this.#view;
    const { state } = view;
    const isCurrent = this.#fence();
    const position = positionAtOffset(state.doc, state.selection.main.head);
    const options = { tabSize: getIndentUnit(state), insertSpaces: !state.facet(indentUnit).includes('\t') };
    // The document's text is the new one only when the editor's update is over.
    await Promise.resolve();
    if (!isCurrent()) return;
    const params = { method: 'textDocument/onTypeFormatting', position, extra: { ch, options } } as const;
    const edits = normalizeTextEdits(await this.#ports.request(params, isCurrent));
    const accepted = edits.length > 0 && isCurrent() ? editChanges(view.state, edits) : null;
    if (!accepted) return;
    const changes = view.state.changes(accepted);
    view.dispatch({
      changes,
      // After a line break the cursor belongs behind the indentation that comes to its place.
      selection: view.state.selection.map(changes, ch === '\n' ? 1 : -1),
      userEvent: 'input.type.compose',
      annotations: typingEdit.of(true),
      filter: false,
    });
  }
}
