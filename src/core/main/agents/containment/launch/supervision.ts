/** Watches a started sandbox: what its programs hold, write and say, and that all of them end. */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { Duplex } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { killProcessTree } from '../../../platform/process/process-tree.ts';
import type { DescriptorAudit } from '../backends/descriptor-audit.ts';
import type { ProcessTreeProbe } from '../backends/process-probes.ts';
import type { ContainedLaunchPlan, ContainmentRefusal } from '../../../platform/containment/contract.ts';
import type {
  ContainedLaunchInput,
  ContainedLaunchOutcome,
  ContainedRunSummary,
  ContainedTermination,
} from './launcher.ts';
import type { ContainedMonitor } from '../../../platform/containment/limits.ts';
import { serveModelChannel } from './model-channel.ts';
import type { ContainmentQuarantine } from './quarantine.ts';
import type { QuotaWatch } from './quota-watch.ts';
import { containmentIntegrityFailure, containmentUnavailable, denyLaunch } from './refusals.ts';

export interface StartedRun {
  readonly input: ContainedLaunchInput;
  readonly plan: ContainedLaunchPlan;
  readonly summary: ContainedRunSummary;
  readonly child: ChildProcess;
  /** Of the model channel. */
  readonly channelFd: number | null;
}

export interface SupervisionPorts {
  readonly tree: ProcessTreeProbe;
  readonly descriptors: DescriptorAudit;
  readonly quarantine: ContainmentQuarantine;
  readonly quota: QuotaWatch;
  readonly monitor: ContainedMonitor;
}

/** Resolves once no process of the run is left, or none can be ended any more. */
export async function superviseContained(run: StartedRun, ports: SupervisionPorts): Promise<ContainedLaunchOutcome> {
  return await new ContainedSupervision(run, ports).result();
}

interface Breach {
  readonly kind: 'descriptor' | 'process-tree';
  readonly detail: string;
}

/**
 * Serves a single run. Output, channel, watches, deadline and cancellation may each stop the
 * program, in any order. They only note a reason and kill; the answer is put together in one
 * place, after the first process has ended and its descendants were looked for.
 */
class ContainedSupervision {
  readonly #run: StartedRun;
  readonly #ports: SupervisionPorts;
  /** Aborted once the first process ended. */
  readonly #ended = new AbortController();
  readonly #output = { stdout: [] as Uint8Array[], stderr: [] as Uint8Array[] };
  /**
   * Both streams draw on this one count, so the limit holds for their sum.
   */
  #outputBytes = 0;
  /** Why the program was stopped. The first reason counts, but for a breach. */
  #termination: ContainedTermination | undefined;
  #denial: ContainmentRefusal | undefined;
  #breach: Breach | undefined;

  constructor(run: StartedRun, ports: SupervisionPorts) {
    this.#run = run;
    this.#ports = ports;
  }

