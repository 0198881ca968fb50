import type { OutputSnapshot, TerminalRun } from '#contracts/shared/terminal/runs.ts';
import { TerminalOutputNormalizer } from '#core/shared/terminal/output-normalizer.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';

export interface BlockOutput {
  readonly text: string;
  /** Its beginning is not kept. */
  readonly isCut: boolean;
}

interface RunningOutput {
  readonly blockId: number;
  readonly pieces: string[];
  units: number;
  isCut: boolean;
  /** The host's record, which comes right before the end. */
  told?: BlockOutput;
  /** The pieces as text, until another comes. */
  read?: BlockOutput | undefined;
}

const limits = TERMINAL_POLICY.journal;
const FORGOTTEN: BlockOutput = { text: '', isCut: true };

const outputOf = ({ text, truncatedTextUnits }: OutputSnapshot, isCut = false): BlockOutput => ({
  text,
  isCut: isCut || truncatedTextUnits > 0,
});

/**
 * The text of each block's output, within bounds. That of a finished block is the host's. Of a running one the last
 * pieces are kept as they came, and read only when somebody asks: a flood of output costs nothing here.
 */
export class OutputJournal {
  readonly #finished = new Map<number, BlockOutput>();
  #units = 0;
  #running: RunningOutput | undefined;

  start(blockId: number): void {
    this.#running = { blockId, pieces: [], units: 0, isCut: false };
  }

  /** Takes output once it is drawn, so that it is in step with the marks. */
  observe(data: string): void {
    const running = this.#running;
    if (!running) return;
    running.read = undefined;
    running.pieces.push(data);
    running.units += data.length;
    while (running.units - running.pieces[0]!.length >= limits.textUnits) {
      running.units -= running.pieces.shift()!.length;
      running.isCut = true;
    }
  }

  accept(run: TerminalRun): void {
    if (this.#running) this.#running.told = outputOf(run.output);
  }

  finish(blockId: number): void {
    if (this.#running?.blockId !== blockId) return;
    const output = this.outputOf(blockId);
    this.#running = undefined;
    this.#finished.set(blockId, output);
    this.#units += output.text.length;
    for (const [id, { text }] of this.#finished) {
      if (this.#finished.size <= limits.runs && 2 * this.#units <= limits.sessionTextUnits) break;
      this.#finished.delete(id);
      this.#units -= text.length;
    }
  }

  outputOf(blockId: number): BlockOutput {
    const running = this.#running;
    if (running?.blockId !== blockId) return this.#finished.get(blockId) ?? FORGOTTEN;
    if (running.told) return running.told;
    if (running.read) return running.read;
    const normalizer = new TerminalOutputNormalizer();
    for (const piece of running.pieces) normalizer.push(piece);
    running.read = outputOf(normalizer.snapshot(), running.isCut);
    return running.read;
  }

  dispose(): void {
    this.#finished.clear();
    this.#running = undefined;
  }
}
