/*
 * Shows a mark in the diagnostic gutter for the best code action at the cursor. The view plugin
 * waits until the cursor, text, focus and diagnostics have been quiet for a while, then asks the
 * options what is available. Its answer travels as an effect into a state field, which holds at
 * most one mark and feeds the gutter. An answer that a later change overtook is dropped by
 * comparing generations.
 */
import { RangeSet, StateEffect, StateField, type Extension } from '@codemirror/state';
import { GutterMarker, ViewPlugin, type EditorView, type ViewUpdate } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import { element } from '../../../ui/kit/element.ts';
import { icon } from '../../../ui/kit/icon.ts';
import { diagnosticGutterGuests } from '../diagnostics/diagnostic-gutter.ts';
import { editorDiagnosticsField } from '../diagnostics/editor-diagnostics.ts';
import type { LightbulbOptions } from '../refactoring/actions/contract.ts';
import { LIGHTBULB_DELAY_MS } from './limits.ts';

/** Makes an editor ask anew what it can offer, as when an assistant was switched on. */
export const refreshCodeActionAvailability = StateEffect.define<null>();

/**
 * The order is the precedence: with a refactoring and `ai` both available but no fix, `find` in
 * `#ask` picks `refactor`.
 */
const KINDS = ['fix', 'refactor', 'ai'] as const;
type LightbulbKind = (typeof KINDS)[number];
const ICONS = { fix: 'lightbulb', refactor: 'symbol-constant', ai: 'sparkle' } as const;

const setLightbulb = StateEffect.define<RangeSet<GutterMarker>>();

const lightbulbField = StateField.define<RangeSet<GutterMarker>>({
  create: () => RangeSet.empty,
  // A new mark wins over clearing. Otherwise an edit or a set selection empties the field, since
  // the old mark's position is not mapped through changes.
  update: (marks, { effects, docChanged, selection }) =>
    effects.findLast((each) => each.is(setLightbulb))?.value ?? (docChanged || selection ? RangeSet.empty : marks),
  provide: (field) => diagnosticGutterGuests.from(field),
});

class LightbulbMarker extends GutterMarker {
  readonly kind: LightbulbKind;
  readonly #options: LightbulbOptions;

  constructor(kind: LightbulbKind, options: LightbulbOptions) {
    super();
    this.kind = kind;
    this.#options = options;
  }

  /**
   * Equal kinds let the gutter keep the element that it has drawn, so a repeated answer does not
   * draw it anew.
   */
  override eq(other: LightbulbMarker): boolean {
    return other.kind === this.kind;
  }

  override toDOM(view: EditorView): Node {
    const { kind } = this;
    const open = (): void => this.#options.show(view, kind);
    if (kind === 'ai' && this.#options.createAssistantEntry) return this.#options.createAssistantEntry(open);
    const attributes = { class: `cm-lsp-lightbulb cm-lsp-lightbulb-${kind}`, title: t(`language.lightbulb.${kind}`) };
    // The editor keeps the keyboard and its selection, which the actions are for.
    return element(
      'span',
      { ...attributes, onmousedown: (event) => event.preventDefault(), onclick: open },
      icon(ICONS[kind]),
    );
  }
}

/** A mark beside the line of the resting cursor for the best that can be done there. It stands in `diagnosticGutter`. */
export function codeActionLightbulb(options: LightbulbOptions, clock: Clock): Extension {
  return [lightbulbField, ViewPlugin.define((view) => new Lightbulb(view, options, clock))];
}

class Lightbulb {
  readonly #view: EditorView;
  readonly #options: LightbulbOptions;
  readonly #clock: Clock;
  #cancel: CancelTimer | undefined;
  #generation = 0;

  constructor(view: EditorView, options: LightbulbOptions, clock: Clock) {
    this.#clock = clock;
    this.#view = view;
    this.#options = options;
  }

  update({ docChanged, selectionSet, focusChanged, transactions, startState, state }: ViewUpdate): void {
    const isAskedFor = transactions.some(({ effects }) =>
      effects.some((each) => each.is(refreshCodeActionAvailability)),
    );
    const hasNewFindings = startState.field(editorDiagnosticsField) !== state.field(editorDiagnosticsField);
    if (!(docChanged || selectionSet || focusChanged || isAskedFor || hasNewFindings)) return;
    // Stops the waiting timer and also outdates a query that is already under way. Losing the
    // focus gets this far too, but then asks nothing new.
    this.destroy();
    if (!this.#view.hasFocus && !isAskedFor) return;
    this.#cancel = this.#clock.after(LIGHTBULB_DELAY_MS, () => {
      this.#ask().catch((error: unknown) => console.warn('[lsp] code actions failed:', error));
    });
  }

  destroy(): void {
    this.#cancel?.();
    this.#generation += 1;
  }

  async #ask(): Promise<void> {
    // Taken before the wait. Marking `ai` below does not change it, because `update` ignores a
    // transaction that carries only `setLightbulb`.
    const generation = this.#generation;
    const view = this.#view;
    // Offers the assistant while the query runs, but only beside an empty field, so that a fix
    // already shown is not swapped for it and back.
    if (view.state.field(lightbulbField).size === 0 && this.#options.assistantAvailable(view)) this.#mark('ai');
    const available = await this.#options.query(view);
    // With nothing available `find` gives undefined, and `#mark` then removes what was shown.
    if (generation === this.#generation) this.#mark(KINDS.find((kind) => available[kind]));
  }

  #mark(kind: LightbulbKind | undefined): void {
    const { state } = this.#view;
    const { from, to } = this.#view.lineBlockAt(state.selection.main.head);
    const severity = state.field(editorDiagnosticsField).severity(from, to);
    // Only a fix is worth hiding that something is wrong with the line.
    const isShown = kind === 'fix' || (kind !== undefined && severity !== 'error' && severity !== 'warning');
    // An empty set is sent as well: a refactoring on a line with an error takes away the earlier
    // mark.
    const marks = RangeSet.of<GutterMarker>(isShown ? [new LightbulbMarker(kind, this.#options).range(from)] : []);
    this.#view.dispatch({ effects: setLightbulb.of(marks) });
  }
}
