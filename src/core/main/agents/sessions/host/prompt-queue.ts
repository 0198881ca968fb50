/** Prompts that wait for the session's next turns, in its record. */
import { randomBytes } from 'node:crypto';
import { validateAgentPromptQueue, type AgentQueuedPrompt } from '#contracts/shared/ai-tasks/ledger/sessions.ts';
import type { LiveSession, PromptQueue, SessionPatch, SessionPrompt } from './contract.ts';
import { sessionBlockedState, sessionReady } from './live-session.ts';

export interface PromptQueuePorts {
  publish(patch: SessionPatch): Promise<void>;
  dispatch(prompt: SessionPrompt): Promise<void>;
}

/** No other row shares anything with it. */
function copyOf({ text, selection, attachments }: SessionPrompt): SessionPrompt {
  return { text, selection: { ...selection }, attachments: attachments.map((row) => ({ ...row })) };
}

/** Every call belongs into the session's queue. */
export function createPromptQueue(live: () => LiveSession, { publish, dispatch }: PromptQueuePorts): PromptQueue {
  const rows = (): readonly AgentQueuedPrompt[] => live().record?.promptQueue ?? [];

  async function replace(next: readonly AgentQueuedPrompt[]): Promise<void> {
    if (!validateAgentPromptQueue(next)) throw new Error('agent_prompt_queue_invalid');
    await publish({ promptQueue: next });
  }

  const without = (id: string) => rows().filter((row) => row.id !== id);
  const withStatus = (id: string, status: AgentQueuedPrompt['status']) =>
    rows().map((row) => (row.id === id ? { ...row, status } : row));

  return {
    async add(prompt) {
      const id = `prompt-${randomBytes(16).toString('hex')}`;
      await replace([...rows(), { id, ...copyOf(prompt), status: 'queued' }]);
    },
    async edit(id, prompt) {
      const row = rows().find((each) => each.id === id);
      if (!row) throw new Error('agent_prompt_queue_stale');
      if (!prompt) return await replace(without(id));
      // Nothing is on its way now: one that says so was left by a session that ended, and goes out again like this.
      const changed = { ...row, ...copyOf(prompt), status: 'queued' } as const;
      await replace(rows().map((each) => (each === row ? changed : each)));
    },
    async advance() {
      const { record } = live();
      const next = rows().find(({ status }) => status === 'queued');
      if (!record || !next || !sessionReady(live()) || sessionBlockedState(record) !== null) return;
      await replace(withStatus(next.id, 'dispatching'));
      try {
        await dispatch(next);
      } catch (error) {
        // It stays, for the person to send again or to change.
        if (live().stopping === undefined) await replace(withStatus(next.id, 'queued'));
        throw error;
      }
      await replace(without(next.id));
    },
  };
}
