/** Whether an agent's change made the project faster. Host and window compute it alike, and trust no stored verdict. */
import { canonicalJson2 } from '../../json/canonical.ts';
import { distinct, listOf, oneOf, shape, type Test, type Tested } from '../../records/shapes.ts';
import { validateAgentActionGraph } from '../graph.ts';
import { isAgentSourceId } from '../values.ts';
import { isGenerationProof } from './generation-proof.ts';

export const IDE_BENCHMARK_LIMITS = Object.freeze({
  /** Measurements of each side. */
  minRepeats: 3,
  maxRepeats: 20,
  /** A difference counts where chance explains it less often than this. */
  significance: 0.05,
});
const { minRepeats, maxRepeats, significance } = IDE_BENCHMARK_LIMITS;
const RECORD_BYTES = 32_768;

const isNumber: Test<number> = (value): value is number => Number.isFinite(value);
const isMeasurement: Test<number> = (value): value is number => isNumber(value) && value > 0;
const isSample = listOf(isMeasurement, minRepeats, maxRepeats);

const isSummary = shape({ median: isNumber, min: isNumber, max: isNumber, iqr: isNumber });
export type MeasurementSummary = Tested<typeof isSummary>;

const isAssessment = shape({
  schemaVersion: oneOf(1),
  before: isSample,
  after: isSample,
  beforeSummary: isSummary,
  afterSummary: isSummary,
  /** The Mann-Whitney statistic of the candidate. */
  u: isNumber,
  /** How often chance alone would rank the candidate as low. */
  p: isNumber,
  improvementPercent: isNumber,
  outcome: oneOf('improved', 'unverified'),
  method: oneOf('mann-whitney-exact-one-sided'),
});
export type IdeBenchmarkAssessment = Tested<typeof isAssessment>;

export function measurements(values: readonly number[]): MeasurementSummary {
  const sorted = values.toSorted((left, right) => left - right);
  const quantile = (fraction: number): number => {
    const position = (sorted.length - 1) * fraction;
    const lower = Math.floor(position);
    return sorted[lower]! + (sorted[Math.ceil(position)]! - sorted[lower]!) * (position - lower);
  };
  return { median: quantile(0.5), min: sorted[0]!, max: sorted.at(-1)!, iqr: quantile(0.75) - quantile(0.25) };
}

interface DoubledRank {
  readonly rank: number;
  readonly isCandidate: boolean;
}

/** Equal values share the mean of their ranks. All ranks are doubled, so that each is a whole number. */
function doubledRanks(before: readonly number[], after: readonly number[]): DoubledRank[] {
  const sorted = [
    ...before.map((value) => ({ value, isCandidate: false })),
    ...after.map((value) => ({ value, isCandidate: true })),
  ].sort((left, right) => left.value - right.value);
  return sorted.map(({ value, isCandidate }) => {
    const start = sorted.findIndex((each) => each.value === value);
    const end = sorted.findLastIndex((each) => each.value === value) + 1;
    return { rank: start + 1 + end, isCandidate };
  });
}

const sum = (values: Iterable<number>): number => Iterator.from(values).reduce((total, value) => total + value, 0);

/** Of all ways to choose so many of the ranks, the share whose sum is at most the observed one. */
function shareAtMost(observed: number, ranks: readonly number[], chosen: number): number {
  const maxSum = chosen * 2 * ranks.length;
  const ways = Array.from({ length: chosen + 1 }, () => new Float64Array(maxSum + 1));
  ways[0]![0] = 1;
  for (const [index, rank] of ranks.entries()) {
    for (let count = Math.min(chosen, index + 1); count >= 1; count -= 1) {
      const [fewer, same] = [ways[count - 1]!, ways[count]!];
      for (let total = maxSum; total >= rank; total -= 1) same[total]! += fewer[total - rank]!;
    }
  }
  return sum(ways[chosen]!.subarray(0, observed + 1)) / sum(ways[chosen]!);
}

export function assessIdeBenchmark(before: readonly number[], after: readonly number[]): IdeBenchmarkAssessment {
  if (!isSample(before) || !isSample(after)) throw new Error('Benchmark repetition/measurement budget is invalid');
  const ranks = doubledRanks(before, after);
  const observed = sum(ranks.filter(({ isCandidate }) => isCandidate).map(({ rank }) => rank));
  const p = shareAtMost(
    observed,
    ranks.map(({ rank }) => rank),
    after.length,
  );
  const [beforeSummary, afterSummary] = [measurements(before), measurements(after)];
  const improvementPercent = (100 * (beforeSummary.median - afterSummary.median)) / beforeSummary.median;
  return {
    schemaVersion: 1,
    before: [...before],
    after: [...after],
    beforeSummary,
    afterSummary,
    u: observed / 2 - (after.length * (after.length + 1)) / 2,
    p,
    improvementPercent,
    outcome: p < significance && improvementPercent > 0 ? 'improved' : 'unverified',
    method: 'mann-whitney-exact-one-sided',
  };
}

const runIds = listOf(isAgentSourceId, minRepeats, maxRepeats);

const hasVerificationForm = shape({
  assessment: isAssessment,
  /** One for each measurement. */
  beforeRunIds: runIds,
  afterRunIds: runIds,
  /** Of the candidate. */
  tests: oneOf('passed', 'failed', 'unverified'),
  /** Of every copy that was opened, those for the tests too. */
  generationProofs: distinct(listOf(isGenerationProof, 2, 4 * maxRepeats), ({ generationId }) => generationId),
});
export type IdeBenchmarkVerification = Tested<typeof hasVerificationForm>;

export function validateIdeBenchmarkVerification(value: unknown): value is IdeBenchmarkVerification {
  if (!validateAgentActionGraph(value, RECORD_BYTES) || !hasVerificationForm(value)) return false;
  const { assessment, beforeRunIds, afterRunIds } = value;
  const { before, after } = assessment;
  return (
    beforeRunIds.length === before.length &&
    afterRunIds.length === after.length &&
    new Set([...beforeRunIds, ...afterRunIds]).size === before.length + after.length &&
    canonicalJson2(assessment) === canonicalJson2(assessIdeBenchmark(before, after))
  );
}
