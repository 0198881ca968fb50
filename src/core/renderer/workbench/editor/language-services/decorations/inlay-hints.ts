/*
 * Fetches inlay hints, checks them and draws them as widgets between the characters of the text.
 * The controller asks its ports for a document's hints and answers with a frozen projection, or
 * with null if the text or the servers have changed meanwhile. pushInlayHints puts such a
 * projection into a view, where the field builds the decorations once and then moves them along
 * with edits. The controller and the view share no state, so the caller carries the projection
 * from one to the other.
 */
import { StateEffect, StateField, type Text } from '@codemirror/state';
import { Decoration, EditorView, WidgetType, type DecorationSet } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { admittedEntries, isLspPosition, type LspPosition } from '#contracts/shared/lsp/protocol.ts';
import { element } from '../../../../ui/kit/element.ts';
import { offsetOf } from '../../base/text/positions.ts';
import { MAX_INLAY_HINT_LABEL_CHARS, MAX_INLAY_HINTS } from './limits.ts';

export interface InlayHint {
  readonly position: LspPosition;
  readonly label: string;
  readonly kind: 'parameter' | 'type';
  readonly paddingLeft: boolean;
  readonly paddingRight: boolean;
}

/** Which text and which servers an answer is about. */
export interface DecorationKey {
  readonly documentRevision: number;
  readonly serverGeneration: number;
}

export interface InlayHintProjection extends DecorationKey {
  readonly hints: readonly InlayHint[];
}

/**
 * A missing second key is never the same: its revision reads as undefined, and the comparison
 * stops before the generation is touched.
 */
export function isSameKey(first: DecorationKey, second: DecorationKey | null | undefined): boolean {
  return first.documentRevision === second?.documentRevision && first.serverGeneration === second.serverGeneration;
}

const PARAMETER_KIND = 2;

export function normalizeInlayHints(answer: unknown): InlayHint[] {
  return admittedEntries<InlayHint>(answer, MAX_INLAY_HINTS, (entry) => {
    if (!isPlainRecord(entry) || !isLspPosition(entry['position'])) return null;
    const { line, character } = entry['position'];
    // Trimming comes before the cut, so blanks around a label do not use up its allowance. A label
    // of blanks alone is refused below.
    const label = labelText(entry['label']).trim().slice(0, MAX_INLAY_HINT_LABEL_CHARS);
    if (label === '') return null;
    return {
      position: { line, character },
      label,
      kind: entry['kind'] === PARAMETER_KIND ? 'parameter' : 'type',
      paddingLeft: entry['paddingLeft'] === true,
      paddingRight: entry['paddingRight'] === true,
    };
  });
}

function labelText(label: unknown): string {
  // A label is either a string or a list of parts whose values are joined. A malformed part counts
  // as empty and does not spoil the rest.
  if (!Array.isArray(label)) return typeof label === 'string' ? label : '';
  return label.map((part) => (isPlainRecord(part) && typeof part['value'] === 'string' ? part['value'] : '')).join('');
}

class InlayHintWidget extends WidgetType {
  readonly text: string;
  readonly kind: InlayHint['kind'];

  constructor({ label, kind, paddingLeft, paddingRight }: InlayHint) {
    super();
    // Padding becomes part of the text: "x:" with padding on the right is drawn as "x: ".
    // Comparing the text in eq therefore covers the padding too.
    this.text = `${paddingLeft ? ' ' : ''}${label}${paddingRight ? ' ' : ''}`;
    this.kind = kind;
  }

  override eq({ text, kind }: InlayHintWidget): boolean {
    return text === this.text && kind === this.kind;
  }

  override toDOM(): HTMLElement {
    return element('span', { class: `cm-inlay-hint cm-inlay-hint-${this.kind}`, 'aria-hidden': true }, this.text);
  }

  /** A click on a hint is the editor's, which puts the cursor there. */
  override ignoreEvent(): boolean {
    return false;
  }
}

function buildDecorations(doc: Text, hints: readonly InlayHint[]): DecorationSet {
  const widgets = hints
    .filter(({ position }) => position.line < doc.lines)
    .map((hint) => {
      // A negative side puts the hint before a cursor at the same offset, a positive one after it.
      // A parameter's hint thus stays on the far side of the cursor from its argument.
      const side = hint.kind === 'parameter' ? -1 : 1;
      return Decoration.widget({ widget: new InlayHintWidget(hint), side }).range(offsetOf(doc, hint.position));
    });
  return Decoration.set(widgets, true);
}

const setInlayHints = StateEffect.define<readonly InlayHint[]>();

/** Until the next answer the hints follow the text. */
export const inlayHintField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(current, { effects, changes, newDoc }) {
    const pushed = effects.findLast((effect) => effect.is(setInlayHints));
    // Pushed positions are resolved against the new document, because an effect may arrive
    // together with changes.
    return pushed ? buildDecorations(newDoc, pushed.value) : current.map(changes);
  },
  provide: (field) => EditorView.decorations.from(field),
});

export function pushInlayHints(view: EditorView, projection: InlayHintProjection | null): void {
  const hints = projection?.hints ?? [];
  // Also copes with a view that lacks the field: an empty push is then skipped.
  if (hints.length > 0 || view.state.field(inlayHintField, false)?.size) {
    view.dispatch({ effects: setInlayHints.of(hints) });
  }
}

export interface InlayHintPorts {
  supported(documentId: string): boolean;
  current(documentId: string): DecorationKey | null;
  /** Undefined for a request that was cancelled. */
  request(documentId: string, signal: AbortSignal): Promise<unknown>;
}

/** At most one request of a document counts. */
export class InlayHintController {
  readonly #ports: InlayHintPorts;
  readonly #inFlight = new Map<string, AbortController>();
  #isDisposed = false;

  constructor(ports: InlayHintPorts) {
    this.#ports = ports;
  }

  /** Null when the answer no longer counts. */
  async refresh(documentId: string): Promise<InlayHintProjection | null> {
    // The key is taken before the request, so that it can be compared with the state at the time
    // of the answer.
    const key = !this.#isDisposed && this.#ports.supported(documentId) && this.#ports.current(documentId);
    if (!key) return null;
    // Aborts the earlier request before the new one is registered; the other way round, it would
    // abort its own.
    this.cancel(documentId);
    const flight = new AbortController();
    this.#inFlight.set(documentId, flight);
    const answer = await this.#ports.request(documentId, flight.signal).catch(() => undefined);
    // This check must come before the delete: after an abort, the entry under this id may already
    // belong to a newer request.
    if (flight.signal.aborted) return null;
    this.#inFlight.delete(documentId);
    // A failed request counts like a cancelled one. An answer asked for at revision 7 is dropped
    // if the document is at 8 by now.
    if (answer === undefined || !isSameKey(key, this.#ports.current(documentId))) return null;
    return Object.freeze({ ...key, hints: Object.freeze(normalizeInlayHints(answer)) });
  }

  cancel(documentId: string): void {
    this.#inFlight.get(documentId)?.abort();
    this.#inFlight.delete(documentId);
  }

  dispose(): void {
    // Set first, so that no later refresh starts a request. Deleting keys during the loop below is
    // fine for a Map.
    this.#isDisposed = true;
    for (const documentId of this.#inFlight.keys()) this.cancel(documentId);
  }
}
