/** What agents' sessions ask of the open project and of their leases. It throws what it refuses, with a code. */
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { AgentChangePolicy } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { AGENT_CHANGE_POLICY_FORMAT, CHANGE_OPERATIONS } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { CapturedSessionCaller, SessionLedgerReads } from '../../sessions/service/contract.ts';
import { isLeaseId, leaseError } from '../answers.ts';
import type { AgentWorkspaceLeases, LeaseIdentity, LeaseOrigin, LeaseOwner } from '../contract.ts';
import { isFullObjectName } from '../delivery/git-answers.ts';
import { agentWorkspaceIdentity } from '../identity.ts';
import { type ActionPlugins, actionWorkstreamOwned } from './live-actions.ts';
import { identityOf, resolveAgentWorkspaceRoot, type WindowRoots } from './workspace-root.ts';

/** A session may change whatever its project holds: what it did is reviewed afterwards. */
export const LEASE_WORKSPACE_WRITE_POLICY: AgentChangePolicy = Object.freeze({
  format: AGENT_CHANGE_POLICY_FORMAT,
  rules: Object.freeze([
    Object.freeze({
      id: 'project',
      include: Object.freeze(['**']),
      exclude: Object.freeze([]),
      operations: CHANGE_OPERATIONS,
      content: 'opaque-bytes',
      executable: 'allow-toggle',
    }),
  ]),
});

export interface AttemptIdentity extends LeaseIdentity {
  readonly generation: number;
}

/** With a task and an attempt, it is the request for a lease. */
export interface SessionProject extends LeaseOrigin {
  /**
   * 'git:' followed by the full name of the commit that HEAD had when the project was asked for.
   */
  readonly baseRevision: string;
  readonly readScope: readonly string[];
  readonly writePolicy: AgentChangePolicy;
}

export interface SessionProjectPorts {
  readonly ledger: Pick<SessionLedgerReads, 'readOptional'>;
  readonly leases: () => Promise<Pick<AgentWorkspaceLeases, 'status' | 'joinWorkstreamRuns'>>;
  readonly plugins: ActionPlugins;
  readonly roots: WindowRoots;
  /** The project as the window that the running work belongs to spells it. */
  readonly folder: () => string | null;
  readonly execute: ExecuteProcess;
  readonly environment: (root: string) => Promise<Environment>;
  /** The caller that the focused window had last. */
  readonly focusedCaller: () => CapturedSessionCaller | null;
}

type Caller = CapturedSessionCaller;

export interface AgentSessionProjectPorts {
  project(identity: AttemptIdentity, caller: Caller): Promise<SessionProject>;
  /** A task's workspace still is the folder that a lease or a turn was made for. */
  assertProjectScope(caller: Caller, scope: LeaseOrigin): void;
  assertLaunchRoot(
    request: { readonly leaseId?: unknown; readonly rootRef?: unknown },
    caller: Caller,
    originRoot: string,
  ): void;
  resolveFileScope(
    caller: Caller,
    rootRef: unknown,
    path: string,
  ): { readonly workspaceId: string; readonly path: string };
  resolveHeldLease(caller: Caller, leaseId: unknown): Promise<{ readonly leaseId: string }>;
  /** Ends the terminals in the copy of a workstream. */
  joinNativeWorkstream(stream: {
    readonly id: string;
    readonly ownerId: string;
    readonly projectKey: string;
  }): Promise<void>;
  actionWorkstreamIdentity(
    request: AttemptIdentity,
    caller: Caller,
  ): AttemptIdentity & { readonly ownerId: string; readonly projectKey: string };
}

/**
 * Both calls to the leases name their owner through this, so a lease is looked up and joined under
 * the same plugin and installation.
 */
export function leaseOwnerOf({ ownerId, installationId }: Caller): LeaseOwner {
  return { pluginId: ownerId, installationId };
}

/**
 * Keeps no state of its own: the ledger, the roots and the folder are asked anew in each call, so
 * an answer holds for that moment and not for later ones.
 */
