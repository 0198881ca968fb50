/*
 * Pairs an adapter's answers with the requests that wait for them. Each request gets the next
 * sequence number and an entry in a map, and an answer finds that entry by its `request_seq`. An
 * entry is settled by whichever comes first: the answer, the timer, a failed write or the close.
 * All four go through `#take`, so the later ones find nothing.
 */
import { protocolJsonDeadline } from '../../../language-services/protocol/json-receiver.ts';
import { MAX_LISTED_TEXT_CHARS } from '../limits.ts';
import { encodeDapMessage } from './message-parser.ts';
import { recordIn, textIn, type DapRecord } from './untrusted.ts';

/** The adapter answered, and said no. */
export class DapRefusal extends Error {}

export type DapRequest = (command: string, args: object) => Promise<unknown>;

export interface DapRequestPorts {
  current(): boolean;
  write(bytes: Uint8Array): void;
}

interface PendingRequest {
  readonly command: string;
  readonly deadlineAt: number;
  readonly timer: NodeJS.Timeout;
  readonly resolve: (body: unknown) => void;
  readonly reject: (error: unknown) => void;
}

const timedOut = (command: string): Error => new Error(`Debug adapter request timed out: ${command}`);

/** The requests of one connection that wait for their answers. */
export class DapRequests {
  readonly #ordinaryMs: number;
  readonly #ports: DapRequestPorts;
  /**
   * Keyed by `unknown` because the lookup uses `request_seq` just as the adapter sent it: the
   * string "1" does not match request 1.
   */
  readonly #pending = new Map<unknown, PendingRequest>();
  #sequence = 0;
  #isClosed = false;

  constructor(ordinaryMs: number, ports: DapRequestPorts) {
    this.#ordinaryMs = ordinaryMs;
    this.#ports = ports;
  }

  /** Events that follow the answer may be handled before the promise settles; `onAnswer` runs before them. */
  request(
    command: string,
    args: object,
    timeoutMs = this.#ordinaryMs,
    onAnswer?: (body: unknown) => void,
  ): Promise<unknown> {
    if (this.#isClosed || !this.#ports.current()) return Promise.reject(new Error('The debug session is not running'));
    const seq = ++this.#sequence;
    return new Promise((resolve, reject) => {
      this.#pending.set(seq, {
        command,
        deadlineAt: Date.now() + timeoutMs,
        timer: setTimeout(() => this.#take(seq)?.reject(timedOut(command)), timeoutMs),
        resolve(body) {
          onAnswer?.(body);
          resolve(body);
        },
        reject,
      });
      try {
        this.#ports.write(encodeDapMessage({ seq, type: 'request', command, arguments: args }));
      } catch (error) {
        // A request that could not be encoded or written gets no answer, so it fails now rather
        // than at its timeout.
        this.#take(seq)?.reject(error);
      }
    });
  }

  /** Answers a request that the adapter sent. */
  respond({ seq, command }: DapRecord, success: boolean): void {
    if (this.#isClosed) return;
    const outcome = success ? { success, body: {} } : { success, message: 'notSupported' };
    // Answers draw from the same counter as requests, so no number is used twice on this side.
    this.#ports.write(
      encodeDapMessage({ seq: ++this.#sequence, type: 'response', request_seq: seq, command, ...outcome }),
    );
  }

  receive(response: DapRecord): void {
    const request = this.#take(response.request_seq);
    if (!request) return;
    // A busy thread can run the timer late, so the deadline is checked here too. Only an explicit
    // `success: false` counts as a refusal.
    if (Date.now() >= request.deadlineAt) request.reject(timedOut(request.command));
    else if (response.success === false)
      request.reject(new DapRefusal(reasonOf(response) || `${request.command} failed`));
    else request.resolve(response.body);
  }

  /** By when the next incoming frame must be decoded. */
  deadlineAt(): number {
    return protocolJsonDeadline(this.#pending.values(), this.#ordinaryMs, Date.now());
  }

  close(): void {
    this.#isClosed = true;
    // Deleting entries while iterating over a Map's keys is well defined, so none is skipped.
    for (const seq of this.#pending.keys()) this.#take(seq)?.reject(new Error('The debug session ended'));
  }

  /**
   * Removes the entry and stops its timer in one step; for an unknown number it does nothing and
   * answers undefined.
   */
  #take(seq: unknown): PendingRequest | undefined {
    const request = this.#pending.get(seq);
    this.#pending.delete(seq);
    clearTimeout(request?.timer);
    return request;
  }
}

/** `message` is often missing or a mere heading; the text for people stands in `body.error`. */
function reasonOf({ body, message }: DapRecord): string {
  const error = recordIn(recordIn(body).error);
  const variables = recordIn(error.variables);
  const format = textIn(error.format, MAX_LISTED_TEXT_CHARS);
  // "Cannot open {path}" with the variable path "a.js" becomes "Cannot open a.js". A placeholder
  // whose variable is missing, empty or no string stays as it is.
  const filled = format.replaceAll(
    /\{(\w+)\}/g,
    (place, name: string) => textIn(variables[name], MAX_LISTED_TEXT_CHARS) || place,
  );
  // Cut once more, since filling in variables can make the text longer than the limit.
  return textIn(filled || message, MAX_LISTED_TEXT_CHARS);
}
