/** A plugin's view that edits a file in place of the text editor, and its part in an assistant's work. */
import {
  decidesOwnElements,
  isElementDecision,
  isElementId,
  isReviewElement,
} from '../../../shared/ai-tasks/ledger/reviews.ts';
import { AI_CONTEXT_MANIFEST_LIMITS, EDITOR_AI_LIMITS } from '../../../shared/ai-tasks/limits.ts';
import { FILE_ENCODINGS } from '../../../shared/files/encodings.ts';
import { utf8Length } from '../../../shared/json/utf8.ts';
import { isDocumentReadRange, isDocumentRevision } from './editor.ts';
import { isBoolean, isIdentifier, isPath, utf8TextWithin } from './primitives.ts';
import { distinct, either, having, listOf, oneOf, optional, shape, text, type Test, type Tested } from './shapes.ts';

export { AI_CONTEXT_MANIFEST_LIMITS, EDITOR_AI_LIMITS };

/** Why a window refuses a change to a file that it has open. */
export const PLUGIN_FILE_EDITOR_CODES = Object.freeze([
  'file_editor_dirty',
  'file_editor_conflict',
  'file_editor_protected',
  'file_editor_busy',
  'file_editor_unavailable',
  'file_editor_failed',
] as const);

function utf8Text(min: number, maxBytes: number): Test<string> {
  return (value): value is string => utf8TextWithin(value, maxBytes) && value.length >= min;
}

/** What the document's snapshot reported, to be handed back as it is. */
const revision = either(isDocumentRevision, text(1, 256));
const byId = ({ id }: { readonly id: string }) => id;

export const isFileEditorEdits = having(
  listOf(shape({ range: isDocumentReadRange, text: text(0, EDITOR_AI_LIMITS.editBytes) }), 0, EDITOR_AI_LIMITS.edits),
  (edits) => edits.reduce((bytes, edit) => bytes + utf8Length(edit.text), 0) <= EDITOR_AI_LIMITS.editBytes,
);

export const isEditorAiSelection = shape({
  objectType: isElementId,
  ids: distinct(listOf(isElementId, 1, EDITOR_AI_LIMITS.selectionItems)),
  description: utf8Text(0, EDITOR_AI_LIMITS.descriptionBytes),
  revision,
});
export type EditorAiSelection = Tested<typeof isEditorAiSelection>;

/** Not every element needs a decision. `edits` carries out those that were made. */
export const isEditorAiDecision = having(
  shape({
    reviewId: text(1, 256),
    revision,
    elements: distinct(listOf(isReviewElement, 1, EDITOR_AI_LIMITS.elements), byId),
    decisions: distinct(listOf(isElementDecision, 1, AI_CONTEXT_MANIFEST_LIMITS.maxFacts), byId),
    edits: isFileEditorEdits,
  }),
  decidesOwnElements,
);
export type EditorAiDecision = Tested<typeof isEditorAiDecision>;

export const isFileEditorOperation = either(
  shape({ kind: oneOf('snapshot', 'source', 'reload', 'review') }),
  shape({ kind: oneOf('watch'), enabled: isBoolean }),
  shape({ kind: oneOf('apply'), revision, edits: isFileEditorEdits }),
  shape({ kind: oneOf('selection'), selection: isEditorAiSelection }),
  shape({ kind: oneOf('decide'), decision: isEditorAiDecision }),
  shape({ kind: oneOf('fallback'), reviewId: text(0, 256) }),
);
export type FileEditorOperation = Tested<typeof isFileEditorOperation>;

/** How the open editor would save the file. */
const format = shape({ encoding: optional(oneOf(...FILE_ENCODINGS)), eol: optional(oneOf('lf', 'crlf')) });
const TICKET = { ticket: isIdentifier, generation: isIdentifier };

const request = { ...TICKET, path: isPath };
/** The revision of the file's content on disk. */
const fingerprint = text(1, 256);

/** What the host asks of a window about a file that a plugin is about to change. */
export const isPluginFileEditorRequest = either(
  shape({ ...request, phase: oneOf('prepare', 'commit'), fingerprint }),
  shape({ ...request, phase: oneOf('rename'), newPath: isPath }),
  shape({ ...request, phase: oneOf('release') }),
);

/** The answer to one phase of the host's request. A "release" gets none. */
export const isPluginFileEditorResponse = either(
  shape({ ...TICKET, phase: oneOf('prepare'), ok: oneOf(true), format }),
  shape({ ...TICKET, phase: oneOf('commit', 'rename'), ok: oneOf(true), format: optional(format) }),
  shape({
    ...TICKET,
    phase: oneOf('prepare', 'commit', 'rename'),
    ok: oneOf(false),
    code: oneOf(...PLUGIN_FILE_EDITOR_CODES),
  }),
);
