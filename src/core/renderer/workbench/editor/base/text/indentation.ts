import type { Text } from '@codemirror/state';
import type { DetectedIndent, EditorSettings, IndentRecord } from '../../contract.ts';

/** Lines that tell a file's indentation; more would only cost time. */
const SAMPLED_LINES = 5_000;
/** Wider steps are alignment, not indentation. */
const WIDEST_STEP = 8;

/** The text of one indentation level. */
export function indentStringFor(indent: IndentRecord): string {
  return indent.useTabs ? '\t' : ' '.repeat(indent.size);
}

/** The indentation in effect: the detected one, else spaces of the tab size. */
export function indentInEffect({ tabSize }: EditorSettings, detected: DetectedIndent | null): IndentRecord {
  return { useTabs: detected?.useTabs ?? false, size: detected?.size ?? tabSize };
}

/**
 * Reads how a text indents, from the steps between its lines. The continued lines of a block comment (" * …") stand one
 * column in and tell nothing. Null when the text doesn't say.
 */
export function detectIndent(text: Text): DetectedIndent | null {
  const steps = new Map<number, number>();
  let tabLines = 0;
  let spaceLines = 0;
  let width = 0;
  for (const line of text.iterLines(1, Math.min(SAMPLED_LINES, text.lines) + 1)) {
    const lead = /^[ \t]*/.exec(line)![0];
    const rest = line.slice(lead.length);
    if (rest.trim() === '' || (rest.startsWith('*') && lead.length === width + 1)) continue;
    if (lead.includes('\t')) {
      tabLines++;
      continue;
    }
    if (lead) spaceLines++;
    const step = Math.abs(lead.length - width);
    if (step >= 1 && step <= WIDEST_STEP) steps.set(step, (steps.get(step) ?? 0) + 1);
    width = lead.length;
  }
  // How wide a tab is drawn is for its reader to say.
  if (tabLines > 0 && tabLines >= spaceLines) return { useTabs: true };
  const [commonest] = [...steps].sort(([leftStep, left], [rightStep, right]) => right - left || leftStep - rightStep);
  return spaceLines > 0 && commonest ? { useTabs: false, size: commonest[0] } : null;
}
