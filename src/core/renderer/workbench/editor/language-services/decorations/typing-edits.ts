import { getIndentUnit, indentUnit } from '@codemirror/language';
import { EditorState, Transaction, type Extension } from '@codemirror/state';
import { ViewPlugin, type EditorView, type PluginValue, type ViewUpdate } from '@codemirror/view';
import { normalizeLinkedEditingRanges } from '#contracts/shared/lsp/presentation.ts';
import { normalizeTextEdits } from '#contracts/shared/lsp/protocol.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { positionAtOffset } from '../../base/positions.ts';
import type { LanguageRequest } from '../../code/contract.ts';
import { RestartableTimer } from '../restartable-timer.ts';
import { LINKED_RANGES_DELAY_MS } from './limits.ts';
import {
  linkedRangesField,
  mirrorLinkedEdit,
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
  request(params: LanguageRequest, isCurrent: () => boolean): Promise<unknown>;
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

class TypingEditsView implements PluginValue {
  readonly #view: EditorView;
  readonly #ports: TypingEditsPorts;
  readonly #timer: RestartableTimer;
  #isDestroyed = false;

  constructor(view: EditorView, ports: TypingEditsPorts) {
    this.#view = view;
    this.#ports = ports;
    this.#timer = new RestartableTimer(ports.clock, () => this.#refreshLinkedRanges());
    views.set(view, this);
  }

  update({ transactions, docChanged, selectionSet }: ViewUpdate): void {
    const last = transactions.at(-1);
    const character = last && this.#ports.formatOnType() ? typedCharacter(last) : null;
    if (character !== null) void this.#formatOnType(character);
    if (docChanged || selectionSet || last?.reconfigured) this.askSoon();
  }

  askSoon(): void {
    const isLinked = this.#view.state.field(linkedRangesField, false);
    if (!this.#isDestroyed && (isLinked || this.#ports.linkedEditing())) this.#timer.start(LINKED_RANGES_DELAY_MS);
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.#timer.cancel();
  }

  #fence(): () => boolean {
    const { doc } = this.#view.state;
    const generation = this.#ports.generation();
    return () => !this.#isDestroyed && this.#view.state.doc === doc && this.#ports.generation() === generation;
  }

  async #refreshLinkedRanges(): Promise<void> {
    const view = this.#view;
    const { doc, selection } = view.state;
    const position = positionAtOffset(doc, selection.main.head);
    const isWanted = this.#ports.linkedEditing();
    // No server links two names that are empty for the moment.
    if (isWanted && view.state.field(linkedRangesField)?.ranges.every(({ from, to }) => from === to)) return;
    const answer = isWanted
      ? await this.#ports.request({ method: 'textDocument/linkedEditingRange', position }, this.#fence())
      : null;
    if (answer === undefined) return;
    const linked = resolveLinkedRanges(view.state, normalizeLinkedEditingRanges(answer));
    if (linked || view.state.field(linkedRangesField)) view.dispatch({ effects: setLinkedRanges.of(linked) });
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
