/*
 * Takes one task from the host's answer to its end. `launch` compiles the matchers, connects the
 * terminal's output to a `TaskOutput` and its state changes to the record, and `end` closes the
 * run once, whichever of exit, failure or stop comes first. Each change replaces the record and
 * then calls `changed`. Problems are published after a short delay, or at once when a round or the
 * run ends.
 */
import type { TaskDefinition, TaskPrepareAnswer } from '#contracts/shared/developer/tasks.ts';
import type { CancelTimer } from '#core/shared/lifecycle/clock.ts';
import { isUnderWay, type RunHandle, type RunHandleSnapshot } from '../run-handle.ts';
import type { TaskRunRecord, TaskServicePorts } from './contract.ts';
import { PROBLEMS_PUBLISH_DELAY_MS } from './limits.ts';
import { compileProblemMatchers } from './problem-matchers.ts';
import { taskDiagnostics, TaskOutput } from './task-output.ts';

export interface TaskRunOptions {
  readonly id: string;
  readonly root: string;
  readonly task: TaskDefinition;
  readonly isAsked: boolean;
  readonly changed: () => void;
}

/** One run of one task: its terminal, its state and its problems. The service decides when it is launched. */
export class TaskRun {
  /**
   * `#change` puts a new object here, so a record taken earlier keeps the state it had.
   */
  record: TaskRunRecord;
  output: TaskOutput | undefined;
  /** The runs that it waits for. */
  readonly dependencies: TaskRun[] = [];
  readonly #ports: TaskServicePorts;
  readonly #changed: () => void;
  #terminal: { readonly handle: RunHandle; readonly runToken: string } | undefined;
  #isReadyOnceRunning = false;
  #stopAsked = false;
  #stopping: Promise<void> | undefined;
  #discarding: Promise<void> | undefined;
  #cancelPublishing: CancelTimer | undefined;

  constructor(ports: TaskServicePorts, { id, root, task, isAsked, changed }: TaskRunOptions) {
    this.#ports = ports;
    this.#changed = changed;
    const outcome = { exitCode: null, failureCode: null, ready: false, endedAt: null };
    this.record = { id, root, label: task.label, task, isAsked, cwd: root, state: 'starting', ...outcome };
  }

  get isUnderWay(): boolean {
    return isUnderWay(this.record.state);
  }

  /** Under which its problems are kept: the next run of the same task replaces them. */
  get problemSource(): string {
    return `${this.record.label}\n${this.record.root}`;
  }

  reveal(isAsked = true): boolean {
    // False as long as there is no terminal.
    return this.#terminal?.handle.reveal(isAsked) ?? false;
  }

