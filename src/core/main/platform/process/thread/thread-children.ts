/*
 * Turns the host's requests into operations on child processes, and what those processes do into
 * reports, matched by the id that the host gave. A spawn puts the child into a map, later requests
 * look it up there, and its close event takes it out. A request for an id that is not in the map
 * does nothing and gets no report. Output goes out without waiting for the host; a count for each
 * stream, raised by chunks and lowered by `taken`, pauses a stream that runs too far ahead.
 */
import type { ChildProcess } from 'node:child_process';
import { OUTPUT_AHEAD_BYTES } from '../limits.ts';
import { spawnDirectly } from '../supervised-child.ts';
import type { OutputName, ThreadReport, ThreadRequest } from './thread-messages.ts';

interface ThreadChild {
  readonly process: ChildProcess;
  /** Bytes sent of each stream that the host has not taken yet. */
  readonly ahead: Record<OutputName, number>;
}

/** The children of the execution thread: starts them and reports all they do to the host. */
export class ThreadChildren {
  readonly #children = new Map<number, ThreadChild>();
  readonly #report: (report: ThreadReport) => void;

  constructor(report: (report: ThreadReport) => void) {
    this.#report = report;
  }

  receive(request: ThreadRequest): void {
    if (request.kind === 'spawn') {
      this.#spawn(request);
      return;
    }
    const child = this.#children.get(request.id);
    switch (request.kind) {
      case 'kill':
        child?.process.kill(request.signal);
        break;
      case 'taken':
        if (child) this.#take(child, request.stream, -request.bytes);
        break;
      case 'write':
        child?.process.stdin?.write(request.data, (error) => this.#written(request.id, error));
        break;
      case 'end-input':
        child?.process.stdin?.end((error?: Error | null) => this.#written(request.id, error));
        break;
      case 'destroy':
        child?.process[request.stream]?.destroy();
        break;
    }
  }

  #spawn({ id, program, argv, options }: Extract<ThreadRequest, { readonly kind: 'spawn' }>): void {
    const fail = (error: NodeJS.ErrnoException): void => {
      this.#report({ kind: 'failed', id, message: error.message, code: error.code });
    };
    let process: ChildProcess;
    try {
      process = spawnDirectly(program, argv, options);
    } catch (error) {
      fail(error as Error);
      return;
    }
    process.on('error', (error) => {
      // Without a pid the start itself failed. A later error, such as a failed kill, is not
      // reported as a failed start.
      if (process.pid === undefined) fail(error);
    });
    // Such a child never enters the map; its error event comes later and reports the failure.
    if (process.pid === undefined) return;

    const child: ThreadChild = { process, ahead: { stdout: 0, stderr: 0 } };
    this.#children.set(id, child);
    this.#report({ kind: 'spawned', id, pid: process.pid });
    // An error event without a listener would be thrown and could end the whole thread. Failed
    // writes are reported through their callbacks.
    process.stdin?.on('error', () => undefined);
    for (const stream of ['stdout', 'stderr'] as const) {
      process[stream]?.on('data', (chunk: Uint8Array) => {
        // A chunk may be a view into a larger buffer; the copy has one of exactly its own size.
        const data = Uint8Array.from(chunk);
        this.#report({ kind: 'output', id, stream, data });
        this.#take(child, stream, data.length);
      });
      // Before the child's own listener, which makes the last of these the child's close.
      process[stream]?.prependListener('close', () => this.#report({ kind: 'output-end', id, stream }));
    }
    process.on('exit', (code, signal) => this.#report({ kind: 'exit', id, code, signal }));
    process.on('close', (code, signal) => {
      this.#children.delete(id);
      // The last stream has closed, but its own listeners come only after this one.
      queueMicrotask(() => this.#report({ kind: 'close', id, code, signal }));
    });
  }

  /**
   * `bytes` is positive for output sent and negative for output taken. With a limit of 100, two
   * chunks of 60 make 120 and pause the stream; taking 60 leaves 60 and resumes it.
   */
  #take(child: ThreadChild, stream: OutputName, bytes: number): void {
    child.ahead[stream] += bytes;
    const output = child.process[stream];
    if (child.ahead[stream] > OUTPUT_AHEAD_BYTES) output?.pause();
    else if (output?.isPaused()) output.resume();
  }

  #written(id: number, error: Error | null | undefined): void {
    this.#report({ kind: 'written', id, ...(error ? { message: error.message } : {}) });
  }
}
