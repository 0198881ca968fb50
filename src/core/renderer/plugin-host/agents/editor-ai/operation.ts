import type { PluginFileHandlerDeclaration } from '#contracts/plugin-api/packages/contributions/file-types.ts';
import {
  EDITOR_AI_LIMITS,
  isEditorAiDecision,
  isEditorAiSelection,
  type EditorAiDecision,
  type EditorAiSelection,
  type FileEditorOperation,
} from '#contracts/plugin-api/workers/argument-primitives/file-editor.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { HandledDocument } from '../../../application/documents/handled-document.ts';

/** The form in which an agent gets a selection of a document's objects. */
export const EDITOR_AI_CONTRACT = 'vorn.editor-ai@1';

/** A selection as an agent gets it: what a document holds may be written to mislead one. */
export interface EditorAiContext extends EditorAiSelection {
  readonly contract: typeof EDITOR_AI_CONTRACT;
  readonly documentSchema: string;
  readonly trust: 'untrusted';
  readonly source: 'user-data';
}

/** An agent's change of a file, for an editor that shows it by its elements. */
export interface EditorAiReview {
  readonly base: string;
  readonly proposed: string;
  /** Of the document that it applies to. */
  readonly revision: number;
  readonly reviewId: string;
  readonly elementDecisions?: readonly { readonly id: string; readonly decision: 'accept' | 'reject' }[];
}

export interface EditorAiSessions {
  selection(path: string, context: EditorAiContext): Promise<void>;
  review(path: string): Promise<EditorAiReview | null>;
  decide(path: string, decision: EditorAiDecision): Promise<void>;
  /** The ordinary review of the change, in place of one by elements. */
  fallback(path: string, reviewId: string): Promise<void>;
  subscribe(path: string, listener: () => void): { dispose(): void };
}

export interface EditorAiOperationOptions {
  /** What the file's handler declares about assistants. */
  readonly declaration: PluginFileHandlerDeclaration['ai'] | null | undefined;
  readonly document: Pick<HandledDocument, 'snapshot'> | null | undefined;
  readonly host: EditorAiSessions | null | undefined;
  /** Refuses once the view has gone. */
  path(): string;
  report(code: string): void;
}

/** An error whose message and `code` are the code. */
export function editorAiError(code: string): Error {
  return Object.assign(new Error(code), { code });
}

/** What a plugin's view of a file may have an assistant do: as its handler declares, and on the text as it is now. */
export async function runEditorAiOperation(
  { declaration, document, host, path, report }: EditorAiOperationOptions,
  operation: FileEditorOperation,
): Promise<EditorAiReview | null> {
  const refuse = (code: string): never => {
    report(code);
    throw editorAiError(code);
  };
  if (!declaration || !document || !host) return refuse('editor_ai_not_declared');
  const file = path();
  const { revision } = document.snapshot();
  const assertRevision = (expected: unknown): void => {
    if (path() !== file || document.snapshot().revision !== expected) refuse('document_revision_stale');
  };

  if (operation.kind === 'selection') {
    const { selection } = operation;
    if (!declaration.selection) return refuse('editor_ai_selection_not_declared');
    if (!isEditorAiSelection(selection)) return refuse('editor_ai_selection_invalid');
    assertRevision(selection.revision);
    const context: EditorAiContext = {
      ...selection,
      ids: [...selection.ids],
      contract: EDITOR_AI_CONTRACT,
      documentSchema: declaration.documentSchema,
      trust: 'untrusted',
      source: 'user-data',
    };
    if (utf8Length(JSON.stringify(context)) > EDITOR_AI_LIMITS.selectionBytes) {
      return refuse('editor_ai_selection_too_large');
    }
    await host.selection(file, context);
    return null;
  }
  if (!declaration.elementDiff) return refuse('editor_ai_diff_not_declared');
  if (operation.kind === 'review') {
    const review = await host.review(file);
    assertRevision(revision);
    return review === null || isReviewOf(review, revision) ? review : refuse('editor_ai_review_invalid');
  }
  if (operation.kind === 'fallback') {
    assertRevision(revision);
    await host.fallback(file, operation.reviewId);
    return null;
  }
  if (operation.kind !== 'decide') return refuse('editor_ai_operation_invalid');
  const { decision } = operation;
  if (!isEditorAiDecision(decision)) return refuse('editor_ai_decision_invalid');
  assertRevision(decision.revision);
  await host.decide(file, decision);
  return null;
}

function isReviewOf({ base, proposed, revision, reviewId }: EditorAiReview, expected: number): boolean {
  const fits = (text: unknown): boolean =>
    typeof text === 'string' && utf8Length(text) <= EDITOR_AI_LIMITS.documentBytes;
  return revision === expected && fits(base) && fits(proposed) && typeof reviewId === 'string';
}
