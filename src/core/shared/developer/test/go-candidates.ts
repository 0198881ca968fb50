import type { TestCandidate } from './candidates.ts';

const GO_TEST = /^func\s+((?:Test|Fuzz)[\p{L}\p{Nd}_]*)\s*\(\s*[\p{L}_][\p{L}\p{Nd}_]*\s+\*testing\.[TF]\s*\)/u;
const GO_EXAMPLE = /^func\s+(Example[\p{L}\p{Nd}_]*)\s*\(\s*\)/u;
/** Without it an example is only compiled. */
const EXPECTED_OUTPUT = /^\s*\/\/\s*(?:unordered\s+)?output:/i;

/** What a plain `go test` runs. A test reaches to the line before the next function. */
export function goCandidates(lines: readonly string[]): TestCandidate[] {
  const starts = lines.flatMap((line, index) => (/^func\s/.test(line) ? [index] : []));
  return starts.flatMap((start, position) => {
    const line = lines[start] ?? '';
    const end = starts[position + 1] ?? lines.length;
    const isChecked = (): boolean => lines.slice(start, end).some((each) => EXPECTED_OUTPUT.test(each));
    const name = GO_TEST.exec(line)?.[1] ?? (isChecked() ? GO_EXAMPLE.exec(line)?.[1] : undefined);
    return name === undefined ? [] : [{ name, selector: name, startLine: start + 1, endLine: end }];
  });
}
