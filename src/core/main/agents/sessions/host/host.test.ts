/*
 * Drives a session host with a played tool: the tests call the host, let the tool speak through
 * its events, and compare the stored record, what the tool heard and what was reported. `started`
 * gives each test a running session of its own and closes the host afterwards. Tool events are
 * worked off later in the session's queue, so a test awaits `quiet`, or polls with `vi.waitFor`
 * where the session itself ends, before it reads the record.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { AGENT_SESSION_EVENT_BYTES } from '#contracts/shared/ai-tasks/limits.ts';
import type { AgentSessionHost } from './agent-session-host.ts';
import type { SessionHostPorts, SessionTurns } from './contract.ts';
import { SELECTION, testSessionHost, type PlayedTool } from './testing.ts';

/**
 * Its controller is kept nowhere, so it never aborts; the test that gives up a question makes its
 * own.
 */
const SIGNAL = new AbortController().signal;

/** Follows a session until its queue is empty. */
async function settled(host: AgentSessionHost): Promise<void> {
  for (const live of host.live.values()) {
    // Work in the queue can add more work, which replaces `tail`. The wait is over only when the
    // tail just awaited is still the last one; a single await could return too early.
    for (let { tail } = live; ; tail = live.tail) {
      await tail;
      if (tail === live.tail) break;
    }
  }
}

async function started(ports: Partial<SessionHostPorts> = {}) {
  const session = await testSessionHost(ports);
  // Some tests leave a session that has already ended or failed, so an error while closing must
  // not fail them.
  onTestFinished(() => session.host.close().catch(() => undefined));
  const identity = session.admitted();
  await session.host.start(identity, SIGNAL);
  // The first start makes `tools[0]`. A test that starts the task again finds the new tool at
  // `tools[1]`, while `tool` stays the old one.
  const [tool] = session.tools as [PlayedTool];
  const send = (text: string) => session.host.input(identity, text, SELECTION);
  return { ...session, identity, tool, send, quiet: () => settled(session.host) };
}

function turns() {
  const calls: string[] = [];
  const failing = new Set<string>();
  const note = async (call: string): Promise<void> => {
    calls.push(call);
    // The call is noted before it fails, so a failed `finish turn-1` still shows in `calls`,
    // followed by the `cancel` that it causes.
    if (failing.has(call)) throw new Error('turn_failed');
  };
  const onTurn: SessionTurns = {
    prepare: () => note('prepare'),
    start: (_binding, turnId) => note(`start ${turnId}`),
    finish: (_binding, turnId) => note(`finish ${turnId}`),
    cancel: () => note('cancel'),
  };
  return { calls, failing, onTurn };
}

const permission = { requestId: 'r1', toolName: 'Bash', argumentsText: '{"command":"ls"}', cwd: '/' };
const options = ['a', 'b'].map((id) => ({ id, label: id.toUpperCase() }));
const question = { id: 'q', prompt: 'Which?', mode: 'single', options, allowOther: false } as const;

