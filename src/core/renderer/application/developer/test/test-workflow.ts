/*
 * Turns the test actions of a window into requests to one TestController and passes on what comes
 * back. A request goes through `#run` to the controller, which calls back to describe, prepare and
 * launch it; its result returns through `#acceptSettledResult` to the batch, the model and the
 * coverage. Batches are loops that start a file, wait until it has settled and check that they
 * still hold. Two guards end outdated work: `#sequence` for batches, and `#fence` for project and
 * toolchains. What is known of a run at its launch is kept by run id, since the controller's last
 * request may belong to a newer run by the time a result arrives.
 */
import type { PlaywrightRunOptions } from '#contracts/shared/developer/test/playwright-options.ts';
import type {
  CoverageAvailability,
  DiscoveredTestFile,
  TestRepeatOptions,
} from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import type { Event } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import {
  absolutePath,
  isUnderWay,
  type TestControllerSnapshot,
  type TestRunOptions,
  type TestWorkflow,
} from '../../../model/developer/test/contract.ts';
import { TestProjectModel } from '../../../model/developer/test/project-model.ts';
import type { TestBatch } from '../../../model/developer/test/test-batch-outcome.ts';
import { ContinuousTests } from './continuous-tests.ts';
import type {
  PreparedTest,
  RefusedTestFile,
  SettledTestResult,
  TestCoverageAcceptor,
  TestLaunch,
  TestLauncher,
  TestRunRequest,
  TestWorkflowPorts,
} from './contract.ts';
import { rerunFailedFiles, waitForTestResult, waitForTestSettlement } from './test-batch.ts';
import { languageOf } from './test-discovery.ts';
import { TestCollection } from './test-collection.ts';
import { TestController } from './test-controller.ts';
import { TestDocuments } from './test-documents.ts';
import { launchPreparedTest } from './test-launch.ts';
import { TestToolchains } from './test-toolchains.ts';

/** Every test action of a window goes through here. Runs never overlap: a batch waits for each one's end. */
export class AppTestWorkflow implements TestWorkflow {
  readonly model = new TestProjectModel();
  readonly onDidChange: Event<TestControllerSnapshot>;
  readonly #ports: TestWorkflowPorts;
  readonly #controller: TestController;
  readonly #documents: TestDocuments;
  readonly #toolchains: TestToolchains;
  readonly #continuous: ContinuousTests;
  readonly #collection = new TestCollection();
  /** The ids of Playwright's listings, recorders and trace viewers, which say nothing about their file's tests. */
  readonly #toolRuns = new Set<string>();
  /** The ids of the runs that were asked for coverage. */
  readonly #coverageRuns = new Set<string>();
  /**
   * Aborted once, by `dispose`. The waits for a result and both guards listen to it, so nothing
   * hangs on a window that is gone.
   */
  readonly #life = new AbortController();
  /**
   * Unset until `connectDebug` is called; a debug run launched before that throws in `#launch`.
   */
  #launchDebug: TestLauncher | undefined;
  #acceptCoverage: TestCoverageAcceptor | undefined;
  /** Ends the batch that is under way. */
  #sequence = 0;
  #disposeOperation: Promise<void> | undefined;