  /** Starts what the host has prepared, unless the run was stopped meanwhile. */
  launch(prepared: TaskPrepareAnswer, rerun: () => Promise<unknown>): void {
    if (!prepared.ok) {
      if (prepared.failureCode === 'task_shell_cancelled') this.end('stopped');
      else this.fail(prepared.failureCode);
      return;
    }
    const { runToken, cwd } = prepared;
    // The stop came before the token was known here, so the token is given back now that it has
    // arrived.
    if (!this.isUnderWay) {
      this.#discard(runToken);
      return;
    }
    const { root, label, task } = this.record;
    const { matchers, warnings } = compileProblemMatchers(task.problemMatchers);
    for (const warning of warnings) this.#ports.matcherWarning(label, warning);
    // Matchers that know no end of a round could never make it ready.
    this.#isReadyOnceRunning = task.isBackground && !matchers.some(({ background }) => background);
    const output = new TaskOutput(
      matchers,
      { workspaceFolder: root, cwd },
      { problemsChanged: () => this.#publishSoon(), busyChanged: (isBusy) => this.#acceptRound(isBusy) },
    );
    this.output = output;
    // The output is still empty, so this clears what the last run of the same task had published.
    this.#publish();
    this.#change({ cwd });
    const handle = this.#ports.launch(this.record, runToken, rerun);
    this.#terminal = { handle, runToken };
    handle.onDidOutput((chunk) => output.push(chunk));
    handle.onDidChange((snapshot) => this.#acceptState(snapshot));
    // The handle may have moved on before the listeners were attached, so its state is also read
    // once directly.
    this.#acceptState(handle.snapshot());
  }

  fail(failureCode: string): void {
    this.end('failed', null, failureCode);
  }

  /** The first end stays. */
  end(state: 'exited' | 'failed' | 'stopped', exitCode: number | null = null, failureCode: string | null = null): void {
    if (!this.isUnderWay) return;
    // Flushing may complete a last line and find a problem in it, so this must come before the
    // check for a pending publish.
    this.output?.end();
    if (this.#cancelPublishing) this.#publish();
    const ready = state === 'exited' && exitCode === 0;
    // The record leaves its running state before anyone is told, so a call to `end` from `failed`
    // or `release` returns early.
    this.#change({ state, exitCode, failureCode, ready, endedAt: this.#ports.clock.now() });
    if (state === 'failed') this.#ports.failed(this.record);
    if (!this.#terminal) return;
    // An exit code of 0 still counts as gone wrong when the output holds errors; a stop doesn't.
    const wentWrong = state !== 'stopped' && (!ready || this.output?.hasErrors);
    if (wentWrong && this.record.task.presentation.reveal === 'silent') this.reveal(false);
    this.#terminal.handle.release();
    this.#discard(this.#terminal.runToken);
  }

  /** All who ask share one stop. */
  stop(): Promise<void> {
    if (!this.isUnderWay) return this.#stopping ?? Promise.resolve();
    // Set before the terminal is asked, because its change may arrive while the stop is awaited
    // and would otherwise be taken for an exit or a failure.
    this.#stopAsked = true;
    return (this.#stopping ??= this.#stop());
  }

  async #stop(): Promise<void> {
    if (this.#terminal) this.#acceptState(await this.#terminal.handle.stop());
    else this.end('stopped');
    // With a terminal, `end` has begun the discard by now. Without one there may be nothing to
    // wait for, and the stop resolves at once.
    await this.#discarding;
  }

  /**
   * The order of the checks decides the outcome: a failed stop ends as "failed" even though a stop
   * was asked for, and a requested stop outranks the exit code.
   */
  #acceptState({ state, exitCode, reason }: RunHandleSnapshot): void {
    if (state === 'starting' || !this.isUnderWay) return;
    if (state === 'running') this.#change({ state, ready: this.record.ready || this.#isReadyOnceRunning });
    else if (reason === 'stop_failed') this.end('failed', exitCode, reason);
    else if (this.#stopAsked || reason === 'stopped') this.end('stopped', exitCode);
    else if (state === 'exited') this.end('exited', exitCode);
    else this.end('failed', exitCode, reason ?? 'task_start_failed');
  }

  #acceptRound(isBusy: boolean): void {
    // Publishes before the run turns ready, so that whoever waits for readiness finds the problems
    // of the finished round.
    if (!isBusy) this.#publish();
    if (this.record.task.isBackground) this.#change({ ready: !isBusy });
  }

  #change(changes: Partial<TaskRunRecord>): void {
    this.record = { ...this.record, ...changes };
    this.#changed();
  }

  #publishSoon(): void {
    // The first problem starts the timer and later ones join it, so a steady stream can't put off
    // publishing.
    this.#cancelPublishing ??= this.#ports.clock.after(PROBLEMS_PUBLISH_DELAY_MS, () => this.#publish());
  }

  #publish(): void {
    this.#cancelPublishing?.();
    this.#cancelPublishing = undefined;
    this.#ports.publishProblems(this.problemSource, taskDiagnostics(this.output?.problems ?? []));
  }

  #discard(runToken: string): void {
    // The catch lets this promise resolve either way, so a failed discard doesn't make `stop`
    // reject.
    this.#discarding = this.#ports.host
      .devTasksDiscard(runToken)
      .catch((error: unknown) => console.warn('[tasks] a token stays until it expires:', error));
  }
}