test('a turn runs, waits for the person and ends; all of it is in the record and can be read again', async () => {
  const { calls, onTurn } = turns();
  const { host, tool, identity, send, stored, quiet } = await started({ onTurn });
  expect(stored()).toMatchObject({ state: 'awaiting-input', instanceId: 'instance' });

  await send('Go');
  expect(stored()).toMatchObject({ state: 'running', selection: SELECTION });
  // The state is `running` from the moment the prompt is taken, so a second one is refused even
  // before the tool has named the turn.
  await expect(send('Again')).rejects.toThrow('agent_session_not_awaiting_input');
  tool.say('turn-start', { turnId: 'turn-1' });
  tool.say('session-identity', { sessionId: 'own-id' });
  tool.say('permission-request', permission);
  await quiet();
  expect(stored()).toMatchObject({ state: 'awaiting-permission', sessionId: 'own-id' });
  await expect(host.permission(identity, 'r1', 'always')).rejects.toThrow('agent_permission_answer_invalid');
  await expect(host.permission(identity, 'r2', 'once')).rejects.toThrow('agent_permission_request_stale');
  await host.permission(identity, 'r1', 'once');
  // An answer settles the request for good: `r1` is now as stale as the unknown `r2`.
  await expect(host.permission(identity, 'r1', 'session')).rejects.toThrow('agent_permission_request_stale');
  expect(stored()).toMatchObject({ state: 'running', permissions: [{ requestId: 'r1', status: 'allowed' }] });
  tool.message('Don');
  tool.message('e.');
  tool.endTurn();
  await quiet();
  // The two pieces of the message are stored as one event: turn-start 1, session-identity 2,
  // permission-request 3, message 4, turn-end 5. `completedSeq` takes the number of the turn-end,
  // while `readSeq` waits for `markRead`.
  expect(stored()).toMatchObject({ state: 'awaiting-input', lastSeq: 5, completedSeq: 5, readSeq: 0 });
  expect(calls).toEqual(['prepare', 'start turn-1', 'finish turn-1']);
  expect(tool.heard).toEqual(['start', 'input Go', 'permission r1 once']);

  await host.markRead(identity, 5);
  // The read mark never goes back, so 4 after 5 is refused. The same 5 is accepted again below,
  // even though the session has ended by then.
  await expect(host.markRead(identity, 4)).rejects.toThrow('agent_session_read_watermark_invalid');
  await host.stop(identity);
  expect(stored()).toMatchObject({ state: 'cancelled', readSeq: 5 });
  await host.markRead(identity, 5);
  await expect(host.stop(identity)).rejects.toThrow('agent_session_stale');
});

test('a turn that can’t begin is given up, and the next one begins', async () => {
  const { calls, failing, onTurn } = turns();
  const { tool, send, stored, quiet, reports } = await started({ onTurn });
  tool.failing = 'input';
  await expect(send('Refused')).rejects.toThrow('tool_refused');
  expect(stored()).toMatchObject({ state: 'awaiting-input' });
  tool.failing = null;
  // Only the finish fails here. `finishTurn` reports it and cancels the turn, so nothing stays
  // open that would keep the last prompt of this test from being prepared.
  failing.add('finish turn-1');
  await send('Taken');
  tool.say('turn-start', { turnId: 'turn-1' });
  tool.endTurn();
  await quiet();
  expect(calls).toEqual(['prepare', 'cancel', 'prepare', 'start turn-1', 'finish turn-1', 'cancel']);
  // `turn_failed` has the form of a failure code, so it is reported as it is, not as the fallback
  // `agent_turn_finish_failed`. The refused input isn't in the list, because its caller got the
  // error.
  expect(reports).toEqual(['turn_failed']);
  await send('Next');
});

test('input has a limit in bytes, and a selection must be declared', async () => {
  const { host, identity, send } = await started();
  // The sign takes three bytes in UTF-8, so this is the longest text of such signs that fits. With
  // a limit of 10 bytes it would have three signs, 9 bytes, and a fourth would make 12.
  const longest = '€'.repeat(Math.floor(AGENT_SESSION_EVENT_BYTES / 3));
  await expect(send(`${longest}€`)).rejects.toThrow('agent_session_input_invalid');
  await send(longest);
  const other = { model: 'unheard-of', effort: null };
  await expect(host.queueAdd(identity, { text: 'x', selection: other, attachments: [] })).rejects.toThrow(
    'agent_session_selection_invalid',
  );
});

