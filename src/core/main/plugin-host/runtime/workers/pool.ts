/** Runs tasks in restricted processes, in the order of their arrival, and ends every process that misbehaves. */
import { randomUUID } from 'node:crypto';
import { isByteArray } from '#contracts/plugin-api/media/image-headers.ts';
import {
  MAX_PLUGIN_UTILITY_DEADLINE_MS,
  PLUGIN_UTILITY_REQUEST_CHANNEL,
  readReply,
  utilityRefusal,
  type UtilityOutcome,
  type UtilityRequest,
  type UtilityRunner,
  type UtilityTask,
} from '#contracts/plugin-api/utility/protocol.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { UtilityProcess } from '#contracts/shared/shell/index.ts';
import { isCurrent, utilityTaskFault } from './admission.ts';
import type { CapturedUtilityProgram, UtilityDiagnostic, UtilityLaunch, UtilityPoolSettings } from './contract.ts';

/**
 * One accepted task from queue to answer. It sits either in the queue or in one process's task
 * map, and its promise is resolved when it leaves.
 */
interface Entry {
  readonly request: UtilityRequest;
  readonly program: CapturedUtilityProgram | undefined;
  /** Only a captured program's task counts its time in the queue. */
  readonly expiresAt: number | undefined;
  readonly resolve: (outcome: UtilityOutcome) => void;
}

/**
 * One live process with the tasks sent to it. The pool's own script has neither program nor
 * launch.
 */
interface Running {
  readonly child: UtilityProcess;
  readonly tasks: Map<string, { readonly entry: Entry; readonly timer: NodeJS.Timeout }>;
  readonly startedAt: number;
  readonly program: CapturedUtilityProgram | undefined;
  readonly launch: UtilityLaunch | undefined;
}

const RETIRED = 'The captured utility program was retired';
const STOPPED = utilityRefusal('utility_pool_stopped', 'The utility pool is stopped');
const rejected = (message: string) => utilityRefusal('utility_task_rejected', message);
/**
 * A task without an expiry never expires here. One with it is expired from the exact millisecond
 * on.
 */
const hasExpired = ({ expiresAt }: Entry): boolean => expiresAt !== undefined && Date.now() >= expiresAt;

/**
 * Admitted tasks join one queue, and the pump either sends the head to a matching process or
 * starts one for it. Replies, deadlines and exits settle tasks and then pump again. Code that
 * frees a place or a process must therefore lead back to the pump, or waiting tasks would stall.
 */
export class PluginUtilityProcessPool implements UtilityRunner {
  /**
   * A task refused for a fault or because the pool is stopped touches no counter. One refused for
   * capacity counts as failed without having been accepted.
   */
  readonly counters = { accepted: 0, failed: 0, completed: 0, deadlines: 0, starts: 0, startsRefused: 0, crashes: 0 };
  readonly #settings: UtilityPoolSettings;
  readonly #queue: Entry[] = [];
  /**
   * Membership means the pool still counts on the process. It is removed before being killed, so
   * later events from it are recognised as stale.
   */
  readonly #processes = new Set<Running>();
  /**
   * Times of starts that count towards the pause. Entries leave by age or when a process is
   * forgiven.
   */
  #recentStarts: number[] = [];
  /** The head of the queue waits for its program's launch. */
  #isAcquiring = false;
  #isStopped = false;

  constructor(settings: UtilityPoolSettings) {
    this.#settings = settings;
  }

  run(task: UtilityTask): Promise<UtilityOutcome> {
    return this.#admit(task, undefined);
  }

  runCaptured(program: CapturedUtilityProgram, task: UtilityTask): Promise<UtilityOutcome> {
    return this.#admit(task, program);
  }

