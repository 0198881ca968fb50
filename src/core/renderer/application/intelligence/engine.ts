/*
 * Answers questions about symbols, queries and diagnostics through its ports, with an abort
 * controller as the one piece of state it owns. Recorded facts are gathered at once, while the
 * agent's account of them waits in a closure that the caller may run later; a diagnostic goes to
 * the agent directly. What the agent returns is checked in one place before it becomes a report.
 * Disposing aborts the signal that the lookups of decisions and tests share with the agent calls,
 * unless a caller gave its own.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { isFactSource } from '#contracts/shared/intelligence/code-facts.ts';
import type { IntelligenceSymbol } from '#contracts/shared/intelligence/semantic-index.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type {
  DiagnosticInput,
  IntelligencePorts,
  IntelligenceReport,
  IntentResult,
  WhyFact,
  WhyReport,
} from './contract.ts';

const MAX_SOURCES = 100;

/** Answers the window's questions about code: what git, tests and the team know first, and an agent only when asked. */
export class IdeIntelligence {
  readonly #ports: IntelligencePorts;
  readonly #ended = new AbortController();

  constructor(ports: IntelligencePorts) {
    this.#ports = ports;
  }

  async why(symbol: IntelligenceSymbol): Promise<WhyReport> {
    const { history, tests, decisions, supported, action } = this.#ports;
    const { signal } = this.#ended;
    // One that fails leaves the others to tell what they know.
    const answers = await Promise.allSettled([decisions(symbol, signal), history(symbol), tests(symbol, signal)]);
    // An abort would otherwise pass for failed sources, and `history` takes no signal, so its
    // answer can arrive after disposal.
    signal.throwIfAborted();
    const failure = answers.find((answer) => answer.status === 'rejected');
    // A null answer is fulfilled: two rejections and one null give a report without facts, not an
    // error.
    if (failure && answers.every(({ status }) => status === 'rejected')) throw failure.reason;
    if (failure) console.warn('[intelligence] a source of “why” failed:', failure.reason);
    const facts = distinct(answers.flatMap((answer) => (answer.status === 'fulfilled' ? (answer.value ?? []) : [])));
    const told = facts.map(({ text, source }) => ({ text, source }));
    const explain = async (): Promise<IntelligenceReport> =>
      reportOf(await action('code.why', { symbol, facts: told }, symbol.filePath, signal));
    return { symbol, facts, explain: supported('code.why') ? explain : undefined };
  }

  /** Finds code by what it does. Names stand in where nothing is found so. */
  async intent(query: string): Promise<IntentResult> {
    const answer = await this.#ports.search(query);
    if (answer.matches.length > 0 || query.trim() === '') return { ...answer, fallback: [] };
    return { ...answer, fallback: await this.#ports.named(query) };
  }

  async diagnostic(input: DiagnosticInput, signal = this.#ended.signal): Promise<IntelligenceReport> {
    const report = reportOf(await this.#ports.action('diagnostics.explain', input, input.filePath, signal));
    const rule = { kind: 'rule', url: input.ruleUrl } as const;
    // The rule's page leads the sources unless the agent named it, so 100 kept sources can become
    // 101.
    const isNamed = report.sources.some((source) => source.kind === 'rule' && source.url === rule.url);
    return isNamed || !isFactSource(rule) ? report : { ...report, sources: [rule, ...report.sources] };
  }

  fixDiagnostic(input: DiagnosticInput, report: IntelligenceReport): Promise<void> {
    return this.#ports.reviewFix(input, report, this.#ended.signal);
  }

  dispose(): void {
    this.#ended.abort();
  }
}

/** A commit that both of git's answers name is told once, by its first. */
function distinct(facts: readonly WhyFact[]): readonly WhyFact[] {
  // Order decides: of the commits a, b, a the first two stay.
  const commits = new Set<string>();
  return facts.filter(({ source }) => {
    if (source.kind !== 'commit') return true;
    const isNew = !commits.has(source.commit);
    commits.add(source.commit);
    return isNew;
  });
}

function reportOf(answer: unknown): IntelligenceReport {
  // Missing sources count as none, but null is not replaced by the default and throws below.
  const { explanation, sources = [] } = isRecord(answer) ? answer : {};
  if (typeof explanation !== 'string' || explanation === '' || !Array.isArray(sources)) {
    throw new Error(t('ai.intelligence.badReport'));
  }
  // Filtering comes first, so that malformed entries use up none of the places.
  return { explanation, sources: sources.filter(isFactSource).slice(0, MAX_SOURCES) };
}
