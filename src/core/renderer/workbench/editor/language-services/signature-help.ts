/*
 * Follows the cursor through a call and keeps a tooltip with the parameter that the language
 * server names. An update listener looks at each change of text or selection and asks the server,
 * closes the tooltip or leaves things alone. An answer is checked, cut down to a label and a
 * parameter, and dispatched as an effect for the state field that feeds CodeMirror's tooltips. An
 * instance remembers one pending request, so a newer one makes the older answer worthless.
 */
import { StateEffect, StateField, type Extension } from '@codemirror/state';
import { EditorView, keymap, showTooltip, type Tooltip } from '@codemirror/view';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { element } from '../../../ui/kit/element.ts';
import { positionAtOffset } from '../base/text/positions.ts';
import type { CodeContext, LanguageRequester } from '../code/contract.ts';

const SIGNATURE_TRIGGERS: ReadonlySet<string> = new Set(['(', ',']);

const setSignature = StateEffect.define<Tooltip | null>();

const signatureField = StateField.define<Tooltip | null>({
  create: () => null,
  update(tooltip, { effects, changes, docChanged }) {
    // The last effect wins, and its value may be null, which closes the tooltip.
    const effect = effects.findLast((each) => each.is(setSignature));
    if (effect) return effect.value;
    // The position has to move with edits, because `#maybeUpdateSignature` compares the cursor
    // with it to see whether the call was left.
    return tooltip && docChanged ? { ...tooltip, pos: changes.mapPos(tooltip.pos) } : tooltip;
  },
  provide: (field) => showTooltip.from(field),
});

interface Signature {
  readonly label: string;
  readonly parameter: string;
}

/** Shows the parameters of the call that is being typed. */
export class SignatureHelp {
  readonly #context: Pick<CodeContext, 'resolve' | 'settings'>;
  readonly #requests: LanguageRequester;
  /** The one request of the window whose answer is still wanted. */
  #asked: { readonly view: EditorView; readonly pos: number } | undefined;

  constructor(context: Pick<CodeContext, 'resolve' | 'settings'>, requests: LanguageRequester) {
    this.#context = context;
    this.#requests = requests;
  }

  extensionsFor(tabId: string): Extension {
    return [
      signatureField,
      EditorView.updateListener.of(({ view, docChanged, selectionSet }) => {
        if (docChanged || selectionSet) this.#maybeUpdateSignature(tabId, view, docChanged);
      }),
      EditorView.domEventObservers({ blur: (_event, view) => queueMicrotask(() => this.#close(view)) }),
      keymap.of([{ key: 'Escape', run: (view) => this.#close(view) }]),
    ];
  }

  #maybeUpdateSignature(tabId: string, view: EditorView, docChanged: boolean): void {
    if (!this.#shows(tabId, view)) return;
    const { state } = view;
    const { head } = state.selection.main;
    // At offset 0 this is the empty string, which neither opens nor closes anything.
    const charBefore = state.sliceDoc(Math.max(0, head - 1), head);
    // A change made by a program, or in an editor without focus, must not open a tooltip.
    const isTyped = docChanged && view.root.activeElement === view.contentDOM;
    if (isTyped && SIGNATURE_TRIGGERS.has(charBefore) && this.#context.settings().parameterHints) {
      void this.#requestSignature(tabId, view, head);
      return;
    }
    // A call can be closed before its signature has come.
    const open = state.field(signatureField) ?? (this.#asked?.view === view ? this.#asked : null);
    if (!open) return;
    // With 'f(' the tooltip sits at 2: typing ')' closes it, and so does moving the cursor to 0. A
    // move forwards without typing keeps it as it is.
    if (charBefore === ')' || head < open.pos) this.#close(view);
    else if (docChanged) void this.#requestSignature(tabId, view, head);
  }

  async #requestSignature(tabId: string, view: EditorView, pos: number): Promise<void> {
    const document = this.#requests.documentContext(tabId);
    if (!document) return;
    // A fresh object for each request, so that comparing identity after the wait tells whether
    // this one is still wanted, even for an equal position.
    const asked = { view, pos };
    this.#asked = asked;
    const position = positionAtOffset(view.state.doc, pos);
    const answer = await this.#requests.request(document, { method: 'textDocument/signatureHelp', position });
    if (this.#asked !== asked) return;
    this.#asked = undefined;
    // The tab may have closed or got another view during the wait.
    if (!this.#shows(tabId, view)) return;
    const signature = activeSignature(answer);
    // The cursor may have moved since the question, so the tooltip goes where it is now and not to
    // `pos`.
    if (signature) view.dispatch({ effects: setSignature.of(tooltipOf(signature, view.state.selection.main.head)) });
    else this.#close(view);
  }

  #shows(tabId: string, view: EditorView): boolean {
    return this.#context.resolve(tabId)?.handle.view === view;
  }

  /** Answers whether a signature was shown. */
  #close(view: EditorView): boolean {
    if (this.#asked?.view === view) this.#asked = undefined;
    // False lets Escape go on to other key bindings when there was nothing to close.
    if (!view.state.field(signatureField, false)) return false;
    view.dispatch({ effects: setSignature.of(null) });
    return true;
  }
}

function activeSignature(answer: unknown): Signature | null {
  if (!isPlainRecord(answer)) return null;
  const signature = entryAt(answer['signatures'], answer['activeSignature']);
  const label = signature?.['label'];
  if (!signature || typeof label !== 'string') return null;
  // The signature's own active parameter goes before the one of the whole answer.
  const named = entryAt(signature['parameters'], signature['activeParameter'] ?? answer['activeParameter'])?.['label'];
  // A label can be a pair of offsets into the signature's label, the end excluded: [5, 6] in 'f(a,
  // b)' is 'b'.
  if (Array.isArray(named)) return { label, parameter: label.slice(Number(named[0]), Number(named[1])) };
  return { label, parameter: typeof named === 'string' ? named : '' };
}

/**
 * A missing index means the first entry; one outside the list gives undefined.
 */
function entryAt(list: unknown, index: unknown): Record<string, unknown> | undefined {
  const entry: unknown = Array.isArray(list) ? list[Number(index ?? 0)] : undefined;
  return isPlainRecord(entry) ? entry : undefined;
}

function tooltipOf({ label, parameter }: Signature, pos: number): Tooltip {
  const active = parameter === '' ? [] : [' · ', element('span', { class: 'cm-lsp-signature-active' }, parameter)];
  const whole = element('span', { class: 'cm-lsp-signature-label' }, label);
  const dom = element('div', { class: 'cm-lsp-signature', role: 'tooltip' }, whole, ...active);
  return { pos, above: true, create: () => ({ dom }) };
}
