/** Fewer rounds say little on a machine that does other things too. */
const LEAST_ROUNDS = 7;

/** Does the work to measure. Answers its measure, or nothing when the time it takes is the measure. */
export type Run = () => Promise<number | void> | number | void;

export interface Contest {
  readonly name: string;
  readonly run: Run;
  /** What the same work costs elsewhere, measured in turn with `run`. */
  readonly peer?: { readonly name: string; readonly run: Run };
  readonly rounds?: number;
  /** "ms" when absent. */
  readonly unit?: string;
  /** The figure to keep to: of the ratio to the peer, of what is more than the peer's, or of the measure itself. */
  readonly atMost?: { readonly ratio: number } | { readonly more: number } | { readonly value: number };
  /** The middle of all rounds when absent. */
  readonly counts?: 'middle' | 'worst';
}

export interface Outcome {
  readonly name: string;
  readonly unit: string;
  readonly value: number;
  readonly peer: { readonly name: string; readonly value: number; readonly ratio: number } | null;
  readonly goal: { readonly text: string; readonly isReached: boolean } | null;
}

export type Compare = (contest: Contest) => Promise<Outcome>;

/**
 * A file `NAME.bench.ts` exports one of these as its default: it prepares what it needs, hands each piece of work
 * to `compare` and cleans up.
 */
export type Bench = (compare: Compare) => Promise<void>;

/** Measures our work and the peer's in turn, so that whatever else the machine does meets both. */
export async function compare(contest: Contest): Promise<Outcome> {
  const { name, run, peer, rounds = 9, unit = 'ms', counts = 'middle' } = contest;
  const ours: number[] = [];
  const theirs: number[] = [];
  // The first round only warms both up.
  for (let round = 0; round <= Math.max(rounds, LEAST_ROUNDS); round++) {
    const turns = [async () => ours.push(await measure(run)), async () => peer && theirs.push(await measure(peer.run))];
    for (const turn of round % 2 === 0 ? turns : turns.toReversed()) await turn();
  }
  const pick = counts === 'worst' ? worst : middle;
  const value = pick(ours.slice(1));
  const peerValue = pick(theirs.slice(1));
  const against = peer ? { name: peer.name, value: peerValue, ratio: value / peerValue } : null;
  return { name, unit, value, peer: against, goal: judge(contest, value, peerValue) };
}

async function measure(run: Run): Promise<number> {
  const start = performance.now();
  return (await run()) ?? performance.now() - start;
}

function judge({ atMost, unit = 'ms' }: Contest, value: number, peerValue: number): Outcome['goal'] {
  if (!atMost) return null;
  if ('ratio' in atMost) return { text: `at most ${atMost.ratio} ×`, isReached: value / peerValue <= atMost.ratio };
  if ('more' in atMost)
    return { text: `at most ${atMost.more} ${unit} more`, isReached: value - peerValue <= atMost.more };
  return { text: `at most ${atMost.value} ${unit}`, isReached: value <= atMost.value };
}

export function middle(values: readonly number[]): number {
  return percentile(values, 0.5);
}

/** The value that this share of all values does not exceed. */
export function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((left, right) => left - right);
  return sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? Number.NaN;
}

function worst(values: readonly number[]): number {
  return percentile(values, 1);
}
