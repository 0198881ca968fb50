/*
 * Keeps a test service and a coverage importer for each window and joins them to the channels, the
 * terminals and the debugger. `windowFor` makes the two on first use and has the workflow tell
 * both when the window's roots change. A prepared test is redeemed by token, from a terminal
 * through the launch store or from the debugger through `consumeDebug`. Reports and coverage are
 * parsed in workers with a heap limit, away from the host's main thread. `releaseWindow` disposes
 * what a window has, and shutdown does so for those that are left.
 */
import { realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { Worker } from 'node:worker_threads';
import { devTestChannels } from '#contracts/shared/channels/developer/test.ts';
import { bindingRefOf } from '#contracts/shared/developer/environment.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import type { DebugCollaborators } from '../../developer/debug/contract.ts';
import { importCoverage } from '../../developer/test/coverage/coverage-import.ts';
import { CoverageImportOwner, parseCoverageOffThread } from '../../developer/test/coverage/import-owner.ts';
import { PARSER_HEAP_MEGABYTES } from '../../developer/test/limits.ts';
import { TestPrepareService } from '../../developer/test/test-prepare-service.ts';
import { registerDeveloperTestIpc } from '../../ipc/developer/register-test-ipc.ts';
import type { DeveloperWorkflowFeature } from './compose-developer-workflow.ts';
import type { HostFeature, HostServices } from '../feature.ts';

export interface TestsFeature extends HostFeature {
  /** For the host's own tools. Don't keep it: it ends with that life of the page. */
  readonly testsFor: (page: Page) => TestPrepareService;
  /**
   * Takes its type from the debugger's contract, so the two cannot drift apart unnoticed.
   * `NonNullable` is needed because `tests` may be absent there.
   */
  readonly consumeDebug: NonNullable<DebugCollaborators['tests']>['consumeDebug'];
}

interface WindowTests {
  readonly tests: TestPrepareService;
  readonly coverageImports: CoverageImportOwner;
}

/** Prepares the test runs of each window, for that window's terminals and debugger, and imports its coverage. */
export function composeTests(host: HostServices, { workflowFor }: DeveloperWorkflowFeature): TestsFeature {
  const windows = new Map<Page, WindowTests>();
  // Answers a factory, so `parser('coverage-parser')` starts nothing yet; each call of the result
  // starts a new worker.
  const parser = (name: string) => () =>
    new Worker(host.worker(name), { resourceLimits: { maxOldGenerationSizeMb: PARSER_HEAP_MEGABYTES } });
  const createCoverageWorker = parser('coverage-parser');

  // Each pair adds a retain step to the workflow, so a page must go through the map and not get a
  // second pair while it has one.
  function windowFor(page: Page): WindowTests {
    const known = windows.get(page);
    if (known) return known;
    const workflow = workflowFor(page);
    const { workspaceRoot, workspaceAttachment, authorizeWithin, environment } = workflow;
    const tests = new TestPrepareService({
      workspaceRoot,
      workspaceAttachment,
      authorizeWithin,
      exec: host.processes.executeProcess,
      // The generation and the bindings come from one snapshot, so they describe the same state of
      // the toolchains. Two separate snapshots could differ if the environment changed in between.
      async toolchains(root) {
        const snapshot = await environment.snapshotFor(root);
        return { generation: snapshot.generation, bindingRef: (language) => bindingRefOf(snapshot, language) };
      },
      resolveBinding: (ref) => environment.resolveForStart(ref),
      environment: (root) => workflow.composeEnvironment({ workspaceRoot: root }),
      // Resolves links in the temporary folder's path, as on macOS, where `/var` leads to
      // `/private/var`. Otherwise a real path below it would not begin with this root.
      reportRoot: () => realpathSync.native(tmpdir()),
      createReportWorker: parser('test-report-parser'),
      createCoverageWorker,
    });
    const coverageImports = new CoverageImportOwner((task, signal) =>
      parseCoverageOffThread(task, signal, createCoverageWorker),
    );
    // The workflow waits for both, and a failure of either reaches it.
    workflow.retainWith((roots) => Promise.all([tests.retain(roots), coverageImports.retain(roots)]));
    const made = { tests, coverageImports };
    windows.set(page, made);
    return made;
  }

  // Takes the entry out before it waits, so no new call gets a service that is ending. A page
  // without an entry yields two undefined values, which `Promise.all` accepts.
  async function releaseWindow(page: Page): Promise<void> {
    const ended = windows.get(page);
    windows.delete(page);
    await Promise.all([ended?.tests.dispose(), ended?.coverageImports.dispose()]);
  }

  const testsFor = (page: Page): TestPrepareService => windowFor(page).tests;
  registerDeveloperTestIpc(host.channels, testsFor);
  // The spread adds the window's `tests` and `coverageImports` to the root checks. `windowFor`
  // makes them if needed, so coverage can be imported before any test was prepared.
  host.channels.handle(devTestChannels.devCoverageImport, ({ page }, request) => {
    const { workspaceRoot, workspaceAttachment, authorizeWithin } = workflowFor(page);
    return importCoverage({ workspaceRoot, workspaceAttachment, authorizeWithin, ...windowFor(page) }, request);
  });
  // Looks only at windows that already have services, since a token can only come from one of
  // them. Launches with a plugin id answer null.
  host.terminalLaunches.register(({ page, runToken, pluginId }) =>
    pluginId === undefined ? (windows.get(page)?.tests.consume(runToken) ?? null) : null,
  );
  return {
    testsFor,
    // The page selects the window, and the remaining arguments go on unchanged. A page without
    // tests answers null.
    consumeDebug: (page, ...redemption) => windows.get(page)?.tests.consumeDebug(...redemption) ?? null,
    releaseWindow,
    shutdown: {
      lifecycle: () =>
        runConcurrentCleanup(
          'Test cleanup',
          [...windows.keys()].map((page) => () => releaseWindow(page)),
        ),
    },
  };
}