  constructor(ports: TestWorkflowPorts) {
    const { host, clock, workspaceRoot, yieldControl } = ports;
    this.#ports = ports;
    this.#documents = new TestDocuments(ports, this.model);
    // The callbacks look up their fields when they are called, so `#launch` may use `#toolchains`
    // although that is created after the controller.
    this.#controller = new TestController({
      describe: (request, generation) => this.#documents.describe(request, generation),
      prepare: (request) => host.devTestPrepare(request),
      launch: (prepared) => this.#launch(prepared),
      discard: (token) => host.devTestCleanup(token),
      yieldControl,
    });
    this.#toolchains = new TestToolchains(ports, this.#controller, () => this.model.refresh());
    this.#continuous = new ContinuousTests({
      clock,
      root: workspaceRoot,
      related: (saved) => this.#documents.locate(saved) !== null,
      // A file outside the project has no relative path and is marked under the path it was given.
      changed: (file, on) => this.model.setContinuous(this.#documents.locate(file)?.path ?? file, on),
      stop: () => this.stop(),
      run: (file, line) => (line === null ? this.runFile(file) : this.runCursor(file, line)),
    });
    this.onDidChange = this.#controller.onDidChange;
    this.#controller.onDidSettle((settled) => this.#acceptSettledResult(settled));
    this.onDidChange((snapshot) => {
      // Tool runs clear the mark instead of setting it, so that a file is not shown as running its
      // tests while a recorder is open.
      this.model.setRunning(isUnderWay(snapshot) && !this.#runsTool() ? (snapshot.scope?.path ?? null) : null);
      this.#toolchains.offerEnvironmentPicker(snapshot);
    });
  }

  get environmentGeneration(): number {
    return this.#toolchains.generation;
  }

  connectDebug(launch: TestLauncher): void {
    this.#launchDebug = launch;
  }

  connectCoverage(accept: TestCoverageAcceptor): void {
    this.#acceptCoverage = accept;
  }

  snapshot(): TestControllerSnapshot {
    return this.#controller.snapshot();
  }

  history(): readonly TestRunResult[] {
    return this.#controller.history();
  }

  /** What the last run and those that belong to it came to, if it is one of several. */
  batch(): TestBatch | undefined {
    // The batch travels inside the request. A run of a single file carries none, so it ends the
    // display of an earlier batch without any reset.
    return this.#controller.lastRequest?.batch;
  }

  runFile(filePath: string, selectedRunner: TestRunnerId | null = null, options: TestRunOptions = {}): Promise<void> {
    return this.#run(filePath, { ...options, kind: 'file', selectedRunner });
  }

  runCursor(
    filePath: string,
    cursorLine: number,
    selectedRunner: TestRunnerId | null = null,
    options: TestRunOptions = {},
  ): Promise<void> {
    return this.#run(filePath, { ...options, kind: 'cursor', cursorLine, selectedRunner });
  }

  /** For an assistant. The signal stops the run; any other run of the window supersedes it. */
  async runFileAndWait(
    filePath: string,
    runner: TestRunnerId | null,
    signal: AbortSignal,
    repeat?: TestRepeatOptions,
  ): Promise<TestRunResult> {
    // A signal that is already aborted fires no event, so the listener below would not stop the
    // run.
    signal.throwIfAborted();
    // Nobody awaits an event listener, so a failed stop is swallowed here; the `finally` block
    // stops again and does report a failure.
    const stop = (): void => void this.stop().catch(() => undefined);
    signal.addEventListener('abort', stop, { once: true });
    try {
      const starting = this.runFile(filePath, runner, repeat ? { repeat } : {});
      // Read before the `await`: `#run` reaches the controller without a pause, so the snapshot is
      // already this run's. After the `await` a newer run could own it, and its result would be
      // taken for this one's.
      const { generation } = this.snapshot();
      await starting;
      return await waitForTestResult(this.#controller, generation, AbortSignal.any([signal, this.#life.signal]));
    } finally {
      signal.removeEventListener('abort', stop);
      // Waits for the stop, so that the assistant hears of its abort when the run has really been
      // brought to an end.
      if (signal.aborted) await this.stop();
    }
  }

  async runAll(debug = false, playwright?: PlaywrightRunOptions): Promise<void> {
    const root = this.#ports.workspaceRoot();
    // Begun before discovery, so that a stop or a change of project while files are still being
    // searched also prevents the first run.
    const isCurrent = this.#beginBatch();
    await this.refreshDiscovery();
    if (root === null) return;
    const refused: RefusedTestFile[] = [];
    // One runner for the whole loop, as each call of `#batchRunner` makes a new batch.
    const runFile = this.#batchRunner(root);
    for (const { path, runner } of this.model.paths()) {
      // Skipped before it is entered in the batch, so files of other runners do not count towards
      // the outcome.
      if (playwright && runner !== 'playwright') continue;
      if (!isCurrent()) return;
      await runFile({ path, runner }, { debug, ...(playwright && { playwright }) });
      // `runFile` returns once the test has been launched, not when it is over. Without this wait
      // the next file would supersede it.
      await this.waitSettled();
      // A failure with a code means that the run could not be carried out. Tests that merely
      // failed come back as a result and are not listed as refused.
      const { status, failureCode } = this.snapshot();
      if (status === 'failed' && failureCode !== null) refused.push({ path, failureCode });
    }
    if (refused.length > 0 && isCurrent()) this.#ports.warnRefused(refused);
  }

  async rerunFailed(): Promise<void> {
    const root = this.#ports.workspaceRoot();
    if (root === null) return;
    // Stricter than `runAll`: a change of the toolchains also ends the rerun. Without a project it
    // returns earlier and leaves a batch under way alone.
    const [isCurrent, isSameEnvironment] = [this.#beginBatch(), this.#fence(root)];
    await rerunFailedFiles(this.model, {
      current: () => isCurrent() && isSameEnvironment(),
      yieldControl: this.#ports.yieldControl,
      run: this.#batchRunner(root),
      settled: () => this.waitSettled(),
    });
  }

  /** A run that lacks its toolchain is not over while the person chooses one. */
  async waitSettled(): Promise<void> {
    await this.#toolchains.picking;
    await waitForTestSettlement(this.#controller, this.#life.signal);
  }

  rerun(): Promise<void> {
    this.#ports.showResults();
    // The controller repeats its own last request, so the path is not located again as it would be
    // in `#run`.
    return this.#controller.rerun();
  }

  stop(): Promise<void> {
    // Raised before the controller stops. A batch that waits for this run wakes up when it settles
    // and must then find itself outdated, or it would start the next file.
    this.#sequence += 1;
    return this.#controller.stop();
  }

  reveal(): boolean {
    return this.#controller.reveal();
  }

  refreshDiscovery(): Promise<void> {
    return this.#documents.refreshDiscovery();
  }

  enableContinuous(filePath: string, line: number | null = null): void {
    const root = this.#ports.workspaceRoot();
    // Ignored without a project or after disposal.
    if (root !== null && !this.#life.signal.aborted) this.#continuous.enable(root, filePath, line);
  }

  disableContinuous(): void {
    this.#continuous.disable();
  }

  async coverageAvailability(filePath: string, runner: TestRunnerId): Promise<CoverageAvailability> {
    const place = this.#documents.locate(filePath);
    // A file outside the project has no place to ask the host about, so the answer is given here.
    if (!place) return { available: false, reason: 'test_coverage_unavailable_import_report' };
    return this.#ports.host.devTestCoverageFacts(place.root, place.path, runner);
  }

  documentOpened(filePath: string): void {
    this.#documents.mark(filePath);
  }

  /** Called within keystrokes. */
  documentChanged(filePath: string): void {
    const place = this.#documents.locate(filePath);
    if (!place) return;
    this.#ports.gutter.documentChanged(place.root, place.path);
    this.model.invalidate(place.path);
    const document = this.#ports.document(filePath);
    // The controller gets the new revision to compare with that of its run. Without an open
    // document there is none to tell.
    if (document) this.#controller.invalidateDocument(place.path, document.revision);
    this.#documents.markAfterPause(filePath);
  }

  documentSaved(filePath: string): void {
    this.model.sourceSaved();
    this.#continuous.saved(filePath);
  }

  filesChanged(changes: FolderChanges): void {
    this.#documents.filesChanged(changes);
    // What a run writes is no change of what it tests.
    if (isUnderWay(this.snapshot())) return;
    // A bulk change names no paths, so it has to be taken as one that may touch sources.
    if (changes.bulk || changes.paths.some((path) => languageOf(path) !== null)) this.model.sourceSaved();
  }

  /** The file's next editor counts its revisions anew, so they say nothing about this one's result. */
  documentClosed(filePath: string): void {
    const path = this.#documents.locate(filePath)?.path ?? '';
    // A result from a `disk:` revision stays, since closing an editor does not change the file.
    if (this.model.file(path)?.result?.ref.revision.startsWith('editor:')) this.model.invalidate(path);
  }

  /**
   * The batch is outdated and the model emptied before the first `await`, so nothing of the old
   * project is shown while the controller switches. Tests are searched again if the old project
   * had been searched at least once.
   */
  async projectChanged(): Promise<void> {
    this.#sequence += 1;
    this.#continuous.disable();
    this.#ports.gutter.clearWorkspace();
    this.model.setProject(this.#ports.workspaceRoot(), []);
    await this.#controller.switchWorkspace();
    if (this.#documents.discoveryEpoch > 0) await this.refreshDiscovery();
  }

  dispose(): Promise<void> {
    if (this.#disposeOperation) return this.#disposeOperation;
    // Comes first, so that guards fail and waits end before the parts they rely on are taken down.
    // The four disposals below are all begun before any is awaited, and a second call gets the
    // same promise.
    this.#life.abort(new Error('ide_test_run_cancelled'));
    this.#documents.dispose();
    this.model.dispose();
    return (this.#disposeOperation = settleAll('Test workflow cleanup failed', [
      this.#collection.dispose(),
      this.#continuous.dispose(),
      this.#toolchains.dispose(),
      this.#controller.dispose(),
    ]));
  }

  async #run(filePath: string, request: Omit<TestRunRequest, 'path' | 'workspaceRoot'>): Promise<void> {
    // After disposal a run resolves quietly, so a loop that still calls it does not fail.
    if (this.#life.signal.aborted) return;
    this.#ports.showResults();
    const path = this.#documents.locate(filePath)?.path ?? filePath;
    await this.#controller.run({ ...request, workspaceRoot: this.#ports.workspaceRoot(), path });
  }

  #launch(prepared: PreparedTest): TestLaunch {
    const open = prepared.debug ? this.#launchDebug : this.#ports.launchTerminal;
    // Thrown before anything is recorded, so a run that cannot open leaves no id behind and does
    // not count as started.
    if (!open) throw new Error('Managed test debugger is unavailable');
    // Lets the environment picker be offered again the next time a toolchain is missing.
    this.#toolchains.runStarted();
    // Noted now, while the last request is still the one being launched.
    if (this.#runsTool()) this.#toolRuns.add(prepared.ref.runId);
    if (this.#controller.lastRequest?.coverage) this.#coverageRuns.add(prepared.ref.runId);
    const launch = launchPreparedTest(this.#ports, prepared, open);
    // Only its terminal tells where the viewer listens.
    if (this.#controller.lastRequest?.playwright?.mode === 'trace') launch.terminal.reveal();
    return launch;
  }

  #runsTool(): boolean {
    // A request without Playwright options, or without a mode in them, counts as an ordinary run.
    return (this.#controller.lastRequest?.playwright?.mode ?? 'run') !== 'run';
  }

  #acceptSettledResult({ workspaceRoot: root, result }: SettledTestResult): void {
    const { scope, ref, coverage, counts, outcome } = result;
    // `batch` reads the newest request. Without the comparison, the late result of a superseded
    // run would be entered in the batch of the run that replaced it.
    if (ref.generation === this.snapshot().generation) this.batch()?.set(scope.path, { outcome, counts });
    // `delete` also answers whether the id was there. Both sets are cleared before the first
    // return, so ids do not pile up when the project has changed.
    const isTool = this.#toolRuns.delete(ref.runId);
    const lacksCoverage = this.#coverageRuns.delete(ref.runId) && !coverage;
    // Checked now for the project, and again later by the callbacks below, which also notice a
    // change of toolchains.
    const isCurrent = this.#fence(root);
    if (!isCurrent()) return;
    if (ref.runner === 'playwright' && result.note?.startsWith('Collected')) {
      // A listing holds for the discovery during which it arrived; after a newer one it must not
      // be published any more.
      const epoch = this.#documents.discoveryEpoch;
      this.#collection
        .accept(this.model, result, () => isCurrent() && epoch === this.#documents.discoveryEpoch)
        .catch((error: unknown) => console.warn('[testing] collection publication failed', error));
      return;
    }
    if (isTool) return;
    const filePath = absolutePath(root, scope.path);
    const isAsRun = (): boolean => {
      const document = this.#ports.document(filePath);
      // False as well when no editor is open, since a missing revision does not equal that of the
      // run.
      return document?.revision === ref.revision && !document.dirty;
    };
    this.model.accept(result);
    // The result is accepted first and then marked as outdated, so it stays visible. A run at
    // `editor:0` whose document is now at `editor:1` ends up here.
    if (ref.revision.startsWith('editor:') && !isAsRun()) this.model.invalidate(scope.path);
    this.#documents.mark(filePath);
    // A run that tested nothing says why by itself.
    if (lacksCoverage && counts.passed + counts.failed > 0) this.#ports.warnWithoutCoverage(scope.path);
    if (!coverage) return;
    this.#ports.runBackground('test coverage', async () =>
      this.#acceptCoverage?.(root, coverage, () => isCurrent() && isAsRun()),
    );
    const { coveredLines, instrumentedLines } = coverage.report.summary;
    // No instrumented lines give null, as 0 / 0 would be NaN. One covered line of four gives 25.
    this.model.coverage(scope.path, instrumentedLines === 0 ? null : (coveredLines * 100) / instrumentedLines);
  }

  /** Holds while the window has this project and the toolchains of this moment. */
  #fence(root: string): () => boolean {
    const { environmentGeneration } = this;
    return () =>
      !this.#life.signal.aborted &&
      root === this.#ports.workspaceRoot() &&
      environmentGeneration === this.environmentGeneration;
  }

  /** Runs files whose outcome is shown together. */
  #batchRunner(root: string): (file: DiscoveredTestFile, options?: TestRunOptions) => Promise<void> {
    const batch: TestBatch = new Map();
    return ({ path, runner }, options) => {
      // Entered before the run starts, so a file that is refused still counts, with null for its
      // outcome. Each request carries this same map, and results are filled in as they settle.
      batch.set(path, null);
      return this.#run(absolutePath(root, path), { ...options, kind: 'file', selectedRunner: runner, batch });
    };
  }

  /** Holds until a stop, another batch or another project. */
  #beginBatch(): () => boolean {
    // Taking the next number outdates the batch before: if that one holds 4, this one takes 5, and
    // a stop makes it 6.
    const [sequence, root] = [++this.#sequence, this.#ports.workspaceRoot()];
    return () => !this.#life.signal.aborted && sequence === this.#sequence && root === this.#ports.workspaceRoot();
  }
}
