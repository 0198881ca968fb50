/** Agents debug the programs of their copies with the launch of the session that the person has just now. */
import path from 'node:path';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import type { ResolvedDebugLaunch } from '../../../developer/debug/contract.ts';
import type { DebugManager } from '../../../developer/debug/manager.ts';
import type { DebugSession } from '../../../developer/debug/session/debug-session.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import {
  captureDirectoryIdentity,
  checkDirectoryIdentity,
  directoryEntryPath,
  type DirectoryIdentity,
} from '../../../platform/paths/directory-identity.ts';
import { checkCurrent, type IdeToolContext, type IdeToolRequest, type PreparedIdeExecution } from '../call.ts';
import { IDE_DIRECTORY_ERRORS } from '../tool-root.ts';
import { AgentDebugEntry } from './entry.ts';
import { runRetainedDebugOperation } from './retained-operation.ts';
import { debugConfigurationForIdeSnapshot } from './snapshot-launch.ts';

export interface IdeExecutionContext extends IdeToolContext {
  /** Of the person's own project. */
  readonly rootPath: string;
  /** Agents get what the program shows, without a question. */
  readonly sharesProgram: boolean;
}

/** Keeps a session for as long as its attempt lives. Throws when the attempt has ended. */
export type RetainDebug = (cleanup: () => Promise<void>) => void;

/**
 * The manager comes from the window's page. A configuration passes through prepareLaunch before
 * the manager starts it, and may come back changed.
 */
export interface IdeDebugPorts {
  readonly debugFor: (page: Page) => Promise<DebugManager>;
  readonly prepareLaunch: (
    page: Page,
    configuration: DebugLaunchConfiguration,
    projectRoot: string,
    signal: AbortSignal,
  ) => Promise<DebugLaunchConfiguration>;
}

export interface IdeDebugExecution {
  /**
   * Starts no program yet; that waits for execute on the result. A start takes a place in the
   * attempt's limit at once, so its result must be disposed even if it is not executed.
   */
  prepare(
    page: Page,
    request: IdeToolRequest,
    context: IdeExecutionContext,
    directory: string,
    retain: RetainDebug,
  ): Promise<PreparedIdeExecution>;
  dispose(): Promise<void>;
}

/** As many as an agent compares at once. */
const MAX_SESSIONS_PER_ATTEMPT = 4;

/**
 * A JSON array keeps the borders between the parts: "a" and "bc" give another key than "ab" and
 * "c", which plain joining would confuse.
 */
function attemptKey({ projectId, taskId, attemptId }: IdeToolContext): string {
  return JSON.stringify([projectId, taskId, attemptId]);
}

