/*
 * Stands in for a child process whose real handle is in another thread. Calls on it and on its
 * streams become requests sent through the ports, and `receive` turns the thread's reports into
 * properties, stream data and events. A start leads to 'spawned' or 'failed'; after a successful
 * one, 'exit' sets the codes and 'close' comes last, held back until the outputs have closed.
 */
import { EventEmitter } from 'node:events';
import { RemoteReadable, RemoteWritable } from './remote-streams.ts';
import type { SpawnOptions, SupervisedChild } from '../supervised-child.ts';
import type { OutputName, ThreadReport, ThreadRequest } from './thread-messages.ts';

type Close = Extract<ThreadReport, { readonly kind: 'close' | 'exit' }>;

/** How a remote child reaches its thread. */
export interface RemoteChildPorts {
  readonly send: (request: ThreadRequest) => void;
  /** The child no longer keeps the host running. */
  readonly unref: () => void;
}

/** The host's side of a child that lives in the execution thread. */
export class RemoteChild extends EventEmitter implements SupervisedChild {
  /**
   * Undefined until the 'spawned' report arrives, so callers that need it wait for `started`.
   */
  pid: number | undefined;
  exitCode: number | null = null;
  signalCode: NodeJS.Signals | null = null;
  /**
   * Resolves on failure as well as on success and never rejects; whoever awaits it must still
   * check `pid`.
   */
  readonly started: Promise<void>;
  readonly stdin: RemoteWritable | null;
  readonly stdout: RemoteReadable | null;
  readonly stderr: RemoteReadable | null;
  readonly #id: number;
  readonly #ports: RemoteChildPorts;
  readonly #start = Promise.withResolvers<void>();
  #isOver = false;

  constructor(id: number, options: SpawnOptions, ports: RemoteChildPorts) {
    super();
    const [input, output] = options.stdio ?? ['ignore', 'pipe'];
    this.#id = id;
    this.#ports = ports;
    this.started = this.#start.promise;
    this.stdin = input === 'pipe' ? this.#input() : null;
    this.stdout = output === 'pipe' ? this.#output('stdout') : null;
    this.stderr = output === 'pipe' ? this.#output('stderr') : null;
  }

  kill(signal: NodeJS.Signals = 'SIGTERM'): boolean {
    // True means only that the request was handed on. An 'exit' report does not stop this, but
    // 'close' and 'failed' do.
    if (this.#isOver) return false;
    this.#ports.send({ kind: 'kill', id: this.#id, signal });
    return true;
  }

  unref(): void {
    this.#ports.unref();
  }

  receive(report: ThreadReport): void {
    switch (report.kind) {
      case 'spawned':
        // Set before `started` resolves and 'spawn' is emitted, so that listeners find the pid in
        // place.
        this.pid = report.pid;
        this.#start.resolve();
        this.emit('spawn');
        break;
      case 'failed':
        this.#isOver = true;
        this.#start.resolve();
        // An 'error' event without a listener is thrown by `EventEmitter`, so a listener must be
        // attached before the report comes.
        this.emit('error', Object.assign(new Error(report.message), { code: report.code }));
        break;
      case 'output':
        // The stream is null when the output is ignored, and the report is then dropped.
        this[report.stream]?.receive(report.data);
        break;
      case 'output-end':
        this[report.stream]?.receiveEnd();
        break;
      case 'written':
        this.stdin?.receiveWritten(report.message);
        break;
      case 'exit':
        this.exitCode = report.code;
        this.signalCode = report.signal;
        this.emit('exit', report.code, report.signal);
        break;
      case 'close':
        this.#isOver = true;
        this.#closeAfterOutput(report);
        break;
    }
  }

  /** "close" follows the last output, also when the host is slow to read it. */
  #closeAfterOutput({ code, signal }: Close): void {
    const open = [this.stdout, this.stderr].filter((stream) => stream !== null && !stream.closed);
    // With both outputs open this is 2, and the second stream to close emits 'close'. With ignored
    // or already closed outputs it is 0, and the event is emitted at once.
    let left = open.length;
    const close = (): void => void this.emit('close', code, signal);
    if (left === 0) close();
    for (const stream of open) {
      stream?.once('close', () => {
        left -= 1;
        if (left === 0) close();
      });
      // Nobody reads it, so that nothing else would ever end it.
      if (stream?.readableFlowing === null) stream.resume();
    }
  }

  #output(stream: OutputName): RemoteReadable {
    const id = this.#id;
    return new RemoteReadable({
      acknowledge: (bytes) => this.#ports.send({ kind: 'taken', id, stream, bytes }),
      destroyRemote: () => this.#ports.send({ kind: 'destroy', id, stream }),
    });
  }

  #input(): RemoteWritable {
    const id = this.#id;
    return new RemoteWritable({
      // The copy has a buffer of its own. A small `Buffer` is often a view into a shared pool, and
      // posting a view clones everything behind it.
      write: (data) => this.#ports.send({ kind: 'write', id, data: Uint8Array.from(data) }),
      end: () => this.#ports.send({ kind: 'end-input', id }),
      destroyRemote: () => this.#ports.send({ kind: 'destroy', id, stream: 'stdin' }),
    });
  }
}