test('queued prompts go out one after another, and can be changed until then', async () => {
  const { host, tool, identity, send, stored, quiet } = await started();
  await send('One');
  for (const text of ['Two', 'Three', 'Four']) {
    await host.queueAdd(identity, { text, selection: SELECTION, attachments: [] });
  }
  // `Two` is skipped and stays as it was. The ids must be read from the record, since the host
  // gives them when it queues a prompt.
  const [, three, four] = stored()!.promptQueue;
  await host.queueEdit(identity, three!.id, { text: 'Drei', selection: SELECTION, attachments: [] });
  await host.queueEdit(identity, four!.id, null);
  // Each end of a turn sends just one prompt, which makes the session busy again: this one sends
  // `Two`, and `turn-2` sends `Drei`, which has kept the place of `Three`.
  tool.endTurn();
  await quiet();
  tool.endTurn('turn-2');
  await quiet();
  expect(tool.heard).toEqual(['start', 'input One', 'input Two', 'input Drei']);
  expect(stored()!.promptQueue).toEqual([]);
});

test('a prompt that can’t be sent at once is queued all the same, and once', async () => {
  const { host, tool, identity, stored, reports } = await started();
  tool.failing = 'input';
  // The session is idle, so adding a prompt also tries to send it. The refusal is only reported,
  // because the prompt is already kept; its row goes back to `queued` and isn't doubled.
  await host.queueAdd(identity, { text: 'One', selection: SELECTION, attachments: [] });
  expect(stored()).toMatchObject({ state: 'awaiting-input', promptQueue: [{ text: 'One', status: 'queued' }] });
  expect(reports).toEqual(['tool_refused']);
});

test('a prompt that was on its way when the session ended is sent again only when the person says so', async () => {
  const { host, bridge, tool, tools, identity, send, stored, quiet } = await started();
  tool.say('session-identity', { sessionId: 'own-id' });
  await send('One');
  for (const text of ['Two', 'Three']) await host.queueAdd(identity, { text, selection: SELECTION, attachments: [] });
  await host.stop(identity);
  const record = stored()!;
  const [two, three] = record.promptQueue;
  // Both prompts were still `queued` at the stop, so the state of a session that ended in the
  // middle of sending is written by hand. The revision must go up by one from the stored one for
  // the swap to be taken.
  const promptQueue = [{ ...two!, status: 'dispatching' as const }, three!];
  await bridge.sessions.compareAndSwap(identity, record.revision, {
    ...record,
    revision: record.revision + 1,
    promptQueue,
  });

  // Resuming is what keeps the queue: `firstSessionRecord` begins with an empty one otherwise.
  await host.start({ ...identity, resume: true }, SIGNAL);
  const resumed = tools[1]!;
  await send('Go on');
  resumed.endTurn();
  await quiet();
  resumed.endTurn('turn-2');
  await quiet();
  // `Two` stands first in the queue but is passed over while it is `dispatching`, as the earlier
  // tool may have received it; `Three` goes out in its place.
  expect(resumed.heard).toEqual(['start', 'input Go on', 'input Three']);
  expect(stored()!.promptQueue).toEqual([promptQueue[0]]);
  // An edit, even with the same text, is how the person releases the prompt. It doesn't go out at
  // once but at the end of the next turn, after `And`.
  await host.queueEdit(identity, two!.id, { text: 'Two', selection: SELECTION, attachments: [] });
  await send('And');
  resumed.endTurn('turn-3');
  await quiet();
  expect(resumed.heard.slice(3)).toEqual(['input And', 'input Two']);
  expect(stored()!.promptQueue).toEqual([]);
});

test('an interrupt declines what is open, and never waits for a stream', async () => {
  const { host, tool, identity, send, stored, quiet } = await started();
  await expect(host.interrupt(identity)).rejects.toThrow('agent_session_not_running');
  await send('Go');
  tool.say('permission-request', permission);
  await quiet();
  await host.interrupt(identity);
  // The open request is denied before the interrupt, so the tool isn't left waiting for an answer
  // to it.
  expect(tool.heard.slice(-2)).toEqual(['permission r1 deny', 'interrupt']);
  expect(stored()).toMatchObject({ permissions: [{ status: 'denied' }] });
});

