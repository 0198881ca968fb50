/*
 * Turns Markdown source into markup strings through a compute pool that bounds the number of
 * workers and their summed cost. A render checks its cost, posts a request and gets back encoded
 * parts with a lease on the pool's budget. It decodes the parts before it gives the lease back, so
 * replies still being decoded hold back further jobs.
 */
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { CreateWorker } from '../jobs/worker-job.ts';
import { BrowserComputePool } from './compute-pool.ts';
import { MARKDOWN_RENDER_BUDGET, MARKDOWN_RENDER_JOBS, MARKDOWN_RENDER_TIMEOUT_MS, MAX_ERROR_UNITS } from './limits.ts';
import { decodeMarkup } from './markup-bytes.ts';
import { markdownRenderCost, type MarkdownRenderInput } from './render-request.ts';

const INVALID_REPLY = 'Invalid Markdown preview reply';

/** Renders Markdown off the page's thread, each text in a worker of its own. */
export class MarkdownRenderPool {
  readonly #pool: BrowserComputePool<readonly Uint8Array[]>;

  constructor(create: CreateWorker = createRenderWorker, clock?: Clock) {
    const settings = {
      create,
      name: 'Markdown preview',
      jobs: MARKDOWN_RENDER_JOBS,
      bytes: MARKDOWN_RENDER_BUDGET,
      timeoutMs: MARKDOWN_RENDER_TIMEOUT_MS,
      receive: readReply,
    };
    this.#pool = new BrowserComputePool(settings, clock);
  }

  /** The markup of each segment, or of the whole source. It must be sanitised before it is shown. */
  async render(input: MarkdownRenderInput, signal: AbortSignal): Promise<readonly string[]> {
    signal.throwIfAborted();
    const cost = markdownRenderCost(input);
    if (cost > MARKDOWN_RENDER_BUDGET) throw new Error('Markdown preview exceeds its source limit');
    const { source, plain, claimed, segments } = input;
    // The worker gets plain data: `claimed` becomes an array, and segments keep only their range.
    const request = {
      source,
      plain,
      claimed: [...claimed],
      ...(segments && { segments: segments.map(({ from, to }) => ({ from, to })) }),
    };
    const { value, release } = await this.#pool.compute(request, cost, signal);
    try {
      // One part for each segment, or a single one without segments; an empty segment list expects
      // none.
      if (value.length !== (segments?.length ?? 1)) throw new Error(INVALID_REPLY);
      const markup = await Promise.all(value.map(decodeMarkup));
      signal.throwIfAborted();
      return markup;
    } finally {
      // Runs after a bad count or a failed decoding too; otherwise the cost would stay taken and
      // later renders could wait for good.
      release();
    }
  }
}

/** The pool that all previews of the window share. */
export const markdownRenderPool = new MarkdownRenderPool();

function createRenderWorker(): Worker {
  return new Worker('workers/markdown-render.js', { type: 'module' });
}

/**
 * An empty `markup` list passes here and is caught by the count in `render`.
 */
function readReply(reply: unknown): readonly Uint8Array[] {
  const { ok, markup, error } = (reply ?? {}) as { ok?: unknown; markup?: unknown; error?: unknown };
  if (ok === true && Array.isArray(markup) && markup.every((part) => part instanceof Uint8Array)) return markup;
  throw new Error(typeof error === 'string' ? error.slice(0, MAX_ERROR_UNITS) : INVALID_REPLY);
}
