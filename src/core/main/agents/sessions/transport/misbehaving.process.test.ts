import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { startModelServer, type ModelStep } from '#test/agents/model-server.ts';
import type { AgentToolName } from '#test/agents/tools.ts';
import { hasRealTools } from '#test/agents/tools.ts';
import { makeProject } from '#test/driver/fixture.ts';
import { trySession, type TrySession } from './testing.ts';

const DEFAULTS = { model: 'default', effort: null };

/**
 * Both clean-ups are registered before the step that may fail after them. A start that rejects
 * therefore still ends its session, which the transport's contract asks for.
 */
async function open(tool: AgentToolName, steps: readonly ModelStep[] = [], more: Partial<TrySession> = {}) {
  const model = await startModelServer(...steps);
  onTestFinished(() => model.close());
  const session = await trySession({ tool, folder: makeProject(), modelUrl: model.url, ...more });
  onTestFinished(() => session.end());
  await session.transport.start();
  return { session, model };
}

const turnsOf = ({ events }: { events: readonly { type: string; payload: object }[] }) =>
  events.flatMap(({ type, payload }) => (type === 'turn-end' ? [payload] : []));

describe.skipIf(hasRealTools)('a tool that misbehaves', () => {
  it.each([
    ['claude', 'garbage', 'agent_session_protocol_failed'],
    ['codex', 'chatter', 'agent_session_protocol_failed'],
    ['copilot', 'endless line', 'agent_session_protocol_failed'],
  ] as const)('%s with %s ends in a code', async (tool, fault, code) => {
    // The frame decoder gives up on a broken JSON line, on more than 100 foreign lines in a row
    // and on a line that is too long. The transport turns all of these into one code, so the rows
    // expect the same text.
    const { session } = await open(tool);
    await session.transport.input(fault, DEFAULTS);
    await vi.waitFor(() => expect(session.failures).toEqual([code]));
    await session.end();
    // A negative pid addresses the process group on POSIX systems, so children that the tool left
    // behind would show up here too.
    expect(session.pids.filter((pid) => isAlive(-pid))).toEqual([]);
  });

  it.each(['claude', 'codex', 'zuzu'] as const)('%s that exits is told of once, and leaves nothing', async (tool) => {
    const { session } = await open(tool);
    await session.transport.input('exit', DEFAULTS);
    await vi.waitFor(() => expect(session.state.exited).toBe(true));
    expect(session.failures).toEqual([]);
    await session.end();
    expect(session.pids.filter((pid) => isAlive(-pid))).toEqual([]);
    // Ending the session aborts its signals, and the currency check looks at those first. That is
    // why this code comes and not one about the ended process.
    await expect(session.transport.input('more', DEFAULTS)).rejects.toThrow('agent_session_owner_retired');
  });

  it('refuses a tool that is another one by now, and starts nothing', async () => {
    // The attempt now carries a generation that its binding doesn't, so reading the runtime throws
    // before a process is started.
    const starting = open('claude', [], {
      attempt: { generation: 2 },
    });
    await expect(starting).rejects.toThrow('agent_session_attempt_retired');
  });

  it('ends the next step of a session whose attempt has ended', async () => {
    const { session } = await open('codex');
    // Changes the record in place under a running session. The next step reads the attempt again
    // and finds an end where null is needed.
    session.attempt['endedAt'] = '2026-01-02T03:04:05.678Z';
    await expect(session.transport.input('hi', DEFAULTS)).rejects.toThrow('agent_session_attempt_retired');
  });
});

describe.skipIf(hasRealTools)('a tool with options of its own', () => {
  it('takes each change before the prompt, and reads its figures from its records', async () => {
    const { session } = await open('zuzu', [{ text: 'Large.', usage: { input: 11, output: 5 } }, { text: 'Small.' }]);
    expect(session.state.models).toMatchObject({ switchable: true, current: { model: 'small', effort: 'low' } });
    await session.transport.input('hi', { model: 'large', effort: 'high', permissionMode: 'on' });
    await vi.waitFor(() => expect(turnsOf(session)).toHaveLength(1));
    expect([session.state.models?.current, session.state.permissions?.current]).toEqual([
      { model: 'large', effort: 'high' },
      'on',
    ]);
    const usage = expect.objectContaining({
      type: 'usage',
      payload: expect.objectContaining({ inputTokens: 11, modelId: 'large' }),
    });
    // Waited for on its own, since the figures may come later than the end of the turn.
    await vi.waitFor(() => expect(session.events).toContainEqual(usage));

    await session.transport.input('back', DEFAULTS);
    // The first change is still under way, so the prompt is never sent.
    expect(await session.transport.interrupt()).toBe(true);
    await vi.waitFor(() => expect(turnsOf(session)).toHaveLength(2));
    expect(turnsOf(session)[1]).toMatchObject({ outcome: 'interrupted', awaitingInput: true });
    // The same request again, now left to finish. The defaults lead back to small and low, the
    // values that the session reported at its start.
    await session.transport.input('back', DEFAULTS);
    await vi.waitFor(() => expect(turnsOf(session)).toHaveLength(3));
    expect(session.state.models?.current).toEqual({ model: 'small', effort: 'low' });
    await expect(session.transport.input('x', { model: 'huge', effort: null })).rejects.toThrow('not declared');
  });
});

function isAlive(pid: number): boolean {
  // Signal 0 delivers nothing and only asks whether the target exists; a missing one makes the
  // call throw.
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