  /** Refuses what waits or runs, and kills every process. */
  stop(): void {
    this.#isStopped = true;
    // The queue is emptied before any process is retired, because retiring pumps, and the pump
    // would otherwise start new processes for the waiting tasks.
    this.#refuseQueued(STOPPED);
    for (const running of this.#processes) this.#retire(running, STOPPED.message, STOPPED.code);
  }

  async #admit(task: UtilityTask, program: CapturedUtilityProgram | undefined): Promise<UtilityOutcome> {
    const { allowedOperations, taskDeadlineMs, maxQueuedTasks, maxProcesses } = this.#settings;
    if (this.#isStopped) return STOPPED;
    const fault = isCurrent(program) ? utilityTaskFault(task, program?.operations ?? allowedOperations) : RETIRED;
    if (fault) return rejected(fault);
    // True if a task could get a new process now, in a spare place or in that of an idle one.
    // While a launch is being acquired the place is already spoken for by the head of the queue.
    const canGrow = !this.#isAcquiring && (this.#processes.size < maxProcesses || this.#idle() !== undefined);
    // A full queue alone is no refusal: the task is still taken if a process could serve it or be
    // started.
    if (this.#queue.length >= maxQueuedTasks && !canGrow && !this.#free(program)) {
      this.counters.failed += 1;
      return utilityRefusal(
        'utility_capacity_exceeded',
        `The utility pool already holds ${maxQueuedTasks} waiting task(s)`,
      );
    }
    const { operation, bytes, options = {} } = task;
    const deadlineMs = Math.min(MAX_PLUGIN_UTILITY_DEADLINE_MS, task.deadlineMs ?? taskDeadlineMs);
    const request = {
      channel: PLUGIN_UTILITY_REQUEST_CHANNEL,
      id: randomUUID(),
      operation,
      bytes,
      deadlineMs,
      options,
    } as const;
    this.counters.accepted += 1;
    return new Promise((resolve) => {
      // For a captured program the clock starts here, so waiting and starting use up its deadline.
      // Others get no expiry, and their time starts at dispatch.
      this.#queue.push({ request, program, expiresAt: program && Date.now() + deadlineMs, resolve });
      this.#pump();
    });
  }

  /**
   * Matches by entry, not by object, so separate captures of one codec share a process. Without a
   * program both sides are undefined, which finds the pool's own script.
   */
  #free(program: CapturedUtilityProgram | undefined): Running | undefined {
    return [...this.#processes].find(
      (one) =>
        one.program?.entry === program?.entry &&
        one.tasks.size < this.#settings.maxTasksPerProcess &&
        isCurrent(one.program),
    );
  }

  #idle(): Running | undefined {
    return [...this.#processes].find(({ tasks }) => tasks.size === 0);
  }

  /**
   * Strictly first come, first served: if the head cannot run, those behind it wait too. Each pass
   * removes the head, starts a process for it or returns. Calls made in the loop may pump again,
   * so the head is read anew on each pass.
   */
  #pump(): void {
    while (this.#queue.length > 0 && !this.#isAcquiring) {
      const head = this.#queue[0]!;
      const free = this.#free(head.program);
      // Expiry and retirement are checked before a process is used or started, so a dead task
      // costs neither.
      if (hasExpired(head)) {
        this.counters.deadlines += 1;
        this.#answer(
          this.#queue.shift()!,
          utilityRefusal('utility_task_deadline', 'The captured utility task expired while queued'),
        );
      } else if (!isCurrent(head.program)) this.#answer(this.#queue.shift()!, rejected(RETIRED));
      else if (free) this.#dispatch(this.#queue.shift()!, free);
      else if (!this.#mayStart()) return;
      else if (head.program) void this.#startCaptured(head.program);
      else if (!this.#start(undefined, undefined)) return;
    }
  }

  /** An idle process here is another program's. It gives way: nothing else would ever free its place. */
  #mayStart(): boolean {
    const { maxProcesses, maxStartsPerWindow, restartWindowMs } = this.#settings;
    const pausing = (): boolean => this.#recentStarts.length >= maxStartsPerWindow;
    // With a window of 30,000 ms, a start at 0 still counts at 29,999 and is dropped at 30,000.
    this.#recentStarts = this.#recentStarts.filter((time) => Date.now() - time < restartWindowMs);
    const idle = this.#idle();
    if (idle && (this.#processes.size >= maxProcesses || pausing())) {
      this.#forgiveStart(idle);
      this.#end(idle);
      // Asks again with one process and its start gone. Each round removes a process, so this
      // ends. With one place held by an idle process of codec a, a task for b ends that process
      // and then may start.
      return this.#mayStart();
    }
    if (this.#processes.size >= maxProcesses) return false;
    if (!pausing()) return true;
    this.counters.startsRefused += 1;
    this.#refuseWhenNoneRuns(
      `The utility process failed to stay up ${maxStartsPerWindow} time(s) within ${restartWindowMs} ms and is not being started again yet`,
    );
    return false;
  }

