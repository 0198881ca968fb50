/*
 * Starts programs through a worker thread and gives the host a `RemoteChild` for each. Requests go
 * out with an id, and reports come back with the same id, which finds the child in a shared table.
 * An entry lives from `spawn` until its 'close' or 'failed' report, or until the thread is lost.
 * The table also decides whether the worker keeps the host's event loop alive.
 */
import { Worker } from 'node:worker_threads';
import { watchProcessGroup } from '../process-group.ts';
import { terminateProcessTreeSettled } from '../process-tree.ts';
import { RemoteChild } from './remote-child.ts';
import type { SpawnOptions, SupervisedChild } from '../supervised-child.ts';
import { rememberSurvivingProcess } from '../surviving-processes.ts';
import type { ThreadReport, ThreadRequest } from './thread-messages.ts';

interface Running {
  readonly child: RemoteChild;
  readonly command: string;
  holdsHost: boolean;
}

/**
 * The thread that starts programs for the host. Starting one holds its thread while the system
 * copies the application's memory map, for 75 ms at 2 GB.
 */
export class ProcessThread {
  readonly #worker: Worker;
  readonly #children = new Map<number, Running>();
  #nextId = 0;
  #isOpen = true;

  constructor(address: URL) {
    this.#worker = new Worker(address);
    this.#worker.unref();
    this.#worker.on('message', (report: ThreadReport) => this.#receive(report));
    this.#worker.on('error', (error) => console.error('[process] the execution thread failed', error));
    this.#worker.on('exit', () => this.#lose());
  }

  /** False once the thread is gone; programs are then started by the host itself. */
  get isOpen(): boolean {
    return this.#isOpen;
  }

  spawn(program: string, argv: readonly string[], options: SpawnOptions): SupervisedChild {
    const id = (this.#nextId += 1);
    const child = new RemoteChild(id, options, {
      send: (request) => this.#send(request),
      unref: () => {
        const running = this.#children.get(id);
        // The entry is already gone if the child closed before it was unreferenced.
        if (running) running.holdsHost = false;
        this.#holdHost();
      },
    });
    if (options.detached) watchProcessGroup(child);
    // Listed before `#holdHost` runs, since that looks only at the entries in the table.
    this.#children.set(id, { child, command: [program, ...argv].join(' '), holdsHost: true });
    this.#holdHost();
    this.#send({ kind: 'spawn', id, program, argv, options });
    return child;
  }

  /** Ends the thread and everything that it started. What doesn't end in time is remembered. */
  async dispose(waitMs: number): Promise<void> {
    const running = [...this.#children.values()];
    // Listeners are attached before termination starts, so that a 'close' during it is not missed.
    const closes = running.map(({ child }) => new Promise((resolve) => child.once('close', () => resolve(undefined))));
    await Promise.all(running.map(({ child }) => terminateProcessTreeSettled(child, true)));
    let timer: NodeJS.Timeout | undefined;
    await Promise.race([Promise.all(closes), new Promise((resolve) => (timer = setTimeout(resolve, waitMs)))]);
    clearTimeout(timer);
    // A 'close' report removes its entry, so those still listed never confirmed their end within
    // the wait.
    for (const { child, command } of this.#children.values()) rememberSurvivingProcess(child, command);
    // The worker's 'exit' event follows and runs `#lose`, which settles the children still listed.
    await this.#worker.terminate();
  }

  #send(request: ThreadRequest): void {
    if (this.#isOpen) this.#worker.postMessage(request);
  }

  #receive(report: ThreadReport): void {
    const running = this.#children.get(report.id);
    if (report.kind === 'close' || report.kind === 'failed') {
      this.#children.delete(report.id);
      this.#holdHost();
    }
    running?.child.receive(report);
  }

  #holdHost(): void {
    // The worker has one reference for all children and `ref` does not count calls, so it is
    // worked out anew: of two children with one unreferenced, the other still holds the host.
    if ([...this.#children.values()].some((running) => running.holdsHost)) this.#worker.ref();
    else this.#worker.unref();
  }

  /** Without their thread, children can neither be read nor written: end them and say so. */
  #lose(): void {
    // Set first, so that requests made while the children are being ended are dropped instead of
    // posted to a dead thread.
    this.#isOpen = false;
    for (const [id, { child }] of this.#children) {
      void terminateProcessTreeSettled(child, true);
      // Without a pid no 'spawned' report came, and 'failed' also resolves `started` for those who
      // wait on it.
      if (child.pid === undefined) {
        child.receive({ kind: 'failed', id, message: 'The execution thread ended', code: undefined });
      } else {
        // 'close' waits for the output streams to close, so they must be told of their end first.
        for (const stream of ['stdout', 'stderr'] as const) child.receive({ kind: 'output-end', id, stream });
        child.receive({ kind: 'close', id, code: null, signal: null });
      }
    }
    this.#children.clear();
  }
}
