import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { CreateWorker } from '../../jobs/worker-job.ts';
import { BrowserComputePool } from './compute-pool.ts';
import {
  MARKDOWN_RENDER_BUDGET,
  MARKDOWN_RENDER_JOBS,
  MARKDOWN_RENDER_TIMEOUT_MS,
  MAX_ERROR_UNITS,
} from '../limits.ts';
import { markdownRenderCost, type MarkdownRenderInput, type MarkdownSource } from './render-request.ts';
import type { RenderedDocument } from '../rendered-document.ts';

const INVALID_REPLY = 'Invalid Markdown preview reply';

/** What a worker answers: the markup of each part, or one document in blocks. */
type Rendered = readonly Uint8Array[] | RenderedDocument;

/** Renders Markdown off the page's thread, each text in a worker of its own. */
export class MarkdownRenderPool {
  readonly #pool: BrowserComputePool<Rendered>;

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
    const rendered = await this.#compute(input, {}, signal);
    if (!Array.isArray(rendered) || rendered.length !== (input.segments?.length ?? 1)) throw new Error(INVALID_REPLY);
    const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
    return rendered.map((part: Uint8Array) => decoder.decode(part));
  }

  /** The whole source as a document in blocks, which must be sanitised too. A draft comes sooner, without colours. */
  async renderDocument(
    input: MarkdownRenderInput<MarkdownSource>,
    signal: AbortSignal,
    isDraft = false,
  ): Promise<RenderedDocument> {
    const rendered = await this.#compute(input, { inBlocks: true, isDraft }, signal);
    if (!('index' in rendered)) throw new Error(INVALID_REPLY);
    return rendered;
  }

  async #compute(
    input: MarkdownRenderInput<MarkdownSource>,
    form: { readonly inBlocks?: true; readonly isDraft?: boolean },
    signal: AbortSignal,
  ): Promise<Rendered> {
    signal.throwIfAborted();
    const cost = markdownRenderCost(input);
    if (cost > MARKDOWN_RENDER_BUDGET) throw new Error('Markdown preview exceeds its source limit');
    const { source, plain, claimed, segments } = input;
    const request = {
      source,
      plain,
      claimed: [...claimed],
      ...(segments && { segments: segments.map(({ from, to }) => ({ from, to })) }),
      ...form,
    };
    const { value, release } = await this.#pool.compute(request, cost, signal);
    release();
    signal.throwIfAborted();
    return value;
  }
}

/** The pool that all previews of the window share. */
export const markdownRenderPool = new MarkdownRenderPool();

function createRenderWorker(): Worker {
  return new Worker('workers/markdown-render.js', { type: 'module' });
}

function readReply(reply: unknown): Rendered {
  const { ok, markup, document, error } = (reply ?? {}) as Readonly<Record<string, unknown>>;
  if (ok === true && Array.isArray(markup) && markup.every((part) => part instanceof Uint8Array)) return markup;
  if (ok === true && isDocument(document)) return document;
  throw new Error(typeof error === 'string' ? error.slice(0, MAX_ERROR_UNITS) : INVALID_REPLY);
}

function isDocument(value: unknown): value is RenderedDocument {
  const { markup, index, headingLines } = (value ?? {}) as Readonly<Record<string, unknown>>;
  return [index, headingLines].every((each) => each instanceof Float64Array) && markup instanceof Uint8Array;
}