export function createSessionProjectPorts(ports: SessionProjectPorts): AgentSessionProjectPorts {
  const { ledger, plugins, roots, execute } = ports;

  // `ports.folder` answers for the window that the running work belongs to, so it has to be called
  // inside `run`.
  const liveRoot = (caller: Caller, workspaceId: string): string | null =>
    caller.run(() => resolveAgentWorkspaceRoot(roots, caller.windowOwnerId, workspaceId, ports.folder()));
  // Passes the plugin and its installation along with the reference, and turns a null path into a
  // thrown code, so callers get a path or nothing.
  const rootOf = (caller: Caller, ref: unknown): string => {
    const { windowOwnerId, ownerId, installationId } = caller;
    const root = caller.run(() => roots.pathOf(windowOwnerId, ref, ownerId, installationId));
    if (root === null) throw leaseError('agent_session_root_invalid');
    return root;
  };
  // Both values must sit in one attempt: 'a' at generation 1 doesn't answer for 'a' at generation
  // 2.
  const hasAttempt = ({ attempts }: TaskLedgerRecord, { attemptId, generation }: AttemptIdentity): boolean =>
    attempts.some((attempt) => attempt.id === attemptId && attempt.generation === generation);

  // Finds the task and the open folder it belongs to. A caller reaches tasks of its own plugin and
  // those that count as an action's workstream. The code tells how far it got: no ledger, no such
  // task or attempt, or a folder that the window doesn't have open.
  function heldTaskRoot(identity: AttemptIdentity, caller: Caller): { root: string; entry: TaskLedgerRecord } {
    const stored = ledger.readOptional(caller);
    if (!stored) throw leaseError('agent_session_task_missing');
    const entry = stored.records.find(
      (record) =>
        record.task.id === identity.taskId &&
        (record.task.ownerPlugin === caller.ownerId || actionWorkstreamOwned(record, plugins)),
    );
    if (!entry || !hasAttempt(entry, identity)) throw leaseError('agent_session_stale');
    const root = liveRoot(caller, entry.task.workspaceId);
    if (root === null) throw leaseError('agent_session_root_unavailable');
    return { root, entry };
  }

  return {
    async project(identity, caller) {
      const { root, entry } = heldTaskRoot(identity, caller);
      const env = await ports.environment(root);
      const { signal } = caller;
      // `--verify` makes git fail unless HEAD names one object, so a repository without a commit
      // ends in the refusal below. The caller's signal is handed on so that the command can be
      // stopped with it.
      const { code, stdout } = await execute('git', ['rev-parse', '--verify', 'HEAD'], { cwd: root, env, signal });
      // The environment and git were awaited, so the caller is checked again before anything is
      // made of the answer.
      caller.assertCurrent();
      const commit = stdout.trim();
      // The exit code alone isn't relied on: the trimmed output must also be a full object name,
      // since it becomes part of `baseRevision`.
      if (code !== 0 || !isFullObjectName(commit)) throw leaseError('agent_session_base_revision_unavailable');
      return {
        originRoot: root,
        workspaceId: entry.task.workspaceId,
        baseRevision: `git:${commit}`,
        readScope: ['**'],
        writePolicy: LEASE_WORKSPACE_WRITE_POLICY,
      };
    },
    assertProjectScope(caller, { workspaceId, originRoot }) {
      // Resolves the workspace again instead of believing the scope: the same id must still lead
      // to the folder that was recorded as the origin.
      const root = liveRoot(caller, workspaceId);
      if (root === null || !isSameFsPath(root, originRoot)) throw leaseError('agent_session_root_invalid');
      caller.assertCurrent();
    },
    assertLaunchRoot({ leaseId, rootRef }, caller, originRoot) {
      caller.assertCurrent();
      // Null counts as no lease, like undefined. Any other value ends the check here without being
      // examined; `resolveHeldLease` is what tests an id.
      if (leaseId !== undefined && leaseId !== null) return;
      if (!isSameFsPath(rootOf(caller, rootRef), originRoot)) throw leaseError('agent_session_root_invalid');
    },
    resolveFileScope(caller, rootRef, path) {
      // Comes before the root is resolved, so a path such as '../a' is refused whatever the
      // reference is.
      if (portablePathIssue(path) !== null) throw leaseError('agent_review_path_invalid');
      const root = rootOf(caller, rootRef);
      // The file should get the identity that the window's own spelling of the project gives. If
      // the window has '/link' open and it leads to the referenced root '/real', the id is made
      // from '/link'. When the folder is null, has no identity or leads to another root, the id is
      // made from the root itself.
      const folder = caller.run(ports.folder);
      const named = folder === null ? null : identityOf(folder);
      const namedRoot = named === null ? null : liveRoot(caller, named);
      caller.assertCurrent();
      const isNamed = namedRoot !== null && isSameFsPath(namedRoot, root);
      // `named` can't be null when `isNamed` is true, because `namedRoot` is looked up only for a
      // name that exists.
      return { workspaceId: isNamed ? named! : agentWorkspaceIdentity(root), path };
    },
    async resolveHeldLease(caller, leaseId) {
      caller.assertCurrent();
      // The id arrives as unknown. Its form is tested before the leases are even obtained, and the
      // test also narrows it to what `status` takes.
      if (!isLeaseId(leaseId)) throw leaseError('agent_workspace_lease_ref_invalid');
      const leases = await ports.leases();
      const answer = await caller.run(() => leases.status(leaseOwnerOf(caller), leaseId));
      caller.assertCurrent();
      // The leases' own code is passed on unchanged, so the session learns why it was refused.
      if (!answer.ok) throw leaseError(answer.code);
      return { leaseId };
    },
    async joinNativeWorkstream({ id, ownerId, projectKey }) {
      // No caller is passed in, so the focused window's last one stands in and must match the
      // stream in both owner and project. A null caller fails the first comparison, which lets the
      // second read `caller` directly.
      const caller = ports.focusedCaller();
      if (caller?.ownerId !== ownerId || caller.projectKey !== projectKey) {
        throw leaseError('agent_session_authority_missing');
      }
      caller.assertCurrent();
      const leases = await ports.leases();
      await caller.run(() => leases.joinWorkstreamRuns(leaseOwnerOf(caller), id));
      // Checked once more after the join: an error here doesn't mean that the terminals were left
      // running.
      caller.assertCurrent();
    },
    // Stricter than `heldTaskRoot`: owning the task isn't enough, it must be an action's
    // workstream, and the generation must fit the task as well as the attempt. No folder is
    // resolved. A missing ledger, an unknown task and a changed definition all end in the same
    // code.
    actionWorkstreamIdentity({ taskId, attemptId, generation }, caller) {
      caller.assertCurrent();
      // Copies just these three fields, so anything else on the request stays out of the answer.
      const identity = { taskId, attemptId, generation };
      const entry = ledger.readOptional(caller)?.records.find(({ task }) => task.id === taskId);
      const isOwned = entry !== undefined && actionWorkstreamOwned(entry, plugins);
      if (!isOwned || entry.task.generation !== generation || !hasAttempt(entry, identity)) {
        throw leaseError('workstream_action_receipt_invalid');
      }
      return { ownerId: caller.ownerId, projectKey: caller.projectKey, ...identity };
    },
  };
}
