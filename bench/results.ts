/*
 * Turns outcomes into rows of a Markdown table and keeps them in one results file with a section
 * for each bench. The file itself is the only store: it is read, split at its headings, changed in
 * one section and written as a whole.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { cpus } from 'node:os';
import type { Outcome } from './support/harness.ts';

const HEAD = `# Measured

Written by \`npm run bench\`. The ratios count: machines differ, and this one does other things too.
`;
const COLUMNS = '| | Vorn | beside | ratio | goal |\n| --- | ---: | ---: | ---: | --- |\n';

/**
 * Without a peer or a goal the cells stay empty, so a row has five columns in any case. A name
 * must not contain `|`, which would begin another cell.
 */
export function describeOutcome(outcome: Outcome): string {
  const { name, unit, value, peer, goal } = outcome;
  const parts = [
    name,
    `${figure(value)} ${unit}`,
    peer ? `${figure(peer.value)} ${unit} (${peer.name})` : '',
    peer ? `${figure(peer.ratio)} ×` : '',
    goal ? `${goal.text} ${goal.isReached ? '✓' : '✗'}` : '',
  ];
  return `| ${parts.join(' | ')} |`;
}

/** Replaces one bench's section of the results file and keeps those of the others. */
export function writeResults(file: string, bench: string, outcomes: readonly Outcome[]): void {
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  // The part before the first `## ` is the head, which is written anew. A file that does not exist
  // yields no sections.
  const sections = new Map(
    text
      .split(/^## /m)
      .slice(1)
      .map((section) => [section.slice(0, section.indexOf('\n')), section.slice(section.indexOf('\n') + 1).trim()]),
  );
  const day = new Date().toISOString().slice(0, 10);
  const machine = `${day}, ${cpus().length} × ${cpus()[0]?.model.trim()}`;
  sections.set(bench, `${machine}\n\n${COLUMNS}${outcomes.map(describeOutcome).join('\n')}`);
  const body = [...sections]
    .toSorted(([left], [right]) => left.localeCompare(right))
    .map(([name, section]) => `\n## ${name}\n\n${section}\n`);
  writeFileSync(file, HEAD + body.join(''));
}

/**
 * Keeps three significant digits: 1234.5 becomes `1,230` and 0.04567 becomes `0.0457`.
 */
function figure(value: number): string {
  return value.toLocaleString('en', { maximumSignificantDigits: 3 });
}
