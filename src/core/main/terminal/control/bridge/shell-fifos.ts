import { execFileSync } from 'node:child_process';
import { constants, openSync, renameSync, writeSync } from 'node:fs';
import { Socket } from 'node:net';
import path from 'node:path';
import { MAX_COMMAND_CHARS } from '../limits.ts';
import { REPLY_FIFO, REQUEST_FIFO } from '../session-directory.ts';

/**
 * What a script asks. On the FIFO it is a row of fields, each a letter, its text and a NUL:
 *
 *     R<id> <verb> <status>    begins a request, and drops one that Ctrl+C has cut short
 *     D<folder>  C<line>  H<what `history 1` prints>  X<private or ignored>    as far as the shell knows them
 *     N                        "#" begins no comment in this shell
 *     O                        the history leaves out only a line that repeats the newest or begins with a blank
 *     T<what `trap` prints>    in a shell that can't hide its hooks from a DEBUG trap
 *     E                        ends it
 *
 * The answer is a line with the id, once all is told. So a script never takes the late answer to an earlier one.
 */
export interface ShellRequest {
  readonly id: string;
  /**
   * "command": a line is about to run. "finish": it has ended, or never ran. "prompt": a prompt is about to be drawn.
   * "locked": the person's settings leave no room for hooks.
   */
  readonly verb: string;
  /** The shell's `$?`. */
  readonly status: number;
  readonly fields: ReadonlyMap<string, string>;
}

/** Enough to see that a line is too long. */
const MAX_FIELD_CHARS = 2 * MAX_COMMAND_CHARS;

/** The two FIFOs to a shell. Both are held for reading and writing, so that the shell's opens never wait. */
export class ShellFifos {
  readonly #requests: Socket;
  readonly #replies: number;

  constructor(directory: string) {
    const [requests, replies] = [path.join(directory, REQUEST_FIFO), path.join(directory, REPLY_FIFO)];
    // Under its real name a FIFO that nobody holds would mark the directory as abandoned.
    const unopened = (fifo: string): string => `${fifo}.new`;
    execFileSync('mkfifo', ['-m', '600', unopened(requests), unopened(replies)], { stdio: 'ignore' });
    const hold = (fifo: string): number => {
      const held = openSync(unopened(fifo), constants.O_RDWR | constants.O_NONBLOCK);
      renameSync(unopened(fifo), fifo);
      return held;
    };
    this.#replies = hold(replies);
    this.#requests = new Socket({ fd: hold(requests), writable: false }).setEncoding('utf8');
  }

  /** Hands over one request after another, and answers each when it is done. */
  async serve(handle: (request: ShellRequest) => Promise<void>): Promise<void> {
    let fields = new Map<string, string>();
    let unfinished = '';
    for await (const chunk of this.#requests) {
      const texts = (unfinished + (chunk as string)).split('\0').map((field) => field.slice(0, MAX_FIELD_CHARS));
      unfinished = texts.pop() ?? '';
      for (const field of texts) {
        const letter = field.charAt(0);
        if (letter === 'R') fields = new Map();
        if (letter !== 'E') fields.set(letter, field.slice(1));
        const [, id, verb, status] =
          (letter === 'E' && /^(\d+) ([a-z]+) (-?\d{1,10})$/.exec(fields.get('R') ?? '')) || [];
        if (id === undefined || verb === undefined) continue;
        await handle({ id, verb, status: Number(status), fields });
        fields = new Map();
        writeSync(this.#replies, `${id}\n`);
      }
    }
  }
}
