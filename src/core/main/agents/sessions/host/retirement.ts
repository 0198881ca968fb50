/** How sessions end: each once, for one reason, which decides the last state of its record. */
import type { AgentSessionState } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import type { LiveSession, SessionIdentity, SessionPatch } from './contract.ts';
import { openRequestsCancelled } from './live-session.ts';

const FINAL_STATES: Readonly<Record<string, AgentSessionState>> = {
  'window-lost': 'interrupted',
  'app-exit': 'interrupted',
  'plugin-disabled': 'interrupted',
  failure: 'failed',
  'transport-exit': 'exited',
};

export function finalSessionState(reason: string): AgentSessionState {
  return Object.hasOwn(FINAL_STATES, reason) ? FINAL_STATES[reason]! : 'cancelled';
}

/** Not of a task that is gone, nor for a plugin that may no longer have any. */
const LAST_WORDS_KEPT: ReadonlySet<string | undefined> = new Set(['stopped', 'window-lost', 'app-exit']);

export function keepsLastWords(stopping: string | undefined): boolean {
  return LAST_WORDS_KEPT.has(stopping);
}

export interface RetirementPorts {
  readonly publishFinal: boolean;
  /** Finishes or cancels the turn that was under way. */
  endTurn(): Promise<void>;
  publish(patch: SessionPatch): Promise<void>;
  /** Frees the session's place. */
  release(): void;
}

async function retire(live: LiveSession, reason: string, ports: RetirementPorts): Promise<void> {
  const failures: unknown[] = [];
  const attempt = async (work: () => unknown): Promise<boolean> => {
    try {
      await work();
      return true;
    } catch (error) {
      failures.push(error);
      return false;
    }
  };
  const isJoined = await attempt(() => live.scope.dispose(reason));
  await live.tail;
  await attempt(() => ports.endTurn());
  const { record } = live;
  if (ports.publishFinal && record) {
    await attempt(() => ports.publish({ state: finalSessionState(reason), ...openRequestsCancelled(record) }));
  }
  // What may still be alive keeps its place, so that no new session gets in its way.
  if (isJoined) {
    for (const unlock of live.unlock.splice(0)) await attempt(unlock);
    ports.release();
  }
  if (failures.length > 0) throw new AggregateError(failures, 'agent_session_stop_failed');
}

export function retireLiveSession(live: LiveSession, reason: string, ports: RetirementPorts): Promise<void> {
  if (live.stop) return live.stop;
  live.stopping = reason;
  live.stop = retire(live, reason, ports);
  return live.stop;
}

/** Ends all of them that fit, at once, and fails when any could not be ended. */
export async function retireSessions(
  sessions: Iterable<LiveSession>,
  fits: (binding: LiveSession['binding']) => boolean,
  stop: (live: LiveSession) => Promise<void>,
): Promise<void> {
  const fitting = [...sessions].filter(({ binding }) => fits(binding));
  await settleAll('agent_session_cleanup_failed', fitting.map(stop));
}

/** Every attempt of a task that is gone. A session that was joined has ended, though its record had no place to go. */
export function retireDeletedSessions(
  sessions: Iterable<LiveSession>,
  { ownerId, projectKey, taskId }: Pick<SessionIdentity, 'ownerId' | 'projectKey' | 'taskId'>,
  stop: (live: LiveSession) => Promise<void>,
  joined: (live: LiveSession) => boolean,
): Promise<void> {
  return retireSessions(
    sessions,
    (binding) => binding.ownerId === ownerId && binding.projectKey === projectKey && binding.taskId === taskId,
    async (live) => {
      try {
        await stop(live);
      } catch (error) {
        if (!joined(live)) throw error;
      }
    },
  );
}
