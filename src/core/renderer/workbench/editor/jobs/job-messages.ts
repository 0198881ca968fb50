import { CooperativeTask } from '#core/shared/lifecycle/cooperative-task.ts';

/** Characters of one message: copying them holds the page for a millisecond or two. Each goes in a task of its own. */
const PIECE_UNITS = 131_072;

/**
 * What travels to a worker: long texts of the input piece by piece, then the input without them. In
 * one message, two large files would hold the page for a tenth of a second.
 */
export type JobMessage =
  | { readonly kind: 'piece'; readonly field: string; readonly piece: string }
  | { readonly kind: 'input'; readonly input: JobInput };

export type JobInput = Readonly<Record<string, unknown>>;

/** A text that was never one string, such as an editor's. It arrives as one. */
interface LooseText {
  readonly length: number;
  sliceString(from: number, to?: number): string;
}

/** Sends a job's input, letting the page do other work in between. Stops when the signal aborts. */
export async function sendJob(
  post: (message: JobMessage) => void,
  input: JobInput,
  signal: AbortSignal,
): Promise<void> {
  const task = new CooperativeTask(1, MessageChannel);
  const short: Record<string, unknown> = {};
  try {
    for (const [field, value] of Object.entries(input)) {
      const isLoose = isLooseText(value);
      if ((!isLoose && typeof value !== 'string') || value.length <= PIECE_UNITS) {
        short[field] = isLoose ? value.sliceString(0) : value;
        continue;
      }
      for (let start = 0; start < value.length; start += PIECE_UNITS) {
        const end = Math.min(value.length, start + PIECE_UNITS);
        post({ kind: 'piece', field, piece: isLoose ? value.sliceString(start, end) : value.slice(start, end) });
        await task.checkpoint();
        if (signal.aborted) return;
      }
    }
    post({ kind: 'input', input: short });
  } finally {
    task.close();
  }
}

function isLooseText(value: unknown): value is LooseText {
  return typeof value === 'object' && value !== null && 'sliceString' in value;
}

/** Puts an input together again; answers nothing until its last message. */
export class JobReceiver {
  readonly #pieces = new Map<string, string[]>();

  receive(message: JobMessage): JobInput | undefined {
    if (message.kind === 'piece') {
      const pieces = this.#pieces.get(message.field);
      if (pieces) pieces.push(message.piece);
      else this.#pieces.set(message.field, [message.piece]);
      return undefined;
    }
    const long = [...this.#pieces].map(([field, pieces]) => [field, pieces.join('')]);
    return { ...message.input, ...Object.fromEntries(long) };
  }
}