test('an interrupt reaches a turn that is still on its way to the tool', async () => {
  // Three gates hold the prompt at known points: `asked` opens when `prepare` is entered,
  // `prepared` lets it return, and `taken` lets the tool accept its input.
  const [asked, prepared, taken] = [0, 1, 2].map(() => Promise.withResolvers<void>());
  const { onTurn } = turns();
  const prepare = async (): Promise<void> => {
    asked!.resolve();
    await prepared!.promise;
  };
  const { host, tool, identity, send, stored } = await started({ onTurn: { ...onTurn, prepare } });
  // The expectation is attached before the interrupt, so the rejection has a handler when it
  // comes; it is awaited only after `prepare` may go on.
  const refused = expect(send('Go')).rejects.toThrow('agent_session_turn_interrupted');
  await asked!.promise;
  await host.interrupt(identity);
  prepared!.resolve();
  await refused;
  // The interrupt reaches the tool at once, and `Go` never does, since the sending finds itself
  // interrupted once `prepare` has returned.
  expect(tool.heard).toEqual(['start', 'interrupt']);
  expect(stored()).toMatchObject({ state: 'awaiting-input' });

  const { input } = tool;
  const reached = Promise.withResolvers<void>();
  tool.input = async (text) => {
    reached.resolve();
    // The played tool notes its input only after this gate, so an interrupt that comes meanwhile
    // stands before it in `heard`.
    await taken!.promise;
    await input.call(tool, text);
  };
  const sent = send('Next');
  await reached.promise;
  expect(host.exact(identity).sending.size).toBe(1);
  await host.interrupt(identity);
  taken!.resolve();
  await sent;
  // The first interrupt came before the tool had the prompt and could not stop it, so a second one
  // follows as soon as the input is taken. The slice leaves out the start and the interrupt of the
  // first half.
  expect(tool.heard.slice(2)).toEqual(['interrupt', 'input Next', 'interrupt']);
});

test('an interrupt stops prompts that wait behind what the tool has said', async () => {
  const { host, tool, identity, send, stored, quiet } = await started();
  // This gives the queue something to do first, so both prompts below are still waiting behind it
  // when the interrupt comes.
  tool.message('late words');
  const sent = expect(send('Go')).rejects.toThrow('agent_session_turn_interrupted');
  const queued = host.queueAdd(identity, { text: 'Then', selection: SELECTION, attachments: [] });
  await host.interrupt(identity);
  await Promise.all([sent, queued, quiet()]);
  expect(tool.heard).toEqual(['start', 'interrupt']);
  // The direct prompt is rejected and lost to the queue, but the queued one stays there as
  // `queued`: the interrupt stops its sending, not the wish to send it.
  expect(stored()).toMatchObject({ state: 'awaiting-input', promptQueue: [{ text: 'Then', status: 'queued' }] });
});

test('what the tool no longer waits for is closed without the person', async () => {
  const { tool, send, stored, quiet } = await started();
  await send('Go');
  tool.say('permission-request', permission);
  tool.say('question-request', { requestId: 'own', questions: [question] });
  // With `r1` gone the question is still open, so the state becomes `awaiting-input`. Only when
  // `own` is withdrawn too does the session count as running.
  tool.events.withdrawn('r1');
  await quiet();
  expect(stored()).toMatchObject({
    state: 'awaiting-input',
    permissions: [{ status: 'cancelled' }],
    questions: [{ status: 'pending' }],
  });
  tool.events.withdrawn('own');
  await quiet();
  expect(stored()).toMatchObject({ state: 'running', questions: [{ status: 'cancelled' }] });
});

