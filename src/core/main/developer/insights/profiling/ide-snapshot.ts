/** Replays the person's last profile on a private copy of the project, for an agent's tools and for benchmarks. */
import { lstatSync, realpathSync } from 'node:fs';
import path from 'node:path';
import type { ProfilePlan } from '#contracts/shared/developer/profiling/plans.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { captureDirectoryIdentity, type DirectoryIdentity } from '../../../platform/paths/directory-identity.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { ProfileRunDiagnostics } from './contract.ts';
import { SNAPSHOT_PROFILE_TIMEOUT_MS } from './limits.ts';
import { ProfileRunOwner } from './runs/run-owner.ts';

interface Attempt {
  readonly taskId: string;
  readonly attemptId: string;
}

/**
 * What a snapshot owner depends on: the two directories, and a signal and a check that can end its
 * rights at any time.
 */
export interface IdeProfileAuthority extends Attempt {
  readonly originRoot: string;
  readonly snapshotRoot: string;
  readonly signal: AbortSignal;
  readonly isCurrent: () => boolean;
}

/**
 * The caller's side of the authority. The origin is given as the project's root path, and the
 * snapshot's root is passed separately.
 */
export interface IdeProfileContext extends Omit<IdeProfileAuthority, 'originRoot' | 'snapshotRoot'> {
  readonly rootPath: string;
  readonly projectId: string;
}

export interface IdeProfileResult extends Attempt {
  readonly planId: typeof PLAN_ID;
  readonly agentOrigin: true;
  readonly configurationId: string;
  readonly runId: string;
  readonly diagnostics: ProfileRunDiagnostics;
  /**
   * Says whether there is an artifact without giving its path, which lies in the private copy.
   */
  readonly hasArtifact: boolean;
}

export interface PreparedIdeProfileExecution extends Attempt, Pick<IdeProfileContext, 'rootPath' | 'projectId'> {
  readonly id: typeof PLAN_ID;
  readonly tool: typeof TOOL;
  readonly category: 'execute';
  readonly agentOrigin: true;
  readonly requiresShellConfirmation: false;
  dispose(): Promise<void>;
  /** Once. */
  execute(signal: AbortSignal): Promise<IdeProfileResult>;
}

const TOOL = 'ide.profile.run';
const PLAN_ID = 'active-profile';
/**
 * Functions, so that an error is created at the point where it is thrown. The directory capture
 * takes the whole set.
 */
const ERRORS = {
  unavailable: () => new Error('ide_profile_snapshot_changed'),
  outside: () => new Error('ide_profile_path_outside_snapshot'),
  linked: () => new Error('ide_profile_snapshot_link'),
};

/**
 * Compares the directory with the one captured at the start, so a replacement under the same name
 * does not pass.
 */
function isStillPinned(snapshot: DirectoryIdentity): boolean {
  // Asked for as bigint, since file ids can be larger than a number holds exactly and two could
  // round to the same value. lstat does not follow a link, so a link put in the directory's place
  // fails the directory test.
  const status = lstatSync(snapshot.path, { bigint: true, throwIfNoEntry: false });
  if (!status?.isDirectory() || status.dev !== snapshot.dev || status.ino !== snapshot.ino) return false;
  // The same directory may be reached through a parent that has become a link; then the ids match
  // but the real path does not.
  return isSameFsPath(realpathSync.native(snapshot.path), snapshot.path);
}

/** An owner that can reach nothing but the snapshot, and that only while the authority holds. */
export async function createIdeSnapshotProfileOwner(
  authority: IdeProfileAuthority,
  execute: ExecuteProcess,
  environment: Environment,
): Promise<ProfileRunOwner> {
  const snapshot = await captureDirectoryIdentity(authority.snapshotRoot, ERRORS);
  const origin = await captureDirectoryIdentity(authority.originRoot, ERRORS);
  // The ids catch one directory that goes by two different paths.
  const isOrigin =
    isSameFsPath(snapshot.path, origin.path) || (snapshot.dev === origin.dev && snapshot.ino === origin.ino);
  // The path as given is tested here, because the captured one may be resolved already.
  if (isOrigin || lstatSync(path.resolve(authority.snapshotRoot)).isSymbolicLink()) {
    throw new Error('ide_profile_snapshot_is_origin');
  }

  // Runs again each time the owner asks for its root or authorizes a path, so the rights end as
  // soon as the signal, the check or the directory changes.
  function currentRoot(): string {
    authority.signal.throwIfAborted();
    if (!authority.isCurrent()) throw new Error('ide_profile_snapshot_stale');
    if (!isStillPinned(snapshot)) throw ERRORS.unavailable();
    return snapshot.path;
  }

  function authorize(target: string): string {
    let reached = currentRoot();
    // A relative target would resolve against the process's working directory, not against the
    // snapshot.
    const resolved = path.resolve(target);
    if (!isInsideFsPath(resolved, reached)) throw ERRORS.outside();
    // Walks down from the root: for /s/out/a.prof in /s it looks at /s/out, then at the file. A
    // link is refused even when it leads back inside. A missing component passes, so a file still
    // to be written can be authorized.
    for (const component of path.relative(reached, resolved).split(path.sep)) {
      reached = path.join(reached, component);
      if (lstatSync(reached, { throwIfNoEntry: false })?.isSymbolicLink()) throw ERRORS.linked();
    }
    return resolved;
  }

  // The authority may have ended while the identities were captured, so it is checked before an
  // owner exists.
  currentRoot();
  return new ProfileRunOwner({
    workspaceRoot: currentRoot,
    authorize,
    authorizeEntry: authorize,
    exec: execute,
    // A fresh copy each time, so changes made for one launch do not reach the next.
    environment: () => ({ ...environment }),
    timeoutMs: SNAPSHOT_PROFILE_TIMEOUT_MS,
  });
}