  /**
   * Acquiring is asynchronous, and the flag holds the pump back meanwhile. The task stays at the
   * head of the queue, and no other start can take its place.
   */
  async #startCaptured(program: CapturedUtilityProgram): Promise<void> {
    this.#isAcquiring = true;
    // A synchronous throw and a rejection both become undefined and are handled like a retired
    // program.
    const launch = await Promise.try(() => program.acquire()).catch(() => undefined);
    this.#isAcquiring = false;
    if (launch && !this.#isStopped && isCurrent(launch)) {
      if (this.#start(program, launch)) this.#pump();
      return;
    }
    // A launch that was acquired but not used has no process whose exit would close it, so it is
    // closed here.
    this.#close(launch);
    // After a stop the queue is already empty, and there would be no head to answer.
    if (!this.#isStopped) this.#answer(this.#queue.shift()!, rejected(`${RETIRED} before fork`));
    this.#pump();
  }

  /**
   * Returns whether a process was added. The start is counted before the spawn, so failed spawns
   * also lead to the pause.
   */
  #start(program: CapturedUtilityProgram | undefined, launch: UtilityLaunch | undefined): boolean {
    const { spawn, script, serviceName } = this.#settings;
    const startedAt = Date.now();
    this.#recentStarts.push(startedAt);
    this.counters.starts += 1;
    let running: Running | undefined;
    try {
      const child = spawn(launch?.entry ?? script, serviceName);
      const made = (running = { child, tasks: new Map(), startedAt, program, launch });
      child.on('exit', (code) => this.#exited(made, code));
      child.on('message', (message) => this.#receive(made, message));
      const noticed = child.pid === undefined ? undefined : launch?.afterSpawn(child.pid);
      // A rejection is handled in a later microtask, when the process is already in the set, so
      // retiring finds it. A synchronous throw goes to the catch below instead.
      Promise.resolve(noticed).catch(() => this.#retire(made, 'The utility entry changed at its start'));
      this.#processes.add(made);
      return true;
    } catch (error) {
      // If the child exists, it is killed and its exit closes the launch. If the spawn itself
      // failed, no exit will come, so the launch is closed directly.
      if (running) this.#end(running);
      else this.#close(launch);
      this.counters.crashes += 1;
      this.#report('utility_process_unavailable', `The utility process could not be started: ${String(error)}`);
      this.#refuseWhenNoneRuns('The utility process could not be started');
      return false;
    }
  }

  #dispatch(entry: Entry, running: Running): void {
    if (!isCurrent(running.launch)) {
      const reason = 'The utility entry changed before dispatch';
      // The entry has left the queue and is not yet in the process's tasks, so retiring would not
      // answer it.
      this.#answer(entry, rejected(reason));
      return this.#retire(running, reason);
    }
    const { request, expiresAt } = entry;
    // A captured task with a deadline of 10,000 ms that waited 4,000 has 6,000 left. One without
    // an expiry gets the full deadline from now.
    const left = expiresAt === undefined ? request.deadlineMs : expiresAt - Date.now();
    const missed = (): void => {
      this.counters.deadlines += 1;
      // Settled first, so that this task gets the deadline refusal while others in the same
      // process are reported as lost.
      this.#settle(
        running,
        request.id,
        utilityRefusal('utility_task_deadline', `The task exceeded ${request.deadlineMs} ms`),
      );
      this.#retire(running, 'The utility process was ended after a task missed its deadline');
    };
    // Recorded before anything is sent, because both a missed deadline and a failed send settle
    // the task by looking it up here.
    running.tasks.set(request.id, { entry, timer: setTimeout(missed, Math.max(0, left)) });
    if (left <= 0) return missed();
    try {
      running.child.postMessage({ ...request, deadlineMs: left });
    } catch (error) {
      this.#retire(running, `The utility process stopped accepting tasks: ${String(error)}`);
    }
  }

  #receive(running: Running, message: unknown): void {
    const reply = readReply(message);
    if (reply && running.tasks.has(reply.id)) {
      this.#settle(running, reply.id, reply.outcome);
      if (!this.#settings.retireAfterEachTask) return this.#pump();
      this.#forgiveStart(running);
      return this.#retire(running, 'The single-use utility task reached a terminal reply');
    }
    // No task will receive this message, so any bytes it carries are wiped. A well-formed late
    // reply is only reported, while an unreadable one ends the process.
    const { bytes } = membersOf(message);
    if (isByteArray(bytes)) bytes.fill(0);
    if (reply) return this.#report('utility_reply_late', 'A utility reply arrived for a task that is already settled');
    const reason = 'The utility process sent an invalid reply';
    this.#report('utility_reply_invalid', reason);
    this.#retire(running, reason, 'utility_reply_invalid');
  }

  /**
   * The id must still be in the process's tasks. Removing it here turns any second reply into a
   * late one.
   */
  #settle(running: Running, id: string, outcome: UtilityOutcome): void {
    const { entry, timer } = running.tasks.get(id)!;
    clearTimeout(timer);
    running.tasks.delete(id);
    // Only a success can be withheld. A refusal carries no result and passes through unchanged.
    const withheld = outcome.ok ? this.#whyWithheld(entry, running) : null;
    if (withheld && outcome.ok) outcome.bytes.fill(0);
    this.#answer(entry, withheld ?? outcome);
  }

