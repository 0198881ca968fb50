/*
 * Takes a test run from the request to its admitted result: end the run before, describe, prepare,
 * launch, follow the terminal, settle. A generation number goes up with each run, workspace switch
 * and disposal, and work that finds itself behind it no longer changes the snapshot. State is
 * published as frozen snapshots. Settling is tracked apart from the current run, so a replaced run
 * can still deliver its report while the next is waiting or under way.
 */
import type { TestPrepareAnswer, TestPrepareRequest } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { Event, Listener, Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { isUnderWay, type TestControllerSnapshot } from '../../../model/developer/test/contract.ts';
import { MAX_RUN_HISTORY } from '../../../model/developer/test/limits.ts';
import type { TerminalLaunchSnapshot } from '../../../workbench/terminal/contract.ts';
import type { PreparedTest, SettledTestResult, TestLaunch, TestRunRequest } from './contract.ts';
import {
  admitPreparedTestReport,
  disposeDetachedTestLaunch,
  finalTerminal,
  validPreparedTest,
} from './result-admission.ts';

export interface TestControllerPorts {
  /** What the host is to be asked for, or the code of why the request names no tests. */
  readonly describe: (request: TestRunRequest, generation: number) => Promise<TestPrepareRequest | string>;
  readonly prepare: (request: TestPrepareRequest) => Promise<TestPrepareAnswer>;
  readonly launch: (prepared: PreparedTest) => TestLaunch;
  /** Releases a token that was never launched. */
  readonly discard: (token: string) => Promise<unknown>;
  readonly yieldControl: () => Promise<void>;
}

/**
 * A launched run. `stopRequested` must be set before settling begins, which reads it once;
 * `settling` is the one admission that all callers share.
 */
interface RunEntry {
  readonly generation: number;
  readonly launch: TestLaunch;
  readonly prepared: PreparedTest;
  readonly subscription: Subscription;
  stopRequested: boolean;
  settling?: Promise<void>;
}

/**
 * The base of a new run's first snapshot too, so that no field of the run before is left in it.
 */
const IDLE: TestControllerSnapshot = Object.freeze({
  generation: 0,
  status: 'idle',
  workspaceRoot: null,
  runner: null,
  scope: null,
  revision: null,
  environmentGeneration: null,
  exitCode: null,
  failureCode: null,
  cleanupFailureCode: null,
  result: null,
});

/**
 * The one test run of a window. A new run ends the one before, which still reaches the history but never the snapshot.
 * The first snapshot of a run that is no longer under way carries its result.
 */
export class TestController {
  readonly #ports: TestControllerPorts;
  readonly #listeners = new Set<Listener<TestControllerSnapshot>>();
  readonly #settledListeners = new Set<Listener<SettledTestResult>>();
  /**
   * Settlements not yet finished, those of replaced runs included; disposal waits for them.
   */
  readonly #settlements = new Set<Promise<void>>();
  #generation = 0;
  #snapshot = IDLE;
  /**
   * Null while a run is still being prepared, and from the moment its release begins.
   */
  #current: RunEntry | null = null;
  #lastRequest: TestRunRequest | null = null;
  #history: readonly TestRunResult[] = [];
  #releaseOperation: Promise<void> | undefined;
  #disposeOperation: Promise<void> | undefined;
  #isDisposed = false;

  constructor(ports: TestControllerPorts) {
    this.#ports = ports;
  }

  readonly onDidChange: Event<TestControllerSnapshot> = (listener) => subscribe(this.#listeners, listener);
  readonly onDidSettle: Event<SettledTestResult> = (listener) => subscribe(this.#settledListeners, listener);

  get lastRequest(): TestRunRequest | null {
    return this.#lastRequest;
  }

  snapshot(): TestControllerSnapshot {
    return this.#snapshot;
  }

  /** Oldest first. */
  history(): readonly TestRunResult[] {
    return this.#history;
  }

  /** Resolves when the run has started or was refused. */
  async run(request: TestRunRequest): Promise<void> {
    if (this.#isDisposed) return;
    const generation = ++this.#generation;
    this.#lastRequest = request;
    const { workspaceRoot, selectedRunner: runner } = request;
    this.#publish({ ...IDLE, generation, status: 'starting', workspaceRoot, runner });
    // False after a newer run, a workspace switch or a disposal has raised the generation, and
    // after a stop has published `cancelled`.
    const isWanted = (): boolean => generation === this.#generation && isUnderWay(this.#snapshot);
    const failureCode = await this.#start(request, generation, isWanted).catch((error: unknown) => {
      if (isWanted()) console.warn('[testing] a run could not be started:', error);
      return 'test_prepare_failed';
    });
    // A run that was stopped or replaced in the meantime keeps what was published then, and its
    // late failure is dropped.
    if (failureCode !== undefined && isWanted()) this.#publish({ status: 'failed', failureCode });
  }

  async rerun(): Promise<void> {
    if (this.#lastRequest) await this.run(this.#lastRequest);
  }

  async stop(): Promise<void> {
    const entry = this.#current;
    if (!isUnderWay(this.#snapshot)) return;
    // Nothing has been launched for this generation yet. The new status makes `isWanted` false,
    // and `#start` gives up at its next check.
    if (entry?.generation !== this.#generation) return this.#publish({ status: 'cancelled' });
    await this.#stopTerminal(entry);
    // Waits for the report as well, not just for the process to end.
    await this.#settle(entry);
  }

  reveal(): boolean {
    return this.#current?.launch.terminal.reveal() ?? false;
  }

  /** The file was edited: its result stays in the history only. */
  invalidateDocument(path: string, revision: string): boolean {
    const { scope, revision: known } = this.#snapshot;
    // Without a known revision there is nothing to compare, and the same revision means that the
    // text has not changed.
    if (this.#isDisposed || scope?.path !== path || known === null || known === revision) return false;
    // The new revision also keeps out a result that is still to come: `#admit` compares it with
    // the one that was run.
    this.#publish({ revision, result: null });
    return true;
  }

  async switchWorkspace(): Promise<void> {
    this.#lastRequest = null;
    // Raised before the release, so that the old run can settle without publishing its result.
    const generation = ++this.#generation;
    const failure = await this.releaseCurrent().then(
      () => ({}),
      () => ({ status: 'failed', failureCode: 'test_cleanup_failed' }) as const,
    );
    // A run or another switch has begun during the release and owns the snapshot now.
    if (generation !== this.#generation) return;
    // Their paths would lead into the new project.
    this.#history = [];
    this.#publish({ ...IDLE, generation, ...failure });
  }

  /**
   * Calls that overlap share one release, and the first one's `waitForReport` holds for all of
   * them.
   */
  releaseCurrent(waitForReport = true): Promise<void> {
    this.#releaseOperation ??= this.#release(waitForReport).finally(() => (this.#releaseOperation = undefined));
    return this.#releaseOperation;
  }

  dispose(): Promise<void> {
    return (this.#disposeOperation ??= this.#dispose());
  }

  /** Answers the code of a refusal. */
  async #start(request: TestRunRequest, generation: number, isWanted: () => boolean): Promise<string | undefined> {
    // The run before has to be stopped and settled before the next one asks the host for anything.
    await this.releaseCurrent();
    // No code is needed: whatever ended the wish for this run has already published its own state.
    if (!isWanted()) return undefined;
    const asked = await this.#ports.describe(request, generation);
    if (typeof asked === 'string') return asked;
    if (!isWanted()) return undefined;
    // Published before the host prepares, so that an edit made meanwhile is noticed by
    // `invalidateDocument`.
    this.#publish({ runner: asked.runner, scope: asked.scope, revision: asked.revision });
    const answer = await this.#ports.prepare(asked);
    if (!answer.ok) return answer.failureCode;
    const prepared = { ...answer, workspaceRoot: asked.workspaceRoot, debug: request.debug === true };
    let launch: TestLaunch | undefined;
    try {
      // The code is shown only for an invalid plan; if the run is no longer wanted, `run` drops
      // it.
      if (!isWanted() || !validPreparedTest(prepared, request, generation)) return 'test_plan_invalid';
      launch = this.#ports.launch(prepared);
    } finally {
      // Reached after a refusal and after a launch that threw: a token without a launch has nobody
      // else to release it.
      if (!launch) await this.#ports.discard(prepared.testToken);
    }
    if (isWanted()) this.#follow(generation, prepared, launch);
    else await disposeDetachedTestLaunch(launch);
    return undefined;
  }

  #follow(generation: number, prepared: PreparedTest, launch: TestLaunch): void {
    const changed = (value: TerminalLaunchSnapshot): void => {
      // An ended terminal is settled first and its status published after that. The other way
      // round, listeners would see the run ended while its result is still missing.
      if (finalTerminal(value)) void this.#settle(entry).then(() => this.#acceptTerminal(entry, value));
      else this.#acceptTerminal(entry, value);
    };
    const subscription = launch.terminal.onDidChange(changed);
    const entry: RunEntry = { generation, launch, prepared, subscription, stopRequested: false };
    this.#current = entry;
    this.#publish({ environmentGeneration: prepared.environmentGeneration });
    // The terminal may have moved on, or even ended, before the subscription was in place.
    changed(launch.terminal.snapshot());
  }

  #acceptTerminal(entry: RunEntry, { state, reason, exitCode }: TerminalLaunchSnapshot): void {
    // The terminal of a replaced run no longer speaks for the window.
    if (entry.generation !== this.#generation) return;
    const isCancelled = entry.stopRequested || reason === 'stopped';
    // An exit after a stop is a cancellation, whatever its exit code. A `failed` terminal stays
    // failed even if a stop was requested.
    const status = state === 'disposed' || (state === 'exited' && isCancelled) ? 'cancelled' : state;
    this.#publish({ status, exitCode, failureCode: status === 'failed' ? 'test_process_failed' : null });
  }

  /**
   * Called from the terminal's end, from a stop and from a release; whoever comes first starts the
   * admission, and the others wait for the same one.
   */
  #settle(entry: RunEntry): Promise<void> {
    if (!entry.settling) {
      const settling: Promise<void> = this.#admit(entry).finally(() => this.#settlements.delete(settling));
      this.#settlements.add(settling);
      entry.settling = settling;
    }
    return entry.settling;
  }

  async #admit({ launch, prepared, stopRequested, generation }: RunEntry): Promise<void> {
    // Asks for disposal only, not for the generation: a replaced run is still read to its end for
    // the history.
    const isOpen = (): boolean => !this.#isDisposed;
    const result = await admitPreparedTestReport(launch, prepared, stopRequested, isOpen, this.#ports.yieldControl);
    // Keeps the newest results and drops the oldest once the limit is passed.
    if (isOpen()) this.#history = [...this.#history, result].slice(-MAX_RUN_HISTORY);
    this.#tell(this.#settledListeners, { workspaceRoot: prepared.workspaceRoot, result });
    // A failed cleanup becomes a code in the snapshot, so the result is shown all the same.
    const cleanupFailureCode = await launch.cleanup().then(
      () => null,
      () => 'test_cleanup_failed',
    );
    // Both must fit: the run is still the latest, and its file has not been edited since.
    if (generation === this.#generation && this.#snapshot.revision === result.ref.revision)
      this.#publish({ result, cleanupFailureCode });
  }

  async #stopTerminal(entry: RunEntry): Promise<void> {
    // A run that ended by itself is not marked as stopped, or its result could be taken for a
    // cancelled one.
    if (finalTerminal(entry.launch.terminal.snapshot())) return;
    entry.stopRequested = true;
    await entry.launch.terminal.stop();
  }

  /**
   * Stops, settles and lets go of the current run. The order counts: the report is asked for when
   * the terminal has ended.
   */
  async #release(waitForReport: boolean): Promise<void> {
    const entry = this.#current;
    // Cleared before the first wait, so that `reveal` no longer reaches a terminal that is being
    // let go.
    this.#current = null;
    if (!entry) return;
    const { terminal } = entry.launch;
    await this.#stopTerminal(entry);
    const settling = this.#settle(entry);
    entry.subscription.dispose();
    terminal.release();
    // Without `waitForReport` an ended run is left to settle by itself, and `#settlements` still
    // knows it.
    if (waitForReport || !finalTerminal(terminal.snapshot())) await settling;
  }

  async #dispose(): Promise<void> {
    // From here on nothing is published or told, and admissions under way give up at their next
    // check.
    this.#isDisposed = true;
    this.#lastRequest = null;
    this.#generation += 1;
    try {
      await this.releaseCurrent();
    } finally {
      // Runs even if the release failed, and covers earlier runs that are still settling.
      await Promise.allSettled(this.#settlements);
      this.#listeners.clear();
      this.#settledListeners.clear();
      // Set directly, because `#publish` does nothing once the controller is disposed.
      this.#snapshot = Object.freeze({ ...IDLE, generation: this.#generation });
    }
  }

  /**
   * Lays the changes over the last snapshot in a new frozen object, so a snapshot that somebody
   * holds does not change.
   */
  #publish(changes: Partial<TestControllerSnapshot>): void {
    if (this.#isDisposed) return;
    this.#snapshot = Object.freeze({ ...this.#snapshot, ...changes });
    this.#tell(this.#listeners, this.#snapshot);
  }

  #tell<Payload>(listeners: ReadonlySet<Listener<Payload>>, payload: Payload): void {
    // Goes through a copy, so listeners may come and go during the round. One that throws is
    // logged and does not keep the others from being told.
    for (const listener of Array.from(listeners)) {
      try {
        // Asked before each listener, since one of them may dispose the controller.
        if (!this.#isDisposed) listener(payload);
      } catch (error) {
        console.error('[testing] a listener of a run failed:', error);
      }
    }
  }
}

/**
 * The listeners are a set: the same function subscribed twice is called once, and disposing either
 * subscription removes it.
 */
function subscribe<Payload>(listeners: Set<Listener<Payload>>, listener: Listener<Payload>): Subscription {
  listeners.add(listener);
  return { dispose: () => void listeners.delete(listener) };
}
