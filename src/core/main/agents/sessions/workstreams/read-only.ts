/** Copies of the project in which sessions only look. Whatever a tool may write there reaches nobody. */
import { isFinalSessionState } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { LeaseAnswer } from '#contracts/shared/ai-tasks/leases.ts';
import type { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import type { AttemptIdentity } from '../../ledger/bridge/contract.ts';
import type { AgentWorkspaceLeases } from '../../workspace/contract.ts';
import { leaseOwnerOf } from '../../workspace/project/session-ports.ts';
import { reviewError } from '../review/contract.ts';
import type { CapturedSessionCaller, SessionWorkspace } from '../service/contract.ts';
import { leaseAttemptId, leaseIdentity, type LeaseResolutionPorts, leaseTaskId } from './lease-resolution.ts';

/** Copies of sessions that have ended, in which they may be taken up again. Older ones make room. */
const KEPT = 4;

/**
 * Lets the session workspace code open copies without holding the whole ledger, since only reading
 * is needed here.
 */
export interface ReadOnlyPorts {
  readonly ledger: Pick<AgentSessionLedgerBridge, 'read'>;
  readonly leases: AgentWorkspaceLeases;
  readonly project: LeaseResolutionPorts['project'];
  readonly report: (code: string, error: unknown) => void;
}

/**
 * A refused answer becomes a thrown error with the same code, so each step after it can count on a
 * value.
 */
function valueOf<Value>(answer: LeaseAnswer<Value>): Value {
  if (!answer.ok) throw reviewError(answer.code);
  return answer.value;
}

export function createReadOnlyWorkspaces({ ledger, leases, project, report }: ReadOnlyPorts) {
  // A task that has looked before gets its earlier copy back if it still can be had, otherwise a
  // new one. Either way the present attempt is bound to the lease before the folder is handed out.
  return async (identity: AttemptIdentity, who: CapturedSessionCaller): Promise<SessionWorkspace> => {
    const owner = leaseOwnerOf(who);
    const { records } = ledger.read(who);
    const { originRoot, workspaceId, writePolicy, ...facts } = await project(identity, who);
    // Time has passed while the project was looked up, so the caller is checked again before any
    // lease is touched.
    who.assertCurrent();
    // A ledger has its tasks in the order of their ids.
    const sessions = records
      .flatMap(({ session }) => (session?.workspace.kind === 'read-only' ? [session] : []))
      .toSorted((left, right) => (left.startedAt ?? '').localeCompare(right.startedAt ?? ''));
    const earlier = sessions.find(({ taskId }) => taskId === identity.taskId);

    // With six ended sessions, `slice(0, -4)` names the two that began first; with four or fewer
    // it names none. A session without a start time sorts as the oldest. A failure is only
    // reported, so that it does not keep the new session from opening.
    async function makeRoom(): Promise<void> {
      const ended = sessions.filter(({ state }) => isFinalSessionState(state));
      try {
        await leases.retireSessionBaselines(owner, {
          originRoot,
          workspaceId,
          liveTaskIds: records.map(({ task }) => leaseTaskId(task.id)),
          reachableGenerations: [],
          endedAttemptIds: ended.slice(0, -KEPT).map(({ attemptId }) => leaseAttemptId(attemptId)),
        });
      } catch (error) {
        report('agent_session_baselines_not_retired', error);
      }
    }

    // Old copies go first, so that their room can count for the one about to be opened.
    async function open(): Promise<string> {
      await makeRoom();
      const request = { ...leaseIdentity(identity), ...facts, mode: 'read-only', automation: false } as const;
      return valueOf(await leases.open(owner, { originRoot, workspaceId }, request)).leaseId;
    }

    // Some tools find a session only in the folder in which it began.
    const held = earlier && (await leases.reattach(owner, leaseIdentity(earlier)));
    // A failed reattachment, or a lease in another mode, leads to a new copy.
    const leaseId = held?.ok && held.value.mode === 'read-only' ? held.value.leaseId : await open();
    valueOf(await leases.bindWorkstreamAttempt(owner, leaseId, null, leaseIdentity(identity)));
    const { snapshot } = await leases.sessionWorkspace(owner, leaseId, writePolicy);
    await leases.registerSessionBaseline(owner, leaseId, snapshot.layout.id);
    // The caller may have changed during the lease calls, so the folder is answered only to one
    // that is still current.
    who.assertCurrent();
    return { workspace: { kind: 'read-only' }, cwd: snapshot.layout.workspace };
  };
}
