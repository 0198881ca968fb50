import {
  BARRIER,
  BARRIER_TOKEN_LENGTH,
  TERMINAL_CONTROL_BARRIER_PREFIX as PREFIX,
  TERMINAL_CONTROL_BARRIER_SUFFIX as SUFFIX,
} from './protocol.ts';

const MARKER_LENGTH = PREFIX.length + BARRIER_TOKEN_LENGTH + SUFFIX.length;

export interface BarrierFilterPorts {
  /** Releases the event that waits for a token; false when none does. */
  readonly accept: (token: string) => boolean;
  /** Takes the output that precedes a marker, before the event of that marker is released. */
  readonly beforeBarrier?: (text: string) => void;
  readonly canAccept?: (token: string) => boolean;
}

/** Finds the markers of waiting events in a terminal's output. Any other marker is ordinary text. */
export class TerminalControlBarrierFilter {
  readonly #ports: BarrierFilterPorts;
  #buffered = '';

  constructor(ports: BarrierFilterPorts) {
    this.#ports = ports;
  }

  /** The text to show. What may be the beginning of a marker waits for the next chunk. */
  push(chunk: string): string {
    const { accept, beforeBarrier, canAccept } = this.#ports;
    const text = this.#buffered + chunk;
    let output = '';
    /** All before this is in `output`, handed over or removed. */
    let taken = 0;
    let start = text.indexOf(PREFIX);
    for (; start >= 0 && start + MARKER_LENGTH <= text.length; start = text.indexOf(PREFIX, start + 1)) {
      const end = start + MARKER_LENGTH;
      const token = text.slice(start + PREFIX.length, end - SUFFIX.length);
      if (!BARRIER.test(token) || !text.endsWith(SUFFIX, end) || canAccept?.(token) === false) continue;
      output += text.slice(taken, start);
      if (beforeBarrier && output !== '') {
        beforeBarrier(output);
        output = '';
      }
      taken = accept(token) ? end : start;
    }
    const held = start >= 0 ? start : text.length - prefixBeginningAtEnd(text);
    this.#buffered = text.slice(held);
    return output + text.slice(taken, held);
  }

  /** What was held back; nothing more will come. */
  flush(): string {
    const rest = this.#buffered;
    this.#buffered = '';
    return rest;
  }
}

function prefixBeginningAtEnd(text: string): number {
  let length = PREFIX.length - 1;
  while (length > 0 && !text.endsWith(PREFIX.slice(0, length))) length -= 1;
  return length;
}