export function createIdePreparedDebugExecution({ debugFor, prepareLaunch }: IdeDebugPorts): IdeDebugExecution {
  // Shared by all calls. An entry joins when its start is prepared and leaves when its cleanup has
  // ended. Until then it counts as an agent's session and is not offered as a source.
  const active = new Set<AgentDebugEntry>();
  let isDisposed = false;

  /** The newest session of the person's in this project; one that stands still comes first. */
  function sourceOf(manager: DebugManager, rootPath: string): DebugSession {
    // Entries that have not started yet add null, which equals no session's id.
    const agents = new Set([...active].map(({ sessionId }) => sessionId));
    const own = manager
      .sessions()
      .filter(({ id, isClosed, root }) => !isClosed && !agents.has(id) && isInsideFsPath(root, rootPath));
    // With A and B stopped and C running, B is taken; with none stopped, C. The kind of request is
    // checked only afterwards, so an attached session that wins here leads to the error, not to an
    // older launch.
    const source = own.findLast(({ snapshot }) => snapshot.status === 'stopped') ?? own.at(-1);
    if (source?.configuration.request === 'launch') return source;
    throw new IdeToolError('ide_prepared_plan_unavailable', 'Start debugging the program in the IDE first');
  }

  // The call is checked on both sides of the wait, because it can be cancelled while the directory
  // is examined.
  async function checkSnapshot(context: IdeToolContext, snapshot: DirectoryIdentity): Promise<void> {
    checkCurrent(context);
    await checkDirectoryIdentity(snapshot, IDE_DIRECTORY_ERRORS);
    checkCurrent(context);
  }

  async function moveLaunch(
    { adapter, configuration }: ResolvedDebugLaunch,
    context: IdeExecutionContext,
    snapshot: DirectoryIdentity,
  ): Promise<ResolvedDebugLaunch> {
    await checkSnapshot(context, snapshot);
    const moved = debugConfigurationForIdeSnapshot(configuration, context.rootPath, snapshot.path);
    const { program } = moved;
    if (typeof program !== 'string' || !path.isAbsolute(program)) {
      throw new IdeToolError('ide_prepared_plan_unavailable', 'A canonical project program is required');
    }
    // For a copy at /c, the program /c/src/app.x becomes src/app.x, with forward slashes on every
    // platform.
    const relative = path.relative(snapshot.path, program).split(path.sep).join('/');
    // Called for its failure alone: it rejects when the copy lacks the program, and that stops the
    // launch.
    await directoryEntryPath(snapshot, relative, IDE_DIRECTORY_ERRORS);
    checkCurrent(context);
    return { adapter, configuration: moved };
  }

  function prepareStart(
    page: Page,
    manager: DebugManager,
    context: IdeExecutionContext,
    snapshot: DirectoryIdentity,
    retain: RetainDebug,
  ): Pick<PreparedIdeExecution, 'execute' | 'dispose'> {
    const source = sourceOf(manager, context.rootPath);
    // What the person's session was at this moment. Execution compares the revision again, so a
    // step made in between voids the plan.
    const { stopRevision, configuration, root, snapshot: state } = source;
    const attempt = attemptKey(context);
    // Prepared starts count too, not just running sessions. Nothing is awaited between this count
    // and the add below, so two calls cannot both take the last place.
    if ([...active].filter((each) => each.attempt === attempt && !each.disposed).length >= MAX_SESSIONS_PER_ATTEMPT) {
      throw new IdeToolError('ide_debug_session_limit', 'The attempt debugs too many programs at once');
    }
    const { revision } = context;
    const entry = new AgentDebugEntry({ attempt, snapshot, revision, manager }, (ended) => void active.delete(ended));
    active.add(entry);
    let isUsed = false;
    let isStarted = false;

    async function start(signal: AbortSignal): Promise<object> {
      // The id is set, because execute claims it right before this call and nothing is awaited in
      // between.
      const admission = manager.consumeStart(entry.admissionId!);
      try {
        const stopped = AbortSignal.any([signal, context.signal, admission.signal]);
        const prepared = await prepareLaunch(page, configuration, root, stopped);
        const started = await manager.start(prepared, {
          cwd: root,
          adapterId: state.adapterId,
          admissionId: admission.admissionId,
          signal: stopped,
          // The move happens on the resolved launch, so it also covers paths that were filled in
          // while resolving.
          transformResolvedLaunch: (resolved) => moveLaunch(resolved, context, snapshot),
        });
        entry.sessionId = started.sessionId;
        // The attempt may have ended during the waits above. The session is then stopped here, and
        // the caller gets the abort's reason or, without one, the cancelled code.
        if (entry.disposed || stopped.aborted) {
          await manager.stop(started.sessionId);
          stopped.throwIfAborted();
          throw new IdeToolError('ide_call_cancelled', 'Debug attempt ended during start');
        }
        // If this throws, isStarted is still false, so disposing the plan stops the session.
        checkCurrent(context);
        isStarted = true;
        const { sessionId, status, configurationName } = started;
        const { taskId, attemptId } = context;
        return { sessionId, status, configurationName, agentOrigin: true, taskId, attemptId };
      } finally {
        // Runs after failures as well. With the id cleared, a later cleanup does not try to cancel
        // a start that is over.
        admission.release();
        entry.admissionId = null;
      }
    }

    return {
      async execute(signal) {
        signal.throwIfAborted();
        await checkSnapshot(context, snapshot);
        // A plan works once, and only while the source session is open and at the same stop as
        // when it was prepared.
        if (isUsed || entry.disposed || source.isClosed || source.stopRevision !== stopRevision) {
          throw new IdeToolError('ide_prepared_plan_consumed', 'Source debug launch changed before execution');
        }
        isUsed = true;
        // Comes before the claim: if the attempt has ended this throws, and no start has begun.
        retain(() => entry.cleanup());
        entry.admissionId = manager.claimStart();
        const starting = start(signal);
        // Cleanup waits for this promise, so it must not reject. The caller still gets the error
        // from the original one.
        entry.starting = starting.catch(() => undefined);
        return await starting;
      },
      // A session that started outlives its plan and ends through the retained cleanup. Otherwise
      // the entry is cleaned up here, which frees its place.
      dispose: async () => (isStarted ? undefined : await entry.cleanup()),
    };
  }

  function prepareRetained(
    manager: DebugManager,
    { tool, args }: IdeToolRequest,
    context: IdeExecutionContext,
    snapshot: DirectoryIdentity,
  ): Pick<PreparedIdeExecution, 'execute' | 'dispose'> {
    const attempt = attemptKey(context);
    // Without the null check, a null argument would match an entry that has not started.
    const entry = [...active].find(({ sessionId }) => sessionId !== null && sessionId === args['sessionId']);
    // A function rather than a value, so that the operation can repeat the whole check after its
    // own waits. Device and inode are compared because another directory may by now stand at the
    // same path.
    const session = async (): Promise<DebugSession> => {
      await checkSnapshot(context, snapshot);
      const found = entry?.sessionId ? manager.session(entry.sessionId) : undefined;
      const isOwn =
        entry !== undefined &&
        active.has(entry) &&
        !entry.disposed &&
        entry.attempt === attempt &&
        entry.manager === manager &&
        entry.snapshot.dev === snapshot.dev &&
        entry.snapshot.ino === snapshot.ino &&
        entry.revision === context.revision;
      if (isOwn && found) return found;
      throw new IdeToolError('ide_debug_session_mismatch', 'Debug session belongs to another snapshot or attempt');
    };
    let isUsed = false;
    return {
      async execute(signal) {
        signal.throwIfAborted();
        if (isUsed) throw new IdeToolError('ide_prepared_plan_consumed', 'Debug operation was consumed');
        // Set before the first wait, so a second execute cannot slip in while the session is
        // checked.
        isUsed = true;
        await session();
        // The entry exists here, since session() throws without one.
        return await runRetainedDebugOperation({ tool, args }, entry!, session, context.sharesProgram, signal);
      },
      dispose: async () => undefined,
    };
  }

  return {
    async prepare(page, request, context, directory, retain) {
      if (isDisposed) throw new IdeToolError('ide_call_cancelled', 'Debugging for agents has ended');
      const snapshot = await captureDirectoryIdentity(directory, IDE_DIRECTORY_ERRORS);
      const manager = await debugFor(page);
      // Capturing the directory and getting the manager took time, so the call may have been
      // cancelled meanwhile.
      checkCurrent(context);
      const isStart = request.tool === 'ide.debug.start';
      const prepared = isStart
        ? prepareStart(page, manager, context, snapshot, retain)
        : prepareRetained(manager, request, context, snapshot);
      const { projectId, rootPath, taskId, attemptId } = context;
      return {
        ...prepared,
        id: isStart ? 'active-debug' : String(request.args['sessionId']),
        tool: request.tool,
        category: 'execute',
        agentOrigin: true,
        projectId,
        rootPath,
        taskId,
        attemptId,
        requiresShellConfirmation: false,
      };
    },
    async dispose() {
      // Set first, so that a prepare called during the cleanups is refused.
      isDisposed = true;
      await settleAll(
        'Retained debug disposal failed',
        [...active].map((entry) => entry.cleanup()),
      );
    },
  };
}
