/** Decisions on the elements of a file that a plugin's view shows in place of its text. */
import {
  isEditorAiDecision,
  type EditorAiDecision,
} from '#contracts/plugin-api/workers/argument-primitives/file-editor.ts';
import type { AgentElementReview, AgentReviewFile } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { isAgentElementReview } from '#contracts/shared/ai-tasks/ledger/reviews.ts';
import { EDITOR_AI_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import type { TextPosition } from '#core/shared/text/text-edits.ts';
import { hash } from 'node:crypto';
import { reviewError } from './contract.ts';
import { strictText } from './hunks.ts';

export type ElementDecisionInput = Pick<EditorAiDecision, 'elements' | 'decisions' | 'edits'>;

export interface ElementReviewResult {
  readonly review: AgentElementReview;
  /** The file after the decisions; of no use when it is not to exist. */
  readonly bytes: Uint8Array;
  /** Whether each element is decided, and none of them accepted. */
  readonly isRejected: boolean;
  readonly isDecided: boolean;
}

interface ElementReviewSource {
  readonly file: AgentReviewFile;
  readonly before: Uint8Array;
  /** The file as the view shows it. */
  readonly effective: Uint8Array;
  readonly input: ElementDecisionInput;
  /** The SHA-256 of the text that was decided on. */
  readonly expectedDigest: string;
  readonly executable: boolean;
  readonly isNew: boolean;
}

const invalid = (): Error => reviewError('editor_ai_decision_invalid');
const sha256 = (bytes: Uint8Array): string => hash('sha256', bytes, 'hex');

function offsetsOf(text: string): (position: TextPosition) => number {
  const starts = [0];
  for (let feed = text.indexOf('\n'); feed >= 0; feed = text.indexOf('\n', feed + 1)) starts.push(feed + 1);
  return ({ line, character }) => {
    const start = starts[line];
    if (start === undefined) throw invalid();
    const next = starts[line + 1];
    const isCrlf = next !== undefined && text[next - 2] === '\r' && next - 2 >= start;
    const end = next === undefined ? text.length : next - (isCrlf ? 2 : 1);
    if (start + character > end) throw invalid();
    return start + character;
  };
}

/** The edits are all meant for the given text. */
function edited(text: string, edits: ElementDecisionInput['edits']): string {
  const offsetOf = offsetsOf(text);
  const places = edits
    .map(({ range, text: inserted }) => ({ from: offsetOf(range.start), to: offsetOf(range.end), inserted }))
    .sort((left, right) => left.from - right.from || left.to - right.to);
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  let result = '';
  let done = 0;
  for (const { from, to, inserted } of places) {
    if (from < done || to < from) throw invalid();
    result += text.slice(done, from) + inserted.replaceAll(/\r\n?|\n/g, lineEnd);
    done = to;
  }
  return result + text.slice(done);
}

/** Adds the decisions to those made before, and makes of the file what they say. */
export function reconstructElementReview(source: ElementReviewSource): ElementReviewResult {
  const { file, before, effective, input, expectedDigest, executable, isNew } = source;
  const text = strictText(effective);
  if (text === null || strictText(before) === null || effective.length > EDITOR_AI_LIMITS.documentBytes) {
    throw reviewError('editor_ai_text_fallback_required');
  }
  if (sha256(effective) !== expectedDigest) throw reviewError('agent_review_stale');
  const { elements, decisions, edits } = input;
  const isAccepting = decisions.every(({ decision }) => decision === 'accept');
  // What is accepted stays as it is: an edit would be somebody else's change.
  if (isAccepting && edits.length > 0) throw invalid();
  const earlier = file.elementReview;
  const allElements = new Map([...(earlier?.elements ?? []), ...elements].map((element) => [element.id, element]));
  const allDecisions = new Map(
    [...(earlier?.decisions ?? []), ...decisions].map((decision) => [decision.id, decision]),
  );
  const isDecided = allDecisions.size === allElements.size;
  const isRejected = isDecided && [...allDecisions.values()].every(({ decision }) => decision === 'reject');
  const bytes = isRejected ? before : isAccepting ? effective : new TextEncoder().encode(edited(text, edits));
  const review = {
    schemaVersion: 1 as const,
    elements: [...allElements.values()],
    decisions: [...allDecisions.values()],
    reviewedImage: isRejected && isNew ? null : { digest: sha256(bytes), size: bytes.length, executable },
  };
  if (!isAgentElementReview(review)) throw invalid();
  return { review, bytes, isRejected, isDecided };
}

export function elementDecision(value: unknown): EditorAiDecision {
  if (!isEditorAiDecision(value)) throw invalid();
  return value;
}
