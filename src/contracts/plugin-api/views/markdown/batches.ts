/** A rule is asked only about the regions that its selector matched, in a few bounded batches under one clock. */
import { utf8Length } from '../../../shared/json/utf8.ts';
import { asText } from '../../contracts/own.ts';
import { membersOf } from '../../workers/argument-primitives/primitives.ts';
import { PLUGIN_MARKDOWN_AST_LIMITS, PLUGIN_MARKDOWN_BATCH_LIMITS, PLUGIN_MARKDOWN_COLD_LIMITS } from './limits.ts';
import { refusal, unrefused, type PluginMarkdownRefusal, type Unrefused } from './refusal.ts';

/** In UTF-16 units. */
export interface PluginMarkdownRegion {
  /**
   * Included in the region, while `to` is excluded, as with `slice`.
   */
  readonly from: number;
  readonly to: number;
}

export interface PluginMarkdownBatch {
  readonly index: number;
  readonly regions: readonly PluginMarkdownRegion[];
  readonly bytes: number;
}

export type PluginMarkdownBatchPlan =
  | Unrefused<{ batches: readonly PluginMarkdownBatch[]; bytes: number }>
  | PluginMarkdownRefusal;

/**
 * The presence of `reason` marks a failure; the settling step tests for that member and not for
 * its value.
 */
export type PluginMarkdownBatchResult = { readonly patches: readonly unknown[] } | { readonly reason: string };

/** What the rule can read of the region. */
export function pluginMarkdownRegionBytes(source: string, { from, to }: PluginMarkdownRegion): number {
  // Positions count UTF-16 units but budgets count bytes: a region 0..2 over 'яя' is 4 bytes.
  return utf8Length(source.slice(from, to));
}

/**
 * Fills batches in source order and never splits a region. One that can't be placed refuses the
 * whole plan, and an empty list gives a plan with no batches.
 */
export function planPluginMarkdownBatches(
  source: unknown,
  regions: readonly PluginMarkdownRegion[],
  limits: { readonly batchBytes: number; readonly batches: number } = PLUGIN_MARKDOWN_AST_LIMITS,
): PluginMarkdownBatchPlan {
  // An absent source reads as empty text, in which only empty regions at 0 are valid.
  const text = asText(source ?? '');
  const issue = regionsIssue(text, regions);
  if (issue) return refusal('markdown_batch_invalid_regions', issue);
  const tooMuch = (detail: string) => refusal('markdown_batch_capacity_exceeded', detail);
  const batches: { index: number; regions: PluginMarkdownRegion[]; bytes: number }[] = [];
  let bytes = 0;
  for (const { from, to } of regions) {
    const size = pluginMarkdownRegionBytes(text, { from, to });
    if (size > limits.batchBytes) {
      return tooMuch(`a region of ${size} bytes does not fit one batch of ${limits.batchBytes}`);
    }
    let open = batches.at(-1);
    // With 100 bytes a batch, regions of 60, 30 and 20 become [60, 30] and [20], because 90 + 20
    // exceeds 100. The batch limit matters only here, when another one must be opened.
    if (!open || open.bytes + size > limits.batchBytes) {
      if (batches.length >= limits.batches) return tooMuch(`this subset needs more than ${limits.batches} batches`);
      open = { index: batches.length, regions: [], bytes: 0 };
      batches.push(open);
    }
    open.regions.push({ from, to });
    open.bytes += size;
    bytes += size;
  }
  return unrefused({ batches, bytes });
}

function regionsIssue(text: string, regions: unknown): string | null {
  if (!Array.isArray(regions)) return 'a matched subset must be a list of regions';
  // The end of the previous region. After 0..5, a region 5..8 is accepted and 4..8 refused; empty
  // regions pass.
  let end = 0;
  for (const region of regions) {
    const { from, to } = membersOf(region);
    if (!isInteger(from) || !isInteger(to)) return 'every region must name a source range';
    if (from < end || to < from || to > text.length) return `a region ${from}..${to} is not inside the source in order`;
    end = to;
  }
  return null;
}

/**
 * Wraps the built-in only to narrow the type, which `Number.isInteger` itself doesn't do.
 */
function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}

/** All or nothing: a document is never drawn half by a rule. `results` is by batch index. */
export function settlePluginMarkdownBatchGroup(
  plan: PluginMarkdownBatchPlan,
  results: ReadonlyMap<number, PluginMarkdownBatchResult>,
): Unrefused<{ published: readonly unknown[] }> | PluginMarkdownRefusal {
  // A refused plan is handed on unchanged, so its own reason reaches the caller.
  if (plan.reason !== null) return plan;
  const answers: (readonly unknown[])[] = [];
  // Follows the plan and not the map, so patches come out in batch order whatever order the
  // answers arrived in, and results for other indexes are ignored.
  for (const { index } of plan.batches) {
    // Silence counts as failure. The first failed batch discards the answers already collected.
    const result = results.get(index) ?? { reason: 'the batch did not answer' };
    if ('reason' in result) return refusal('markdown_batch_failed', `batch ${index}: ${result.reason}`);
    answers.push(result.patches);
  }
  return unrefused({ published: answers.flat() });
}

/**
 * All batches of a group draw on this one budget, so time spent on an early batch shortens what is
 * left for later ones.
 */
export function pluginMarkdownGroupRemainingMs(startedAt: number, now: number): number {
  return remaining(PLUGIN_MARKDOWN_BATCH_LIMITS.groupMs, startedAt, now);
}

/** How much longer drawings wait for a rule whose plugin was asked for at `startedAt`. */
export function pluginMarkdownColdRemainingMs(startedAt: number, now: number): number {
  return remaining(PLUGIN_MARKDOWN_COLD_LIMITS.totalMs, startedAt, now);
}

/** The time that such a rule has for its first run. */
export function pluginMarkdownDispatchDeadlineMs(startedAt: number, now: number): number {
  // The first run gets its own limit or what remains of the total wait, whichever is shorter.
  return Math.min(PLUGIN_MARKDOWN_COLD_LIMITS.transformMs, pluginMarkdownColdRemainingMs(startedAt, now));
}

function remaining(totalMs: number, startedAt: number, now: number): number {
  // The inner bound treats a clock that went backwards as no time passed, so the result never
  // exceeds the total. Of 1000 ms started at 500, 1000 remain at 400, 700 at 800, and 0 at 1700.
  return Math.max(0, totalMs - Math.max(0, now - startedAt));
}
