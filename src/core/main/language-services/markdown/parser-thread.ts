/*
 * Sends texts to one worker and matches its replies to callers by order alone: each message
 * resolves the oldest promise still waiting. When the worker exits, for whatever reason, the
 * promises left over are rejected and the next parse starts a new worker. After dispose, parse
 * refuses at once.
 */
import { Worker } from 'node:worker_threads';
import { MARKDOWN_PARSER_LIMITS } from '../limits.ts';
import type { MarkdownToken } from './tokens.ts';

type Waiting = PromiseWithResolvers<MarkdownToken[]>;

/** Parses one server's Markdown off the host's loop. The thread starts with the first text, and anew after a failure. */
export class MarkdownParserThread {
  readonly #script: URL;
  /** It answers in the order asked. */
  #thread: { readonly worker: Worker; readonly waiting: Waiting[] } | null = null;
  #isDisposed = false;

  constructor(script: URL) {
    this.#script = script;
  }

  async parse(text: string): Promise<MarkdownToken[]> {
    if (this.#isDisposed) throw new Error('The Markdown parser has ended');
    const { worker, waiting } = (this.#thread ??= this.#start());
    const tokens = Promise.withResolvers<MarkdownToken[]>();
    // No await separates this from the post below, so the queue and the worker's messages keep the
    // same order.
    waiting.push(tokens);
    worker.postMessage(text);
    return await tokens.promise;
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await this.#thread?.worker.terminate();
  }

  #start(): { worker: Worker; waiting: Waiting[] } {
    const worker = new Worker(this.#script, { resourceLimits: MARKDOWN_PARSER_LIMITS });
    const waiting: Waiting[] = [];
    // Used when the worker exits without an error event, as after terminate.
    let failure: unknown = new Error('The Markdown parser has ended');
    worker.on('message', (tokens: MarkdownToken[]) => waiting.shift()?.resolve(tokens));
    worker.on('error', (error) => (failure = error));
    worker.on('exit', () => {
      this.#thread = null;
      for (const { reject } of waiting.splice(0)) reject(failure);
    });
    return { worker, waiting };
  }
}
