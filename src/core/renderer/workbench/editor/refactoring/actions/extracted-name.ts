import type { Span } from '../../contract.ts';

const DECLARATION = /\b(?:const|let|var|function|def)[ \t]+([A-Za-z_$][\w$]*)|^[ \t]*([A-Za-z_]\w*)[ \t]*=(?!=)/dgm;

/**
 * Where the new text declares the name that an extraction made up. Between the place that it left and the place that it
 * went to, other names may be declared: one that the old text did not have goes first.
 */
export function extractedNameSpan(before: string, after: string): Span | null {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let suffix = 0;
  while (suffix < shorter - start && before.at(-1 - suffix) === after.at(-1 - suffix)) suffix++;
  const end = after.length - suffix;

  const linesFrom = start === 0 ? 0 : after.lastIndexOf('\n', start - 1) + 1;
  const lineBreak = after.indexOf('\n', end);
  const lines = after.slice(linesFrom, lineBreak < 0 ? after.length : lineBreak);
  const declared = [...lines.matchAll(DECLARATION)]
    .map(({ indices }) => (indices![1] ?? indices![2])!)
    .map(([from, to]) => ({ from: linesFrom + from, to: linesFrom + to }))
    .filter(({ from, to }) => from < end && to > start);
  const oldNames = new Set(before.match(/[\w$]+/g));
  return declared.find(({ from, to }) => !oldNames.has(after.slice(from, to))) ?? declared[0] ?? null;
}