  #whyWithheld(entry: Entry, { launch }: Running): UtilityOutcome | null {
    if (!isCurrent(entry.program)) return rejected(`${RETIRED} before publication`);
    if (!isCurrent(launch)) return rejected('The utility entry changed before publication');
    if (!hasExpired(entry)) return null;
    this.counters.deadlines += 1;
    return utilityRefusal('utility_task_deadline', 'The captured utility task expired before publication');
  }

  #answer(entry: Entry, outcome: UtilityOutcome): void {
    this.counters[outcome.ok ? 'completed' : 'failed'] += 1;
    entry.resolve(outcome);
  }

  #refuseQueued(refusal: UtilityOutcome): void {
    // splice empties the queue in place before the first answer is given.
    for (const entry of this.#queue.splice(0)) this.#answer(entry, refusal);
  }

  /** While a task runs, its end brings the queue another try. */
  #refuseWhenNoneRuns(message: string): void {
    const isBusy = [...this.#processes].some(({ tasks }) => tasks.size > 0);
    if (!isBusy) this.#refuseQueued(utilityRefusal('utility_process_unavailable', message));
  }

  #exited(running: Running, code: number): void {
    // The launch stays pinned until the process has really exited, even if the pool gave it up
    // earlier. That is why closing comes before the membership check.
    this.#close(running.launch);
    if (!this.#processes.has(running)) return;
    const { child, tasks } = running;
    // A clean exit with no task in flight is not a crash. Code 0 with a task still running is.
    if (code !== 0 || tasks.size > 0) this.counters.crashes += 1;
    this.#report(
      'utility_process_exit',
      `The utility process ${child.pid} exited with code ${code} and ${tasks.size} task(s) in flight`,
    );
    this.#retire(running, `The utility process exited with code ${code}`);
  }

  /**
   * Does nothing for a process already given up, so several causes may call it. Tasks are settled
   * while the process is still a member, and the pump runs only once its place is free.
   */
  #retire(running: Running, reason: string, code = 'utility_process_lost'): void {
    if (!this.#processes.has(running)) return;
    for (const id of running.tasks.keys()) this.#settle(running, id, utilityRefusal(code, reason));
    this.#end(running);
    this.#pump();
  }

  /**
   * Only removes and kills. Callers settle tasks beforehand, and the exit event closes the launch.
   */
  #end(running: Running): void {
    this.#processes.delete(running);
    try {
      running.child.kill();
    } catch {
      // It has gone already.
    }
  }

  /** A process that did its work is no failure to stay up. */
  #forgiveStart({ startedAt }: Running): void {
    const at = this.#recentStarts.indexOf(startedAt);
    // The start may have aged out already. Without this check, an index of -1 would make splice
    // remove the newest start instead.
    if (at >= 0) this.#recentStarts.splice(at, 1);
  }

  #close(launch: UtilityLaunch | undefined): void {
    // Throws and rejections alike are reported and go no further, so cleanup cannot interrupt the
    // caller.
    Promise.try(() => launch?.close()).catch((error: unknown) =>
      this.#report('utility_process_exit', `A utility launch could not be closed: ${String(error)}`),
    );
  }

  #report(code: UtilityDiagnostic['code'], message: string): void {
    this.#settings.onDiagnostic({ code, message });
  }
}
