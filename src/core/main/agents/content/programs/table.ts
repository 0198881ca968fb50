/**
 * Parsing and writing of content documents, which runs on the content thread unless there is little of it. Add a program
 * as one line: a plain function over data that a message can carry.
 */
import {
  compactTranscript,
  readSessionPage,
  readSessionRecent,
  readTranscript,
  writeTranscript,
} from '../../sessions/transcripts/programs.ts';
import { readLedgerReferences } from '../../ledger/format.ts';
import { readReviewHunks, writeReviewText } from '../../sessions/review/hunks.ts';
import { readTurnDocument, writeTurnDocument } from '../../sessions/review/turn-document.ts';
import { readContentIndex, writeContentIndex } from '../index-document.ts';

export const TASK_CONTENT_PROGRAMS = {
  'index-read': readContentIndex,
  'index-write': writeContentIndex,
  'ledger-references': readLedgerReferences,
  'transcript-write': writeTranscript,
  'transcript-compact': compactTranscript,
  'transcript-read': readTranscript,
  'session-read': readSessionPage,
  'session-recent': readSessionRecent,
  'turn-read': readTurnDocument,
  'turn-write': writeTurnDocument,
  'review-hunks': readReviewHunks,
  'review-text': writeReviewText,
} as const;

type Programs = typeof TASK_CONTENT_PROGRAMS;
export type TaskContentProgramKind = keyof Programs;
export type TaskContentProgram<Kind extends TaskContentProgramKind = TaskContentProgramKind> = {
  [K in Kind]: { readonly kind: K } & Parameters<Programs[K]>[0];
}[Kind];
export type TaskContentResult<Kind extends TaskContentProgramKind> = ReturnType<Programs[Kind]>;

export function performTaskContentProgram<Kind extends TaskContentProgramKind>(
  program: TaskContentProgram<Kind>,
): TaskContentResult<Kind> {
  const { kind, ...input } = program;
  const perform = TASK_CONTENT_PROGRAMS[kind] as (input: unknown) => unknown;
  return perform(input) as TaskContentResult<Kind>;
}