/** Arguments that name a file of the project name its copy instead. */
export function profilePlanForIdeSnapshot(
  original: ProfilePlan,
  originRoot: string,
  snapshotRoot: string,
): ProfilePlan {
  // With /p as origin and /s as snapshot, /p/src/main.py becomes /s/src/main.py. Relative
  // arguments and absolute paths elsewhere stay as they are.
  const moved = (argument: string): string =>
    path.isAbsolute(argument) && isInsideFsPath(argument, originRoot)
      ? path.join(snapshotRoot, path.relative(originRoot, argument))
      : argument;
  const { args, targetPath, postprocess, recorder } = original;
  // Returns a new plan and leaves the original as it was, since the project's owner still holds
  // it. Optional parts that are absent stay absent.
  return {
    ...original,
    args: args.map(moved),
    ...(targetPath !== undefined && { targetPath: moved(targetPath) }),
    ...(postprocess && { postprocess: { ...postprocess, args: postprocess.args.map(moved) } }),
    ...(recorder && {
      recorder: {
        ...recorder,
        startArgs: recorder.startArgs.map(moved),
        stopArgs: recorder.stopArgs.map(moved),
        cancelArgs: recorder.cancelArgs.map(moved),
      },
    }),
  };
}

/** `profile` is the project's own owner: any further run of the person's makes the preparation stale. */
export async function prepareIdeSnapshotProfileExecution(
  request: { readonly tool: string; readonly args: Readonly<Record<string, unknown>> },
  context: IdeProfileContext,
  snapshotRoot: string,
  profile: ProfileRunOwner,
  execute: ExecuteProcess,
  environment: Environment,
): Promise<PreparedIdeProfileExecution> {
  if (request.tool !== TOOL || request.args['planId'] !== PLAN_ID) {
    throw new IdeToolError('ide_prepared_plan_unavailable', 'No matching canonical profile configuration');
  }
  // Read once, so that later checks compare the owner with what it held at preparation.
  const { configurationPlan, configurationId, evidenceIdentity } = profile;
  if (!configurationPlan || !configurationId || !evidenceIdentity || profile.running) {
    throw new IdeToolError(
      'ide_prepared_profile_unavailable',
      'Complete a canonical profile run before replaying its configuration',
    );
  }
  const { rootPath, projectId, taskId, attemptId } = context;
  // Handed to the snapshot owner as its authority and to the run itself, so a change in the
  // project's profile also ends access to files midway.
  const isCurrent = (): boolean =>
    context.isCurrent() &&
    !context.signal.aborted &&
    profile.evidenceIdentity === evidenceIdentity &&
    profile.configurationId === configurationId &&
    !profile.running;
  const authority = { originRoot: rootPath, snapshotRoot, taskId, attemptId, signal: context.signal, isCurrent };
  const owner = await createIdeSnapshotProfileOwner(authority, execute, environment);
  // Plans name files by their real paths, however the project was opened.
  const plan = profilePlanForIdeSnapshot(configurationPlan, realpathSync.native(rootPath), snapshotRoot);
  // Shared by dispose and execute: whichever comes first uses up the preparation.
  let isSpent = false;

  return {
    id: PLAN_ID,
    tool: TOOL,
    projectId,
    rootPath,
    taskId,
    attemptId,
    category: 'execute',
    agentOrigin: true,
    requiresShellConfirmation: false,
    dispose() {
      isSpent = true;
      // Also stops a replay that is under way.
      return owner.stop();
    },
    async execute(signal) {
      signal.throwIfAborted();
      if (isSpent || !isCurrent()) {
        throw new IdeToolError('ide_prepared_plan_consumed', 'Profile configuration changed or was consumed');
      }
      // Set before the first await, so a second call made meanwhile is refused. A run that fails
      // does not give the preparation back.
      isSpent = true;
      // Either the call or the whole attempt can stop the run.
      const stopped = AbortSignal.any([signal, context.signal]);
      const { runId, diagnostics, artifactPath } = await owner.start(plan, isCurrent, stopped);
      // Checked again after the run: a result whose call was aborted or whose source profile
      // changed meanwhile is dropped.
      signal.throwIfAborted();
      if (!isCurrent()) throw new IdeToolError('ide_call_cancelled', 'Profile source changed');
      const hasArtifact = artifactPath !== null;
      return {
        planId: PLAN_ID,
        agentOrigin: true,
        taskId,
        attemptId,
        configurationId,
        runId,
        diagnostics,
        hasArtifact,
      };
    },
  };
}
