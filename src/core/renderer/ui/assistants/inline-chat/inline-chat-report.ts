/** What an agent answers about a selection, and whether the change that it prepared is just that. */
import { validateAgentActionGraph } from '#contracts/shared/ai-tasks/graph.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { oneOf, shape, text, type Tested } from '#contracts/shared/records/shapes.ts';

export const INLINE_CHAT_REPORT = 'ide.inline-chat@1';
const REPORT_BYTES = 256 * 1024;

const hasForm = shape({
  schema: oneOf(INLINE_CHAT_REPORT),
  /** Of the request's origin. */
  revision: text(1, 256),
  explanation: text(0, 16_384),
  /** Of the selection. */
  replacement: text(0, 65_536),
});
export type IdeInlineChatReport = Tested<typeof hasForm>;

/**
 * The size of the whole value is bounded before its members are looked at.
 */
export function isIdeInlineChatReport(value: unknown): value is IdeInlineChatReport {
  return validateAgentActionGraph(value, REPORT_BYTES) && hasForm(value);
}

export interface PreparedInlineEdit {
  readonly edit: unknown;
  readonly computedBaselines: readonly { readonly content: string | null }[];
}

/** Whether an edit replaces exactly the characters from `from` to `to` of the document `before`, and nothing else. */
export function matchesInlinePreparedEdit(
  { edit, computedBaselines }: PreparedInlineEdit,
  uri: string,
  before: string,
  from: number,
  to: number,
  replacement: string,
): boolean {
  // The change must have been computed from the very text that the selection was taken from. A
  // baseline of null does not match either.
  if (computedBaselines.length !== 1 || computedBaselines[0]!.content !== before) return false;
  // Edits listed under `changes` would not be compared below, so an edit that has them is refused.
  if (!isRecord(edit) || edit['changes'] !== undefined) return false;
  const change = only(edit['documentChanges']);
  if (!isRecord(change) || !isRecord(change['textDocument']) || change['textDocument']['uri'] !== uri) return false;
  const replaced = only(change['edits']);
  if (!isRecord(replaced)) return false;
  const lines = before.split('\n');
  const whole = {
    start: { line: 0, character: 0 },
    end: { line: lines.length - 1, character: lines.at(-1)!.length },
  };
  // The edit has to rewrite the whole document, and the selection shows just in its text. With
  // that document, `from` 4, `to` 5 and '2', the text must be 'a = 2\nb = 1\n'.
  return (
    sameRange(replaced['range'], whole) &&
    replaced['newText'] === before.slice(0, from) + replacement + before.slice(to)
  );
}

/**
 * None and several both give undefined, which the callers refuse as no record.
 */
function only(list: unknown): unknown {
  return Array.isArray(list) && list.length === 1 ? list[0] : undefined;
}

interface Range {
  readonly start: { readonly line: number; readonly character: number };
  readonly end: { readonly line: number; readonly character: number };
}

function sameRange(given: unknown, { start, end }: Range): boolean {
  const isAt = (position: unknown, expected: Range['start']): boolean =>
    isRecord(position) && position['line'] === expected.line && position['character'] === expected.character;
  return isRecord(given) && isAt(given['start'], start) && isAt(given['end'], end);
}