test('the host’s own question waits for the person; giving it up ends the session', async () => {
  const { host, tool, identity, stored, quiet } = await started();
  // It has the form of an access token, so the question must be stored without it.
  const secret = `ghp_${'a'.repeat(36)}`;
  const request = { requestId: 'ask-1', questions: [{ ...question, prompt: `Use ${secret}?` }] };
  const asked = host.ask(identity, request, SIGNAL);
  tool.message('meanwhile');
  await quiet();
  // A tool that repeats an open request is ignored, but here a caller waits for an answer, so the
  // same id is refused while the first question is pending.
  await expect(host.ask(identity, request, SIGNAL)).rejects.toThrow('agent_question_request_conflict');
  expect(JSON.stringify(stored()!.questions)).not.toContain(secret);
  // The question is event 1 and the message event 2: an open question doesn't hold up what the
  // tool says. The refused repeat has taken no number.
  expect(stored()).toMatchObject({ lastSeq: 2, questions: [{ status: 'pending' }] });
  const answer = { requestId: 'ask-1', answers: [{ questionId: 'q', selected: ['b'], text: null }] };
  // An answer that leaves out a question is refused without settling the request, so the right one
  // can still follow.
  await expect(host.answer(identity, { ...answer, answers: [] })).rejects.toThrow('agent_question_answer_invalid');
  await host.answer(identity, answer);
  await expect(asked).resolves.toEqual(answer);

  const giveUp = new AbortController();
  const second = host.ask(identity, { ...request, requestId: 'ask-2' }, giveUp.signal);
  await quiet();
  giveUp.abort();
  await expect(second).rejects.toThrow('agent_question_cancelled');
  // The caller is rejected before the end of the session is stored, hence the polling. The empty
  // object matches the first question whatever its status.
  await vi.waitFor(() => expect(stored()).toMatchObject({ state: 'failed', questions: [{}, { status: 'cancelled' }] }));
});

test('a question that the tool has withdrawn is closed when the person answers it', async () => {
  const { host, tool, identity, send, stored, quiet } = await started();
  await send('Go');
  tool.say('question-request', { requestId: 'own', questions: [question] });
  await quiet();
  expect(stored()).toMatchObject({ state: 'awaiting-input', questions: [{ status: 'pending' }] });
  tool.question = () => Promise.reject(new Error('agent_question_request_missing'));
  const answer = { requestId: 'own', answers: [{ questionId: 'q', selected: ['b'], text: null }] };
  // The person learns that the answer came too late, and the row is closed all the same; if it
  // stayed pending, the session would go on waiting for an answer that the tool no longer takes.
  await expect(host.answer(identity, answer)).rejects.toThrow('agent_question_request_stale');
  expect(stored()).toMatchObject({ state: 'running', questions: [{ status: 'cancelled' }] });
});

test('a session ends once, for its first reason, with its last words and its turn', async () => {
  const { calls, onTurn } = turns();
  const { host, tool, identity, send, stored } = await started({ onTurn });
  await send('Go');
  tool.say('turn-start', { turnId: 'turn-1' });
  tool.message('Last words');
  tool.events.exited();
  await vi.waitFor(() => expect(stored()).toMatchObject({ state: 'exited', lastSeq: 2 }));
  // The tool has sent no turn-end, yet the open turn is finished rather than cancelled, so its
  // changes are kept.
  expect(calls.at(-1)).toBe('finish turn-1');
  await vi.waitFor(() => expect(host.live.size).toBe(0));

  // The next attempt goes on with what the task's session has said.
  await host.start({ ...identity, resume: false }, SIGNAL);
  expect(stored()).toMatchObject({ state: 'awaiting-input', lastSeq: 2 });
  const lost = host.windowLost(1);
  // Both ends are asked for at the same time; the lost window came first, so its reason decides
  // the state and the second one changes nothing.
  await Promise.all([lost, host.stopLive([...host.live.values()][0]!, 'failure')]);
  expect(stored()).toMatchObject({ state: 'interrupted' });
});

test('a session that is stopped keeps what the tool has said, and nothing else that it wanted', async () => {
  const said: string[] = [];
  const index = (_record: unknown, messages: readonly { readonly text: string }[]): void =>
    void said.push(...messages.map(({ text }) => text));
  const { host, tool, identity, send, stored } = await started({ texts: { index, degraded() {} } });
  await send('Go');
  tool.message('Half an ');
  tool.say('permission-request', permission);
  const { stop } = tool;
  // The tool speaks once more while it is being stopped, which shows that its words are still
  // taken after the end has begun.
  tool.stop = (reason) => {
    tool.message('answer');
    return stop(reason);
  };
  await host.stop(identity);
  // The two events are the pieces of the message. The permission request between them was dropped,
  // for nobody can answer it any more.
  expect(stored()).toMatchObject({ state: 'cancelled', lastSeq: 2, permissions: [] });
  expect(said).toEqual(['Half an answer']);
});

