/** Turns what the window knows of a file into facts about its lines. */
import type { SymbolCitation } from '#contracts/plugin-api/services/knowledge/contracts.ts';
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { CodeFact, IntelligenceRange } from '#contracts/shared/intelligence/code-facts.ts';
import type { FileChurn } from '#contracts/shared/intelligence/history.ts';
import type { IntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import { formatNumber, formatTenths } from '../../ui/views/format.ts';
import type { CoveredLine } from '../../workbench/editor/insights/coverage-index.ts';
import type { HotLine } from '../../workbench/editor/insights/profile-gutter.ts';

const MAX_ID = 512;
const MAX_LABEL = 2048;
/** Fewer are the ordinary life of a function. */
const CHANGES_WORTH_A_LENS = 3;
/** Functions, methods, constructors and what holds them. */
const LENS_KINDS: ReadonlySet<number> = new Set([5, 6, 9, 11, 12, 23]);

export interface FactDocument {
  readonly filePath: string;
  readonly revision: string;
}

/**
 * Lines count from zero here and both ends belong to the range, so a single line has `from` equal
 * to `to`. Callers that hold lines counted from one subtract one before they call.
 */
function lineRange(from: number, to = from): IntelligenceRange {
  return { start: { line: from, character: 0 }, end: { line: to, character: 0 } };
}

/**
 * Folds neighbouring lines of the same state into one fact, which needs the lines in ascending
 * order. Any status other than 'covered' counts as uncovered.
 */
export function coverageFacts(document: FactDocument, lines: readonly CoveredLine[]): CodeFact[] {
  const runs: { from: number; to: number; isCovered: boolean }[] = [];
  for (const { line, status } of lines) {
    const isCovered = status === 'covered';
    const last = runs.at(-1);
    if (last?.isCovered === isCovered && last.to === line - 2) last.to = line - 1;
    else runs.push({ from: line - 1, to: line - 1, isCovered });
  }
  return runs.map(({ from, to, isCovered }) => {
    const range = lineRange(from, to);
    return {
      ...document,
      id: `coverage:${from}`,
      kind: 'coverage',
      label: t(isCovered ? 'ai.intelligence.covered' : 'ai.intelligence.uncovered'),
      range,
      value: isCovered ? 100 : 0,
      source: { kind: 'location', filePath: document.filePath, range },
    };
  });
}

/**
 * The value is held within 0 to 100 for the painting, while the label tells the share as it was
 * measured. Lines of zero or below have no place in the text and are dropped.
 */
export function cpuFacts(document: FactDocument, lines: readonly HotLine[]): CodeFact[] {
  return lines
    .filter(({ line }) => line > 0)
    .map(({ line, percent }) => {
      const range = lineRange(line - 1);
      return {
        ...document,
        id: `cpu:${line}`,
        kind: 'cpu',
        label: t('ai.intelligence.cpuShare', { percent: shown(percent) }),
        range,
        value: Math.max(0, Math.min(100, percent)),
        source: { kind: 'location', filePath: document.filePath, range },
      };
    });
}

/** Of the newest run that has anything to say about the file. */
export function failureFacts(document: FactDocument, relative: string, history: readonly TestRunResult[]): CodeFact[] {
  // The search goes from the end, so the history must have its newest run last. Asking the
  // generator for one node stops the walk at the first match. A newer run in which the file's
  // tests pass thereby hides the failures of older ones.
  const last = history.findLast(({ roots }) => nodesIn(roots, relative).next().value !== undefined);
  const failed = last
    ? [...nodesIn(last.roots, relative)].filter(({ status }) => status !== 'passed' && status !== 'skipped')
    : [];
  return failed.map((node) => {
    const frame = node.stack?.find(({ location }) => location?.path === relative)?.location;
    const range = lineRange(Math.max(1, frame?.line ?? node.location?.line ?? 1) - 1);
    return {
      ...document,
      id: `failure:${node.id}`.slice(0, 512),
      kind: 'failure',
      label: [node.name, node.message].filter(Boolean).join(': ').slice(0, MAX_LABEL) || node.id.slice(0, MAX_LABEL),
      range,
      source: { kind: 'location', filePath: document.filePath, range },
    };
  });
}

/**
 * Walks depth first, a node before its children, and goes into groups that are not yielded
 * themselves. Being lazy, it costs no more than its caller consumes.
 */
function* nodesIn(nodes: readonly TestResultNode[], relative: string): Generator<TestResultNode, undefined, void> {
  for (const node of nodes) {
    if (node.kind === 'test' && node.location?.path === relative) yield node;
    yield* nodesIn(node.children, relative);
  }
  return undefined;
}

/**
 * `from` and `to` go into the range unshifted, unlike the lines of coverage and CPU facts. The
 * value falls with age: with `days` at 90, an age of 0 gives 100, 30 gives 67, and 90 or more
 * gives 0.
 */
export function churnFacts(document: FactDocument, { lines, days }: FileChurn): CodeFact[] {
  return lines.map(({ from, to, commit, summary, age }) => ({
    ...document,
    id: `churn:${from}`,
    kind: 'churn',
    label: t('ai.intelligence.changed', { count: age, summary }).slice(0, MAX_LABEL),
    range: lineRange(from, to),
    value: Math.round(Math.max(0, 1 - age / days) * 100),
    source: { kind: 'commit', commit, filePath: document.filePath },
  }));
}

/** Who owns a declaration, and what reviews said of it. Decisions answer "why" alone. */
export function knowledgeFacts(
  document: FactDocument,
  { name, range }: IntelligenceSymbol,
  citations: readonly SymbolCitation[],
): CodeFact[] {
  // The declaration's start line is part of the id, so one entry cited for two declarations on
  // different lines gives two distinct facts. An empty title falls through to the text, and an
  // empty text to the symbol's name.
  return citations.flatMap(({ id, kind, title, text, value }) =>
    kind === 'decision'
      ? []
      : [
          {
            ...document,
            id: `${kind}:${range.start.line}:${id}`.slice(0, MAX_ID),
            kind,
            label: (title || text || name).slice(0, MAX_LABEL),
            range,
            ...(value !== undefined && { value }),
            source: { kind: 'knowledge', id },
          },
        ],
  );
}

/** Whether facts stand above it. */
export function isDeclaration({ kind }: IntelligenceSymbol): boolean {
  return LENS_KINDS.has(kind);
}

/** What stands above a declaration: one line for each kind that has something to say about it. */
export function lensFacts(
  facts: readonly CodeFact[],
  symbols: readonly IntelligenceSymbol[],
): { readonly line: number; readonly title: string }[] {
  // Each declaration is matched by itself, so a fact inside a method also counts for the class
  // around it.
  return symbols.filter(isDeclaration).flatMap(({ range, revision }) => {
    // Facts of an earlier text would stand above the wrong declaration.
    const within = facts.filter(
      (fact) =>
        fact.revision === revision &&
        fact.range.start.line <= range.end.line &&
        fact.range.end.line >= range.start.line,
    );
    const line = range.start.line + 1;
    return lensTitles(within, range).map((title) => ({ line, title }));
  });
}

function lensTitles(facts: readonly CodeFact[], { start, end }: IntelligenceRange): string[] {
  const of = (kind: CodeFact['kind']): CodeFact[] => facts.filter((fact) => fact.kind === kind);
  const titles: string[] = [];
  const lengthOf = ({ range }: CodeFact): number =>
    Math.min(range.end.line, end.line) - Math.max(range.start.line, start.line) + 1;
  const measured = of('coverage').reduce((sum, fact) => sum + lengthOf(fact), 0);
  const covered = of('coverage').reduce((sum, fact) => sum + (fact.value === 100 ? lengthOf(fact) : 0), 0);
  // Lines without coverage data are in neither sum, and with none measured there is nothing to
  // divide by. Rounding down keeps 199 of 200 lines at 99, so that 100 means every measured line.
  if (measured > 0)
    titles.push(t('ai.intelligence.coverageShare', { percent: Math.floor((covered * 100) / measured) }));
  // A line's share holds that of what it calls, so that a sum would count the same time twice.
  const hottest = Math.max(0, ...of('cpu').map(({ value = 0 }) => value));
  if (hottest >= 1) titles.push(t('ai.intelligence.cpuShare', { percent: shown(hottest) }));
  const failures = of('failure').length;
  if (failures > 0) titles.push(t('ai.intelligence.failures', { count: failures }));
  // Several stretches of one commit count once: the commits a, a, b, c, c make three, which just
  // reaches the threshold.
  const commits = new Set(of('churn').map(({ source }) => (source.kind === 'commit' ? source.commit : ''))).size;
  if (commits >= CHANGES_WORTH_A_LENS) titles.push(t('ai.intelligence.changes', { count: commits }));
  const owners = of('owner').map(({ label }) => label);
  return [...titles, ...owners];
}

function shown(percent: number): string {
  // 5.25 keeps its tenths, while 12.6 is shown as 13.
  return percent < 10 ? formatTenths(percent) : formatNumber(Math.round(percent));
}