  async result(): Promise<ContainedLaunchOutcome> {
    const { input, plan, child, channelFd } = this.#run;
    // Settles once: with null when the process exits, with the error when it never started. A
    // failed start has no pid.
    const exited = Promise.withResolvers<Error | null>();
    child.once('exit', () => exited.resolve(null));
    child.on('error', (error) => {
      // A running program's errors are those of signals that it refused.
      if (child.pid === undefined) exited.resolve(error);
    });
    // Listens from the beginning, as the event may come while something else is awaited. `once`
    // rejects on an error event, hence the catch.
    const closed = once(child, 'close').catch(() => {});
    this.#collect('stdout');
    this.#collect('stderr');
    // A program may end or close its input before the prompt is written. Without a listener that
    // error would be thrown in this process.
    child.stdin?.on('error', () => {});
    // Ends the input even without a prompt, so that a program which reads it doesn't wait for
    // more.
    child.stdin?.end(input.prompt ?? '');
    if (channelFd !== null) this.#serveChannel(channelFd);
    const cancel = (): void => this.#stop('cancelled', 'the run was cancelled');
    // A signal that was aborted earlier sends no event any more, so it has to be asked once.
    if (input.signal?.aborted) cancel();
    input.signal?.addEventListener('abort', cancel, { once: true });
    const { deadlineMs } = plan.limits;
    const deadline = setTimeout(() => this.#stop('deadline', `the run took longer than ${deadlineMs} ms`), deadlineMs);
    // Both watches start before the spawn is announced, since the program runs already while
    // `onSpawn` is awaited.
    const watches = child.pid === undefined ? [] : [this.#watchDescriptors(child.pid), this.#watchQuota()];
    if (child.pid !== undefined) await this.#announce(child.pid);

    const startError = await exited.promise;
    // Wakes both watches from their pauses, signals the end to the channel and turns later kills
    // into nothing, as the pid may by then belong to another process.
    this.#ended.abort();
    clearTimeout(deadline);
    input.signal?.removeEventListener('abort', cancel);
    if (startError) {
      return { kind: 'refused', refusal: containmentUnavailable(`spawn failed: ${String(startError)}`) };
    }
    // Survivors go first: one that still holds an output pipe would keep `close` from coming.
    await this.#join();
    // An audit that was under way at the exit may still find a breach, and the outcome has to know
    // of it.
    await Promise.all(watches);
    // What is left in the pipes gets `drainMs` to arrive. After that the streams are destroyed,
    // even if something still holds the other end.
    await Promise.race([closed, delay(this.#ports.monitor.drainMs)]);
    for (const stream of child.stdio) stream?.destroy();
    return await this.#outcome();
  }

  async #announce(pid: number): Promise<void> {
    try {
      await this.#run.input.onSpawn?.(pid);
    } catch (error) {
      this.#stop('cancelled', `the start could not be recorded: ${String(error)}`);
    }
  }

  async #outcome(): Promise<ContainedLaunchOutcome> {
    const { input, plan, summary, child } = this.#run;
    // The order is the rank: a breach outweighs a denial, and a denial outweighs any reason for
    // stopping. Neither of the first two hands out the program's output.
    if (this.#breach) {
      const refusal = containmentIntegrityFailure(plan, input.request, this.#breach);
      // The store has noted the key in memory before it turns to the disk, so a failed write is
      // logged and the refusal still goes out.
      await this.#ports.quarantine.add(refusal.key!, refusal.detail).catch((error: unknown) => {
        console.error('[agents] a breached sandbox is quarantined until the restart only:', error);
      });
      return { kind: 'integrity-failure', plan, summary, refusal };
    }
    if (this.#denial) return { kind: 'denied', plan, summary, refusal: this.#denial };
    const { exitCode, signalCode } = child;
    // Counts only if nothing here stopped the program. After a deadline the child reports SIGKILL,
    // but the outcome names the deadline.
    const own: ContainedTermination =
      signalCode === null
        ? { kind: 'exited', detail: `the program ended with code ${exitCode}` }
        : { kind: 'signalled', detail: `the program was ended by ${signalCode}` };
    return {
      kind: 'ended',
      plan,
      summary,
      termination: this.#termination ?? own,
      exitCode,
      stdout: Buffer.concat(this.#output.stdout),
      stderr: Buffer.concat(this.#output.stderr),
    };
  }

  #collect(name: 'stdout' | 'stderr'): void {
    const { input, child } = this.#run;
    child[name]?.on('data', (chunk: Uint8Array) => {
      // With a limit of 100 and 90 bytes held, a chunk of 30 keeps 10, brings the count to 100 and
      // stops the run. Exactly 100 bytes are still allowed; only a cut chunk shows that there was
      // more.
      const kept = chunk.subarray(0, input.maxOutputBytes - this.#outputBytes);
      this.#outputBytes += kept.length;
      if (kept.length > 0) this.#output[name].push(kept);
      if (kept.length < chunk.length) {
        this.#stop('output-limit', `the program printed more than ${input.maxOutputBytes} bytes`);
      }
    });
  }

  #serveChannel(channelFd: number): void {
    const { input, child } = this.#run;
    serveModelChannel(child.stdio[channelFd] as Duplex, {
      operationIds: input.request.gateway!.operationIds,
      dispatch: input.dispatch!,
      signal: this.#ended.signal,
      onIssue: (issue) => {
        this.#denial ??= denyLaunch(`model channel: ${issue}`, 'gateway-channel');
        this.#kill();
      },
    });
  }

  #stop(kind: ContainedTermination['kind'], detail: string): void {
    this.#termination ??= { kind, detail };
    this.#kill();
  }

  #breakOff(breach: Breach): void {
    this.#breach ??= breach;
    this.#kill();
  }

  /** The sandbox ends with its first process, which passes no other signal on. */
  #kill(): void {
    if (!this.#ended.signal.aborted) void killProcessTree(this.#run.child, 'SIGKILL');
  }

  /** Answers false once the run has ended. */
  async #pause(milliseconds: number): Promise<boolean> {
    // The abort makes the delay reject, which becomes false and so ends the loop of the watch.
    return await delay(milliseconds, true, { signal: this.#ended.signal }).catch(() => false);
  }

  async #watchDescriptors(pid: number): Promise<void> {
    const { descriptors, monitor } = this.#ports;
    const { input, channelFd } = this.#run;
    const { label } = input.request.enclosure;
    for (let pauseMs = monitor.firstAuditMs; await this.#pause(pauseMs); pauseMs = monitor.auditIntervalMs) {
      // An audit that fails is treated like one that found something: its error becomes the detail
      // of a breach.
      const issue = await descriptors.audit(pid, label, channelFd).catch((error: unknown) => String(error));
      if (issue !== null) return this.#breakOff({ kind: 'descriptor', detail: issue });
    }
  }

  async #watchQuota(): Promise<void> {
    const { quota } = this.#ports;
    while (await this.#pause(quota.intervalMs)) {
      const issue = await quota.check();
      if (issue !== null) return this.#stop('quota', issue);
    }
  }

  /** No process may outlive the first one. The system ends them; what is left after a while shows an open sandbox. */
  async #join(): Promise<void> {
    const { tree, monitor } = this.#ports;
    const { child, input } = this.#run;
    const { label } = input.request.enclosure;
    // Taken from a clock that only runs forward, so setting the system time neither cuts the wait
    // short nor draws it out.
    const deadline = performance.now() + monitor.joinMs;
    for (;;) {
      // A failed probe answers with -1, a survivor that can't be killed. The loop then tries
      // again, and a probe that keeps failing until the deadline ends as a breach, not as a clean
      // end.
      const survivors = await tree.survivors(child.pid!, label).catch(() => [-1]);
      if (survivors.length === 0) return;
      // Tested after the probe, so there is at least one look even when no time is left.
      if (performance.now() >= deadline) {
        this.#breach ??= { kind: 'process-tree', detail: 'a process of the run outlived it' };
        return;
      }
      for (const pid of survivors) endSurvivor(pid);
      await delay(monitor.joinCheckMs);
    }
  }
}

function endSurvivor(pid: number): void {
  // On POSIX systems 0 and negative numbers address whole groups, -1 every process within reach,
  // and 1 is the system's first process. None of them may get the signal.
  if (pid <= 1) return;
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It ended by itself.
  }
}