test('a tool that reports a failure leaves its code; one that does not start leaves no session', async () => {
  const { host, tool, tools, admitted, stored } = await started();
  tool.events.failed('claude_authentication_failed');
  await vi.waitFor(() =>
    expect(stored()).toMatchObject({ state: 'failed', failureCode: 'claude_authentication_failed' }),
  );
  await vi.waitFor(() => expect(host.live.size).toBe(0));
  await expect(host.start({ ...admitted(), resume: true }, SIGNAL)).rejects.toThrow('agent_session_resume_unavailable');
  const starting = host.start(admitted(), SIGNAL);
  // The tool is made as soon as `start` is called but begins later, so it can still be told to
  // fail here. This works only because `starting` isn't awaited first.
  tools[1]!.failing = 'start';
  await expect(starting).rejects.toThrow('tool_refused');
  // No live session remains, but the record does, with the code of the failure, so the task
  // doesn't seem to run.
  expect([host.live.size, stored()?.state, stored()?.failureCode]).toEqual([0, 'failed', 'tool_refused']);
});

test('a session that fails while nothing can be stored has failed once there is room again', async () => {
  const { host, bridge, tool, identity, admitted, send, stored } = await started();
  await send('Go');
  // Every write of the ledger goes wrong from here on, so the message can't be stored, and neither
  // can the end that this causes.
  const full = vi.spyOn(bridge, 'mutate').mockRejectedValue(new Error('ENOSPC'));
  tool.message('Lost');
  await vi.waitFor(() => expect(host.live.size).toBe(0));
  // The session has left the host but its end still waits to be stored, so a stop meets the
  // storage error and not `agent_session_stale`.
  await expect(host.stop(identity)).rejects.toThrow('ENOSPC');
  expect(stored()).toMatchObject({ state: 'running' });
  full.mockRestore();
  // `FinalRecords` tries again on a timer, so the wait must be longer than one of its intervals.
  await vi.waitFor(() => expect(stored()).toMatchObject({ state: 'failed', failureCode: expect.any(String) }), 5000);
  // Until the write has returned, the end that is being stored is the session's.
  await vi.waitFor(() => expect(host.stop(identity)).rejects.toThrow('agent_session_stale'));
  await host.start(admitted(), SIGNAL);
  await send('Next');
});

test('whoever writes the record in between wins', async () => {
  const { bridge, identity, send, stored } = await started();
  const record = stored()!;
  // Only the revision differs in effect. The host still expects the one before, so its swap fails
  // and the foreign record stays.
  const foreign = { ...record, revision: record.revision + 1, readSeq: 0 };
  expect(await bridge.sessions.compareAndSwap(identity, record.revision, foreign)).toBe(true);
  await expect(send('Late')).rejects.toThrow('agent_session_ledger_conflict');
  expect(stored()).toMatchObject({ revision: foreign.revision });
});

// An allowed tool is answered with `once`, so the policy is asked again for the next request. Null
// leaves the request to the person, and the tool hears nothing.
test.each([
  ['allow', 'permission r1 once'],
  ['deny', 'permission r1 deny'],
  [null, undefined],
] as const)('an automation waits for nobody: with the answer %s the tool hears %s', async (decision, heard) => {
  const { host, tool, send, quiet } = await started();
  host.setPermissionPolicy(() => decision);
  await send('Go');
  tool.say('turn-start', { turnId: 'turn-1' });
  tool.say('permission-request', permission);
  await quiet();
  expect(tool.heard.find((line) => line.startsWith('permission'))).toBe(heard);
});
