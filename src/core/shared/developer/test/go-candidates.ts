import type { TestCandidate } from './candidates.ts';

const GO_TEST = /^func\s+(Test[\p{L}\p{Nd}_]*)\s*\(\s*[\p{L}_][\p{L}\p{Nd}_]*\s+\*testing\.T\s*\)/u;

/** A test reaches to the line before the next function. */
export function goCandidates(lines: readonly string[]): TestCandidate[] {
  const starts = lines.flatMap((line, index) => (/^func\s/.test(line) ? [index] : []));
  return starts.flatMap((start, position) => {
    const name = GO_TEST.exec(lines[start] ?? '')?.[1];
    if (name === undefined) return [];
    return [{ name, selector: name, startLine: start + 1, endLine: starts[position + 1] ?? lines.length }];
  });
}
