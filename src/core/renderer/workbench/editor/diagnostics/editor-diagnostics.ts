import './diagnostics.css';
import { StateEffect, StateField, type Text } from '@codemirror/state';
import { EditorView } from '@codemirror/view';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DiagnosticRecord } from '../../../model/diagnostics/file-entry.ts';
import { LANGUAGE_SLICE_STEPS } from '../../../model/diagnostics/limits.ts';
import { severityName } from '../../../model/diagnostics/severity.ts';
import { diagnosticRanges } from '../base/text/diagnostic-ranges.ts';
import { offsetOf } from '../base/text/positions.ts';
import { markText, type TextMark } from '../base/text/text-marks.ts';
import { mapDiagnosticEntry, type DiagnosticEntry } from './diagnostic-metadata.ts';
import { EditorDiagnosticRanges, prepareDiagnosticRanges } from './editor-diagnostic-ranges.ts';

const replaceDiagnostics = StateEffect.define<EditorDiagnosticRanges>();

/** An editor's diagnostics. The value is another object whenever they changed or moved. */
export const editorDiagnosticsField = StateField.define<EditorDiagnosticRanges>({
  create: () => EditorDiagnosticRanges.empty,
  update: (ranges, { effects, changes, docChanged }) =>
    effects.findLast((each) => each.is(replaceDiagnostics))?.value ?? ranges.map(changes.desc, docChanged),
  provide: (field) => [EditorView.decorations.from(field, ({ marks }) => marks), diagnosticRanges.from(field)],
});

/** An editor's text when a provider's findings arrived: they are about that text, whatever is typed until they show. */
export interface DiagnosticsCapture {
  readonly provider: string;
  readonly mark: TextMark;
}

export function captureEditorDiagnostics(view: EditorView, provider: string): DiagnosticsCapture | undefined {
  return view.state.field(editorDiagnosticsField, false) && { provider, mark: markText(view) };
}

interface HeldRecord extends DiagnosticRecord {
  readonly mark: TextMark;
}

/** Brings a file's findings into one editor, each provider's from the text that they were published for. */
export class EditorDiagnostics {
  readonly #view: EditorView;
  #held: readonly HeldRecord[] = [];

  constructor(view: EditorView) {
    this.#view = view;
  }

  set(records: readonly DiagnosticRecord[], capture?: DiagnosticsCapture): void {
    const view = this.#view;
    const before = this.#held;
    const now = markText(view);
    const held = records.map(
      ({ provider, diagnostics }) =>
        before.find((each) => each.provider === provider && each.diagnostics === diagnostics) ?? {
          provider,
          diagnostics,
          mark: capture?.provider === provider ? capture.mark : now,
        },
    );
    if (held.length === before.length && held.every((each, index) => each === before[index])) return;
    this.#held = held;
    this.#show(held, now).catch((error: unknown) => console.error('[diagnostics] projection failed:', error));
  }

  dispose(): void {
    this.#held = [];
  }

  async #show(held: readonly HeldRecord[], now: TextMark): Promise<void> {
    const isCurrent = (): boolean => this.#held === held;
    const task = new CooperativeTask(LANGUAGE_SLICE_STEPS, MessageChannel);
    const ranges = await runSteps(rangesSteps(held), task, isCurrent);
    if (ranges && isCurrent()) this.#view.dispatch({ effects: replaceDiagnostics.of(ranges.map(now.changesSince())) });
  }
}

/** Answers ranges for the text that the editor has at the first step. */
function* rangesSteps(held: readonly HeldRecord[]): Steps<EditorDiagnosticRanges> {
  const entries: DiagnosticEntry[] = [];
  for (const { diagnostics, mark, changes } of held.map((each) => ({ ...each, changes: each.mark.changesSince() }))) {
    for (const diagnostic of diagnostics) {
      const span = visibleSpan(mark.doc, diagnostic.range);
      const entry = { ...span, severity: severityName(diagnostic), diagnostic, order: entries.length };
      const mapped = mapDiagnosticEntry(entry, changes.empty ? null : changes);
      if (mapped) entries.push(mapped);
      yield;
    }
  }
  return yield* prepareDiagnosticRanges(entries);
}

/** A finding at a mere place takes the character beside it, so that it can be seen and pointed at. */
function visibleSpan(doc: Text, { start, end }: LspRange): { from: number; to: number } {
  // Of a published range only the lines are known to be whole numbers.
  const from = offsetOf(doc, { line: start.line, character: Math.trunc(start.character) || 0 });
  const to = offsetOf(doc, { line: end.line, character: Math.trunc(end.character) || 0 });
  if (from < to) return { from, to };
  const line = doc.lineAt(from);
  if (from < line.to || (line.length === 0 && from < doc.length)) return { from, to: from + 1 };
  return { from: Math.max(0, from - 1), to: from };
}
