/** Makes frames of a tool's output: one JSON value on each line. */
import { AI_GATEWAY_SESSION_LIMITS } from '#contracts/shared/ai-tasks/limits.ts';
import { MAX_FOREIGN_LINES } from './limits.ts';

export class SessionFrameDecoder {
  readonly #accept: (frame: unknown) => Promise<unknown>;
  /** Of the line that has not ended yet. */
  #pieces: string[] = [];
  #length = 0;
  #foreignLines = 0;
  failed = false;

  constructor(accept: (frame: unknown) => Promise<unknown>) {
    this.#accept = accept;
  }

  /** Settles when every whole line was accepted, each after the one before it. */
  async push(text: string): Promise<void> {
    const lines = text.split('\n');
    const rest = lines.pop()!;
    for (const line of lines) {
      this.#add(line);
      await this.#endLine();
      if (this.failed) return;
    }
    this.#add(rest);
  }

  /** The tool has ended. Its last line may lack an end. */
  async finish(): Promise<void> {
    if (this.#length > 0) await this.#endLine();
  }

  #add(piece: string): void {
    this.#length += piece.length;
    if (this.#length > AI_GATEWAY_SESSION_LIMITS.eventBytes) this.#fail();
    else this.#pieces.push(piece);
  }

  async #endLine(): Promise<void> {
    const line = this.#pieces.join('').trim();
    this.#pieces = [];
    this.#length = 0;
    if (this.failed || line === '') return;
    if (!line.startsWith('{')) {
      this.#foreignLines += 1;
      if (this.#foreignLines > MAX_FOREIGN_LINES) this.#fail();
      return;
    }
    this.#foreignLines = 0;
    let frame: unknown;
    try {
      frame = JSON.parse(line);
    } catch {
      return this.#fail();
    }
    await this.#accept(frame);
  }

  #fail(): void {
    this.failed = true;
    this.#pieces = [];
  }
}
