/** Tests that the host's own tools run on a private copy of a project. */
import { realpathSync } from 'node:fs';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId, TestRunScope } from '#contracts/shared/developer/test/runs.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import type { TestServicePorts } from '../contract.ts';
import type { TestPrepareService } from '../test-prepare-service.ts';

export interface IdeTestAuthority {
  /** The open project that was copied. Its toolchains run the tests. */
  readonly originRoot: string;
  /**
   * The run may name this path as given or by its real path; snapshotPorts accepts both.
   */
  readonly snapshotRoot: string;
  readonly taskId: string;
  readonly attemptId: string;
  readonly signal: AbortSignal;
  /**
   * Asked again on each access to the workspace, so a change to false takes effect in the middle
   * of a run.
   */
  readonly isCurrent: () => boolean;
  /** Repeated in every receipt. */
  readonly verification?: Readonly<Record<string, unknown>> | undefined;
}

export interface IdeTestSnapshot {
  readonly service: TestPrepareService;
  readonly signal: AbortSignal;
  readonly dispose: () => Promise<void>;
}

export interface IdeTestRequest {
  readonly scope: TestRunScope;
  readonly runner: TestRunnerId;
  readonly revision: string;
  readonly coverage: boolean;
}

/** Ports that know one root, the snapshot, for as long as the authority holds and its origin stays open. */
export function snapshotPorts(
  parent: TestServicePorts,
  authority: IdeTestAuthority,
  signal: AbortSignal,
): TestServicePorts {
  const origin = parent.workspaceRoot(authority.originRoot);
  if (origin === null) throw new Error('ide_test_snapshot_unavailable');
  // Kept for comparison by identity. Once the origin reports another attachment, the snapshot
  // counts as detached.
  const originAttachment = parent.workspaceAttachment(origin);
  const snapshot = realpathSync.native(authority.snapshotRoot);
  // An empty object is enough, because it serves as an identity: each call makes a new one.
  const attachment = Object.freeze({});
  const isAttached = (root: string): boolean =>
    (root === snapshot || root === authority.snapshotRoot) &&
    !signal.aborted &&
    authority.isCurrent() &&
    parent.workspaceAttachment(origin) === originAttachment;
  return {
    ...parent,
    // Both spellings of the root lead to the same real path; another folder, or a lapsed
    // authority, gives null.
    workspaceRoot: (requested) => (isAttached(requested) ? snapshot : null),
    workspaceAttachment: (root) => (isAttached(root) ? attachment : null),
    authorizeWithin(target, root) {
      // Links are resolved before the check, so a link inside the snapshot that leads out of it is
      // refused. A missing target throws here.
      const real = realpathSync.native(target);
      if (!isAttached(root) || !isInsideFsPath(real, snapshot)) throw new Error(`${target} lies outside the snapshot`);
      return real;
    },
    toolchains: () => parent.toolchains(origin),
    environment: () => parent.environment(origin),
  };
}

export function createIdeTestSnapshotRunner(tests: Pick<TestPrepareService, 'forIdeSnapshot'>) {
  return async (
    snapshotRoot: string,
    { scope, runner, revision, coverage }: IdeTestRequest,
    context: Omit<IdeTestAuthority, 'snapshotRoot'>,
  ): Promise<TestRunResult> => {
    // The root comes after the spread, so nothing in the context can replace it.
    const { service, signal, dispose } = await tests.forIdeSnapshot({ ...context, snapshotRoot });
    try {
      // A single test is passed on as its own candidate. Its line is a fixed 1, not its place in
      // the file.
      const candidates = scope.kind === 'node' ? [{ line: 1, selector: scope.selector }] : [];
      const request = { workspaceRoot: snapshotRoot, runGeneration: 1, scope, runner, revision, coverage, candidates };
      const prepared = await service.prepare(request);
      // The code becomes part of the message: test_workspace_unavailable gives
      // ide_test_prepare_test_workspace_unavailable.
      if (!prepared.ok) throw new Error(`ide_test_prepare_${prepared.failureCode}`);
      // The await is needed: without it the finally block would dispose of the snapshot while the
      // test still runs.
      return await service.runForIde(prepared.testToken, snapshotRoot, revision, signal);
    } finally {
      await dispose();
    }
  };
}
