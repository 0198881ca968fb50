/*
 * Sends a structure request to a pooled worker and turns the packed reply into checked, frozen
 * ranges. The cost is worked out first and throws for a bad request before the pool is asked. The
 * reply is then adopted in slices, so a long one doesn't block the page, and the pool's hold is
 * released however that ends.
 */
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { BrowserComputePool } from '../render/compute-pool.ts';
import { MARKDOWN_STRUCTURE_BUDGET, MARKDOWN_STRUCTURE_JOBS, MARKDOWN_STRUCTURE_TIMEOUT_MS } from './limits.ts';
import {
  adoptStructure,
  type MarkdownStructure,
  markdownStructureCost,
  type MarkdownStructureInput,
  packedMarkdownStructure,
} from './structure-messages.ts';

/**
 * Steps taken before the page gets a turn; `adoptStructure` yields about once for each range.
 */
const RANGES_PER_SLICE = 2000;

const pool = new BrowserComputePool({
  create: () => new Worker('workers/markdown-structure-worker.js', { type: 'module' }),
  name: 'Markdown structure',
  jobs: MARKDOWN_STRUCTURE_JOBS,
  bytes: MARKDOWN_STRUCTURE_BUDGET,
  timeoutMs: MARKDOWN_STRUCTURE_TIMEOUT_MS,
  // Passed on unchecked; `packedMarkdownStructure` does the checking, as it needs the request too.
  receive: (reply) => reply,
});

/** Finds the selectors' regions off the page's thread. */
export async function findMarkdownStructure(
  input: MarkdownStructureInput,
  signal: AbortSignal,
): Promise<MarkdownStructure> {
  const { value, release } = await pool.compute({ ...input }, markdownStructureCost(input), signal);
  try {
    const steps = adoptStructure(packedMarkdownStructure(value, input), input);
    const structure = await runSteps(
      steps,
      new CooperativeTask(RANGES_PER_SLICE, MessageChannel),
      () => !signal.aborted,
    );
    // An abort stops the steps early and leaves no structure. Throwing here keeps that from
    // reaching the return below.
    signal.throwIfAborted();
    return structure!;
  } finally {
    // Only now, since the packed data is in use until the last step.
    release();
  }
}
