import type { EditorView } from '@codemirror/view';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { LANGUAGE_SLICE_STEPS } from '../../../model/diagnostics/limits.ts';
import { positionAtOffset } from '../base/text/positions.ts';
import type { DiagnosticEntry } from './diagnostic-metadata.ts';
import type { EditorDiagnosticRanges } from './editor-diagnostic-ranges.ts';
import { editorDiagnosticsField } from './editor-diagnostics.ts';

/** Something of every diagnostic that covers an offset, the worst first. Nothing once the caller is not current. */
export async function query<Selected>(
  view: EditorView,
  offset: number,
  current: () => boolean,
  select: (entry: DiagnosticEntry) => Selected,
): Promise<Selected[]> {
  const ranges = view.state.field(editorDiagnosticsField, false);
  if (!ranges || !current()) return [];
  const task = new CooperativeTask(LANGUAGE_SLICE_STEPS, MessageChannel);
  return (await runSteps(selectSteps(ranges, offset, select), task, current)) ?? [];
}

function* selectSteps<Selected>(
  ranges: EditorDiagnosticRanges,
  offset: number,
  select: (entry: DiagnosticEntry) => Selected,
): Steps<Selected[]> {
  const selected: Selected[] = [];
  for (const entry of yield* ranges.atSteps(offset)) {
    selected.push(select(entry));
    yield;
  }
  return selected;
}

/** The diagnostics at an offset for a server that is asked to fix them: with the ranges that they have by now. */
export function readLspDiagnosticsAt(
  view: EditorView,
  offset: number,
  isCurrent: () => boolean,
): Promise<LspDiagnostic[]> {
  const { doc } = view.state;
  return query(view, offset, isCurrent, ({ diagnostic, from, to }) => {
    const { start, end } = diagnostic.range;
    const wasPlace = start.line === end.line && start.character === end.character;
    // A mere place was widened for the eye alone.
    if (wasPlace) return diagnostic;
    return { ...diagnostic, range: { start: positionAtOffset(doc, from), end: positionAtOffset(doc, to) } };
  });
}
