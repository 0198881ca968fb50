/*
 * Keeps the prepared tests of a workspace and leads each from a request to a result. Preparing
 * makes a private report folder, plans the command and stores both under a token; redeeming the
 * token gives a launch once, and completing it parses the report. Work for a workspace is tied to
 * the attachment seen at its start, so an answer for a folder closed meanwhile is dropped.
 * Snapshot services are children of the same class, which send their receipts to the parent and
 * end with it. Disposal first stops new work, then waits for what is under way, and clears the
 * stored tests last.
 */
import type {
  CoverageAvailability,
  DiscoveredTestFile,
  TestArtifactPreview,
  TestCompletion,
  TestDocument,
  TestPrepareAnswer,
  TestPrepareRequest,
  TestProjectFacts,
} from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { runAsyncCleanupSequence, runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { TestDebugLaunch } from '../debug/contract.ts';
import { testCoverageAvailability, testReportsOutside } from './adapters/run-coverage.ts';
import { authorizerOf, readTestDocument, testProjectFacts } from './adapters/test-adapter-plan.ts';
import type { PreparedTest, PreparedTestLaunch, TestServicePorts } from './contract.ts';
import { discoverTestFiles } from './discovery.ts';
import { type IdeTestReceipt, IdeTestReceiptStore, runPreparedIdeTest } from './ide/ide-runs.ts';
import { type IdeTestAuthority, type IdeTestSnapshot, snapshotPorts } from './ide/snapshots.ts';
import { MAX_PREPARED_TESTS } from './limits.ts';
import { failureCodeOf, planTest } from './planning.ts';
import { disposeOwners, PreparedTests } from './prepared-tests.ts';
import { PlaywrightArtifactStore } from './reports/artifact-store.ts';
import { completeTestReport } from './reports/completion.ts';
import { makePrivateFolder, TestReportOwner } from './reports/report-owner.ts';
import { consumePreparedTestDebug, launchOf } from './test-launch.ts';
import { temporaryPrefix } from '../../filesystem/temporary-folders.ts';

/**
 * Also the answer for a path that is not relative to the workspace.
 */
const NO_WORKSPACE = { available: false, reason: 'test_workspace_unavailable' } as const;

/**
 * The test runs of one window, or of one snapshot. A run is: prepare, one redemption of its token, complete, cleanup.
 * For a window it starts no test itself. Call it inside that window's invocation.
 */
export class TestPrepareService {
  readonly ideRunReceipts: IdeTestReceiptStore;
  readonly #deps: TestServicePorts;
  readonly #now: () => number;
  readonly #tests: PreparedTests;
  readonly #playwrightArtifacts: PlaywrightArtifactStore;
  /**
   * Set for the snapshot services made by forIdeSnapshot, and null where no authority was given.
   */
  readonly #ideAuthority: IdeTestAuthority | null;
  /**
   * The children with the controller that ends each of them. Its size is held to
   * MAX_PREPARED_TESTS.
   */
  readonly #snapshotServices = new Map<TestPrepareService, AbortController>();
  /**
   * Preparations still under way, kept so that disposal can wait for them. One that went on unseen
   * could make a folder after the cleanup.
   */
  readonly #preparations = new Set<Promise<unknown>>();
  /**
   * Aborted once and for good. From then on no root counts as attached, and planning and IDE runs
   * get the signal.
   */
  readonly #ending = new AbortController();
  #disposal: Promise<void> | undefined;

  constructor(
    deps: TestServicePorts,
    ide: { authority?: IdeTestAuthority; forward?: (receipt: IdeTestReceipt) => void } = {},
  ) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#tests = new PreparedTests(this.#now);
    this.#playwrightArtifacts = new PlaywrightArtifactStore(deps);
    this.#ideAuthority = ide.authority ?? null;
    this.ideRunReceipts = new IdeTestReceiptStore(ide.forward);
  }

  discover(requestedRoot: string): Promise<DiscoveredTestFile[]> {
    return this.#whileAttached(requestedRoot, [], (root) => discoverTestFiles(this.#deps, root));
  }

  async document(requestedRoot: string, path: string): Promise<TestDocument | null> {
    // The path is checked before the workspace is asked for at all.
    if (!isWorkspaceRelativePath(path)) return null;
    // A document that cannot be read gives null, the same answer as a closed folder.
    return await this.#whileAttached(requestedRoot, null, (root) =>
      readTestDocument(root, path, authorizerOf(this.#deps, root)).catch(() => null),
    );
  }

  facts(requestedRoot: string, path: string): Promise<TestProjectFacts> {
    const none = { vitestDeclared: false, jestDeclared: false };
    return this.#whileAttached(requestedRoot, none, (root) => testProjectFacts(this.#deps, root, path));
  }

  artifact(requestedRoot: string, id: string): Promise<TestArtifactPreview | null> {
    return this.#whileAttached(requestedRoot, null, (root) => this.#playwrightArtifacts.artifact(root, id));
  }

  async coverageAvailability(requestedRoot: string, path: string, runner: TestRunnerId): Promise<CoverageAvailability> {
    if (!isWorkspaceRelativePath(path)) return NO_WORKSPACE;
    return await this.#whileAttached<CoverageAvailability>(requestedRoot, NO_WORKSPACE, async (root) => {
      // Reports inside the project are refused for coverage before the adapter is asked.
      if (!testReportsOutside(this.#deps.reportRoot(), root)) {
        return { available: false, reason: 'test_coverage_temporary_directory_inside_project' };
      }
      const unknown = { available: false, reason: 'test_coverage_unavailable_import_report' } as const;
      // A failed check counts as unavailable coverage and does not reach the caller as an error.
      return await testCoverageAvailability(root, path, runner, this.#deps).catch(() => unknown);
    });
  }

  /** Never rejects. */
  async prepare(request: TestPrepareRequest): Promise<TestPrepareAnswer> {
    // The promise itself is kept, not just its result, because dispose waits for it to settle. It
    // leaves the set whether it succeeds or fails.
    const preparation = this.#prepare(request);
    this.#preparations.add(preparation);
    try {
      const { token, ref, plan, environmentGeneration, request: stored } = await preparation;
      const { scope } = plan;
      // The caller gets its own copy, so changing it cannot alter the stored request.
      const candidates = structuredClone(stored.candidates);
      return {
        ok: true,
        label: `${ref.runner} · ${scope.path}`,
        testToken: token,
        ref,
        scope,
        environmentGeneration,
        candidates,
      };
    } catch (error) {
      return { ok: false, failureCode: failureCodeOf(error) };
    } finally {
      this.#preparations.delete(preparation);
    }
  }

  /** The launch of a token, once. */
  consume(token: string): Promise<PreparedTestLaunch | null> {
    // Other stores' tokens come by here too, and must not wait in the lane.
    if (!this.#tests.get(token)) return Promise.resolve(null);
    // The token is looked up again inside the lane, because a removal or another redemption may
    // have come first while this one waited.
    return this.#tests.mutateTokens(() => {
      const test = this.#tests.get(token);
      // A token whose expiry equals the current time is already too old. None of these refusals
      // changes the test.
      if (!test || test.consumed || test.report || test.expiresAt <= this.#now() || !this.#isCurrent(test)) return null;
      // Marked before the launch is built and without an await between, so no second call can get
      // a launch for the same token.
      test.consumed = true;
      test.startedAt = this.#now();
      return launchOf(test);
    });
  }

  consumeDebug(token: string, root: string, name: string): Promise<TestDebugLaunch | null> {
    // Asks with the root given by the caller; consumePreparedTestDebug has already compared it
    // with the test's own root by then.
    const measuresCoverage = async ({ ref, plan }: PreparedTest): Promise<boolean> =>
      (await this.coverageAvailability(root, plan.scope.path, ref.runner)).available;
    return consumePreparedTestDebug({ ...this.#redemption(), measuresCoverage }, token, root, name);
  }

  complete(token: string, completion: TestCompletion): Promise<TestRunResult> {
    // An unknown token is passed on as undefined, and completeTestReport has to deal with it. In
    // that case current answers false.
    const test = this.#tests.get(token);
    return completeTestReport(test, completion, {
      authorize: authorizerOf(this.#deps, test?.root ?? ''),
      artifacts: this.#playwrightArtifacts,
      // Asked again while the report is handled, so closing the folder midway is noticed.
      current: () => test !== undefined && this.#isCurrent(test),
    });
  }

  /** Stops the test's process, if it still runs in a terminal, and removes its reports. */
  cleanup(token: string): Promise<void> {
    return this.#tests.remove(token, 'prepared-test-cleanup');
  }

  /** For the host's own tools, never for a window. Dispose of it when done. */
  forIdeSnapshot(given: IdeTestAuthority): Promise<IdeTestSnapshot> {
    return this.#tests.mutateTokens(() => {
      // Children already open count, so a forgotten dispose keeps a place taken.
      if (this.#ending.signal.aborted || this.#snapshotServices.size >= MAX_PREPARED_TESTS) {
        throw new Error('ide_test_snapshot_unavailable');
      }
      // The verification is copied, so that a later change by the caller does not reach the
      // running snapshot.
      const authority = { ...given, verification: structuredClone(given.verification) };
      const controller = new AbortController();
      // Ends with the authority that was given or with this service's own controller, whichever
      // comes first.
      const signal = AbortSignal.any([authority.signal, controller.signal]);
      // A child records its receipts here too, so they can still be found after the child is gone.
      const forward = (receipt: IdeTestReceipt): void => this.ideRunReceipts.record(receipt);
      const service = new TestPrepareService(snapshotPorts(this.#deps, authority, signal), { authority, forward });
      this.#snapshotServices.set(service, controller);
      // The abort comes before the disposal, to stop running work rather than wait for it. The
      // place in the map is freed even if the disposal fails.
      const dispose = (): Promise<void> => {
        controller.abort();
        return service.dispose().finally(() => this.#snapshotServices.delete(service));
      };
      return { service, signal, dispose };
    });
  }

  /** Runs a prepared test without a terminal, and cleans it up. */
  runForIde(token: string, root: string, revision: string, signal: AbortSignal): Promise<TestRunResult> {
    const ports = {
      ...this.#redemption(),
      now: this.#now,
      exec: this.#deps.exec,
      complete: (each: string, completion: TestCompletion) => this.complete(each, completion),
      authority: () => this.#ideAuthority,
      receipt: (receipt: IdeTestReceipt) => this.ideRunReceipts.record(receipt),
      cleanup: (each: string) => this.cleanup(each),
    };
    // The run stops when its caller gives up and also when this service ends.
    return runPreparedIdeTest(ports, token, root, revision, AbortSignal.any([signal, this.#ending.signal]));
  }

  /** Ends the runs of all other roots. Their tokens can still be reported. */
  async retain(roots: readonly string[]): Promise<void> {
    // Only the owners are disposed of, which removes folders and processes. The entries stay in
    // the table, and that is why their tokens can still be completed; they can no longer be
    // redeemed, since a disposed owner is not current.
    const detached = this.#tests.all().filter(({ root }) => !roots.includes(root));
    await runConcurrentCleanup('Detached test cleanup', [
      () => disposeOwners('Test report cleanup', detached, 'test-workspace-detached'),
      () => this.#playwrightArtifacts.retainRoots(roots),
    ]);
  }

  dispose(): Promise<void> {
    // Comes before the sequence, because the first step waits for preparations, which get this
    // signal and can end early. A repeated call returns the same promise.
    this.#ending.abort();
    this.#disposal ??= runAsyncCleanupSequence('Test report cleanup', [
      () =>
        Promise.allSettled([...this.#preparations, ...this.#tests.all().map(({ owner }) => owner.parsing.dispose())]),
      () => this.#playwrightArtifacts.dispose(),
      () => this.ideRunReceipts.clear(),
      () => this.#disposeSnapshots(),
      () => this.#tests.clear(),
    ]);
    return this.#disposal;
  }

  #disposeSnapshots(): Promise<void> {
    // Copied first, as the map is emptied next. All children are aborted before any is waited for,
    // so they wind down side by side.
    const children = [...this.#snapshotServices];
    this.#snapshotServices.clear();
    for (const [, controller] of children) controller.abort();
    return runConcurrentCleanup(
      'Test snapshot cleanup',
      children.map(
        ([service]) =>
          () =>
            service.dispose(),
      ),
    );
  }

  async #prepare(request: TestPrepareRequest): Promise<PreparedTest> {
    const { workspaceRoot, scope, runner } = request;
    const attached = this.#attached(workspaceRoot);
    if (!attached) throw new Error('test_workspace_unavailable');
    // Coverage is settled before a folder is made, so a refusal here leaves nothing behind.
    if (request.coverage) {
      const { available, reason } = await this.coverageAvailability(workspaceRoot, scope.path, runner);
      // Only a missing runtime keeps its own reason. Others, such as a report folder inside the
      // project, become the general code.
      if (!available) throw new Error(reason === 'test_runtime_missing' ? reason : 'test_coverage_unavailable');
    }
    const { root, attachment, isCurrent } = attached;
    const ports = this.#deps;
    // From here on the owner holds the folder, so every failure below must dispose of it.
    const owner = new TestReportOwner(await makePrivateFolder(ports.reportRoot(), temporaryPrefix('test')), ports);
    try {
      const resolvePlaywrightArtifact = (of: string, id: string) => this.#playwrightArtifacts.traceFile(of, id);
      const context = {
        ports,
        root,
        directory: owner.directory,
        signal: this.#ending.signal,
        resolvePlaywrightArtifact,
      };
      // Planning may take long, so isCurrent goes along to judge the attachment anew when the test
      // is stored.
      return await this.#tests.store({ ...(await planTest(context, request)), root, attachment, owner }, isCurrent);
    } catch (error) {
      // Awaited before the error goes on, so the folder is already removed when the caller hears
      // of the refusal.
      await owner.dispose('prepared-test-refused');
      throw error;
    }
  }

  /**
   * The lookup and the redemption that debug runs and IDE runs have in common.
   */
  #redemption() {
    return { stored: (token: string) => this.#tests.get(token), consume: (token: string) => this.consume(token) };
  }

  /**
   * Takes down the root and its attachment at this moment; isCurrent later compares against
   * exactly these. Null means that the service is ending or that the folder is not open.
   */
  #attached(requestedRoot: string) {
    const root = this.#ending.signal.aborted ? null : this.#deps.workspaceRoot(requestedRoot);
    const attachment = root === null ? null : this.#deps.workspaceAttachment(root);
    if (root === null || !attachment) return null;
    return { root, attachment, isCurrent: () => this.#isCurrentAttachment(requestedRoot, root, attachment) };
  }

  #isCurrentAttachment(requestedRoot: string, root: string, attachment: object): boolean {
    const { workspaceRoot, workspaceAttachment } = this.#deps;
    // The attachment is compared by identity: a folder that was closed and reopened has the same
    // root but another attachment, and older work does not count for it.
    return (
      !this.#ending.signal.aborted && workspaceRoot(requestedRoot) === root && workspaceAttachment(root) === attachment
    );
  }

  /**
   * Adds to the attachment check that the test's own folder has not been given up, as retain does.
   */
  #isCurrent({ owner, request, root, attachment }: PreparedTest): boolean {
    return !owner.disposed && this.#isCurrentAttachment(request.workspaceRoot, root, attachment);
  }

  async #whileAttached<Value>(
    requestedRoot: string,
    empty: Value,
    work: (root: string) => Promise<Value>,
  ): Promise<Value> {
    const attached = this.#attached(requestedRoot);
    if (!attached) return empty;
    // The folder may close while the work runs. Its value is then thrown away and the empty one
    // returned, exactly as if the folder had not been open at the start. An error from the work
    // still rejects.
    const value = await work(attached.root);
    return attached.isCurrent() ? value : empty;
  }
}
