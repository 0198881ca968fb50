/*
 * Drives real agent sessions through `trySession` while a scripted model server supplies the
 * model's replies, then checks the events that the transport gives out. A test queues its steps
 * with `modelWith` or `model.next` before the prompt that uses them, starts the session with
 * `open`, and sends prompts with `turn` or directly through the transport. The session's event
 * list only grows, so `payloads` and `said` read it anew at every call, and counts and indexes run
 * from the session's start. Clean-up is registered as soon as a thing exists, so a failed
 * expectation leaves no server or session behind.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { pluginNativeOperationsIssue } from '#contracts/plugin-api/native/operations/catalogue-rule.ts';
import { pluginNativeProfilesIssue } from '#contracts/plugin-api/native/profiles.ts';
import type { AgentSessionEvent, AgentSessionEventType } from '#contracts/shared/ai-tasks/session-events.ts';
import { startModelServer, type ModelStep } from '#test/agents/model-server.ts';
import { agentSessionOperations, agentSessionProfiles } from '#test/agents/operations.ts';
import type { AgentToolName } from '#test/agents/tools.ts';
import { makeProject } from '#test/driver/fixture.ts';
import { posixProcessGroupExists } from '../../../platform/process/process-group.ts';
import type { SessionGateway } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import { readNativeSessionUsage } from '../usage/reader.ts';
import { trySession, type TriedSession, type TrySession } from './testing.ts';

/**
 * Picks the one member of the event union whose `type` is given, so that `payloads` returns that
 * event's own payload type.
 */
type Of<Type extends AgentSessionEventType> = Extract<AgentSessionEvent, { type: Type }>;

/**
 * Filters and maps in one pass, keeping the order of the events: a match gives a list of one,
 * anything else an empty list. The cast is needed because comparing with a generic `Type` does not
 * narrow the union. Called within `vi.waitFor`, it sees events that arrived since the last try.
 */
function payloads<Type extends AgentSessionEventType>({ events }: TriedSession, type: Type): Of<Type>['payload'][] {
  return events.flatMap((event) => (event.type === type ? [event.payload as Of<Type>['payload']] : []));
}

/** The texts as a reader puts them together from the pieces. */
function said({ events }: TriedSession, role: 'user' | 'assistant'): string[] {
  const texts = new Map<string, string>();
  for (const event of events) {
    if (event.type !== 'message' || event.payload.role !== role) continue;
    const { messageId, text, delta } = event.payload;
    // A delta is added to what its message has so far, and any other text replaces it. The deltas
    // "Hel", "lo " and "there" under one id give "Hello there", while a later whole text under
    // that id would stand alone.
    texts.set(messageId, (delta ? (texts.get(messageId) ?? '') : '') + text);
  }
  // A Map keeps a key's first place when its value is set again, so messages come in the order in
  // which they began, even if their pieces are mixed.
  return [...texts.values()];
}

/**
 * For a single `vi.waitFor`, whose own default of one second is too short for a real tool to start
 * and answer. It stays below the tests' limits of 120 and 240 seconds, so a wait that fails
 * reports its own expectation rather than a bare timeout.
 */
const PATIENCE = { timeout: 50_000 };
const DEFAULTS = { model: 'default', effort: null };

/**
 * Vitest runs these callbacks last registered first. A session opened after its model is therefore
 * ended while the model server still answers.
 */
async function modelWith(...steps: readonly ModelStep[]) {
  const model = await startModelServer(...steps);
  onTestFinished(() => model.close());
  return model;
}

/**
 * The end is registered before the start, so a session whose start fails is cleaned up too. A test
 * may also call `end()` itself, and it then runs a second time here.
 */
async function open(input: TrySession): Promise<TriedSession> {
  const session = await trySession(input);
  onTestFinished(() => session.end());
  await session.transport.start();
  return session;
}

/** Sends a prompt and waits for the end of its turn, or for whatever `until` waits for. */
async function turn(
  session: TriedSession,
  text: string,
  selection: Parameters<TriedSession['transport']['input']>[1] = DEFAULTS,
) {
  // Counted before the prompt goes out; counted afterwards, a quick turn could already be in the
  // number and `ended` would wait for one more.
  const before = payloads(session, 'turn-end').length;
  await session.transport.input(text, selection);
  return {
    // A function, so that the wait begins when the caller wants it: a turn that asks for
    // permission cannot end until the test has answered.
    ended: () => vi.waitFor(() => expect(payloads(session, 'turn-end').length).toBe(before + 1), PATIENCE),
  };
}

/**
 * A model step for each tool that makes it create a file, in that tool's own words. The `Exclude`
 * in the type makes a newly named tool an error here until it has its entry.
 */
const WRITES: Readonly<Record<Exclude<AgentToolName, 'zuzu'>, (cwd: string, name: string) => ModelStep>> = {
  claude: (cwd, name) => ({ tool: 'Write', input: { file_path: join(cwd, name), content: 'one\n' } }),
  // The name is relative, so the file lands wherever the command runs. `touch` leaves it empty,
  // unlike the other two, which write a line.
  codex: (_cwd, name) => ({ tool: 'exec_command', input: { cmd: `touch ${name}` } }),
  copilot: (cwd, name) => ({ tool: 'create', input: { path: join(cwd, name), file_text: 'one\n' } }),
};

it('declares operations and profiles that a manifest may have', () => {
  const manifest = {
    capabilities: ['exec', 'agent-orchestration'],
    nativeOperations: agentSessionOperations({ gateway: true }),
    nativeProfiles: agentSessionProfiles(),
  };
  // Both rules answer with null when they find nothing to object to.
  expect([pluginNativeOperationsIssue(manifest.nativeOperations), pluginNativeProfilesIssue(manifest)]).toEqual([
    null,
    null,
  ]);
});

describe.each(['claude', 'codex', 'copilot'] as const)('%s', (tool) => {
  it('answers, asks before it acts, is interrupted, goes on, and comes back where it was', async () => {
    const folder = makeProject();
    // The text comes in three pieces, to show that they are joined into one message.
    const model = await modelWith({ text: ['Hel', 'lo ', 'there'], usage: { input: 100, output: 20, cacheRead: 40 } });
    const session = await open({ tool, folder, modelUrl: model.url });
    await (await turn(session, 'hi')).ended();
    expect(said(session, 'user')).toEqual(['hi']);
    expect(said(session, 'assistant').join('')).toBe('Hello there');
    expect(payloads(session, 'usage')).toMatchObject([{ inputTokens: 100, outputTokens: 20, cacheReadTokens: 40 }]);
    // Kept for the second session below, which resumes by this id.
    const { sessionId } = payloads(session, 'session-identity')[0]!;

    const act = WRITES[tool];
    // Copilot ends its turn when it may not go on.
    model.next(act(session.cwd, 'denied.txt'), ...(tool === 'copilot' ? [] : [{ text: 'As you wish.' }]));
    const refused = await turn(session, 'write');
    await vi.waitFor(() => expect(payloads(session, 'permission-request')).toHaveLength(1), PATIENCE);
    const [first] = payloads(session, 'permission-request');
    expect(first!.argumentsText).toContain('denied.txt');
    // The first answer settles the request and comes back as given. A second answer to the same id
    // finds nothing open and gives null, even though it says something else.
    expect(await session.transport.permission(first!.requestId, 'deny')).toBe('deny');
    expect(await session.transport.permission(first!.requestId, 'once')).toBeNull();
    await refused.ended();
    expect(existsSync(join(session.cwd, 'denied.txt'))).toBe(false);

    model.next(act(session.cwd, 'note.txt'), { text: 'Done.' });
    const allowed = await turn(session, 'write again');
    // Two, since the refused request is still in the list; the new one is at index 1.
    await vi.waitFor(() => expect(payloads(session, 'permission-request')).toHaveLength(2), PATIENCE);
    const second = payloads(session, 'permission-request')[1]!;
    expect(second.requestId).not.toBe(first!.requestId);
    expect(await session.transport.permission(second.requestId, 'once')).toBe('once');
    await allowed.ended();
    // What the tool says of its own before that is a message apart.
    expect(said(session, 'assistant').at(-1)).toBe('Done.');
    // One result for each call, refused ones included, in the order in which the calls began. The
    // Set is there because a call may be told more than once: calls a, b, b must match results a,
    // b.
    expect(payloads(session, 'tool-result').map(({ callId }) => callId)).toEqual([
      ...new Set(payloads(session, 'tool-call').map(({ callId }) => callId)),
    ]);
    // The sandbox of the real Codex starts out read-only.
    if (tool !== 'codex') expect(readFileSync(join(session.cwd, 'note.txt'), 'utf8')).toBe('one\n');

    model.next({ endless: 'on and on ' });
    const endless = await turn(session, 'talk');
    // Waits for words of this turn, so that the interrupt meets a turn that is surely running.
    await vi.waitFor(() => expect(said(session, 'assistant').at(-1)).toContain('on and on'), PATIENCE);
    expect(await session.transport.interrupt()).toBe(true);
    await endless.ended();
    expect(payloads(session, 'turn-end').at(-1)).toMatchObject({ outcome: 'interrupted', awaitingInput: true });
    // The turn is over, so there is nothing left to interrupt.
    expect(await session.transport.interrupt()).toBe(false);

    model.next({ text: 'Still here.' });
    await (await turn(session, 'go on')).ended();
    expect(said(session, 'assistant').at(-1)).toContain('Still here.');
    expect([session.failures, session.degraded, session.state.exited]).toEqual([[], [], false]);
    // Numbers run from 1 without a gap or a repeat: three events must have 1, 2, 3.
    expect(session.events.map(({ seq }) => seq)).toEqual(session.events.map((_event, index) => index + 1));
    expect(JSON.stringify(session.events)).not.toMatch(/made-up-key/);
    await session.end();
    // Of the tool with all that it started. What Codex itself left behind may be dead and not yet buried.
    expect(session.pids.filter(posixProcessGroupExists)).toEqual([]);

    model.next({ text: 'Back again.', usage: { input: 7, output: 3 } });
    // The same folder gives the same home and project, where the tool finds what the first session
    // left.
    const resumed = await open({ tool, folder, modelUrl: model.url, resumeSessionId: sessionId });
    await (await turn(resumed, 'again')).ended();
    // The new session has an event list of its own. The earlier talk must not be told again, so
    // just the new turn is in it.
    expect([said(resumed, 'user'), said(resumed, 'assistant')]).toEqual([['again'], ['Back again.']]);
    expect(payloads(resumed, 'session-identity')).toEqual([{ sessionId }]);
    expect(payloads(resumed, 'usage')).toMatchObject([{ inputTokens: 7, outputTokens: 3, costUsd: null }]);

    const home = resumed.environment['HOME']!;
    const window = { since: 0, until: null };
    const usage = await readNativeSessionUsage({ providerId: tool, sessionId }, window, { home, cwd: resumed.cwd });
    expect(usage?.messages).toBeGreaterThan(4);
    // The two steps with a usage of their own bring 100 and 7 input tokens, so 507 is reached only
    // when other turns of the session are counted as well.
    expect(usage?.inputTokens).toBeGreaterThanOrEqual(507);
  }, 240_000);
});

it('answers a question of Claude, switches its model, effort and mode, and adds up its cost', async () => {
  const question = {
    question: 'Which colours?',
    header: 'Colours',
    multiSelect: true,
    options: [
      { label: 'Red', description: 'warm' },
      { label: 'Blue', description: 'cold' },
    ],
  };
  const model = await modelWith({ tool: 'AskUserQuestion', input: { questions: [question] } }, { text: 'Thank you.' });
  const session = await open({ tool: 'claude', folder: makeProject(), modelUrl: model.url });
  // Read without waiting: for Claude the catalogue has to be there once `start` has resolved.
  expect(session.state.permissions?.options.map(({ value }) => value)).toEqual(
    expect.arrayContaining(['default', 'acceptEdits', 'plan']),
  );
  const asked = await turn(session, 'ask me');
  await vi.waitFor(() => expect(payloads(session, 'question-request')).toHaveLength(1), PATIENCE);
  const request = payloads(session, 'question-request')[0]!;
  const { id: questionId, options } = request.questions[0]!;
  const selected = options.map(({ id }) => id);
  const answer = { requestId: request.requestId, answers: [{ questionId, selected, text: 'Green' }] };
  await session.transport.question(request.requestId, answer);
  // Unlike a second answer to a permission, which gives null, a second answer to a question
  // rejects.
  await expect(session.transport.question(request.requestId, answer)).rejects.toThrow('agent_question_request_missing');
  await asked.ended();
  // The chosen labels and then the free text, joined with commas; the answer itself held the
  // options' ids.
  expect(JSON.stringify(payloads(session, 'tool-result'))).toContain('Red, Blue, Green');

  model.next({ text: 'Switched.' });
  const selection = { model: 'sonnet', effort: 'low', permissionMode: 'acceptEdits' };
  await (await turn(session, 'switch', selection)).ended();
  expect(String(model.requests.at(-1)!.body['model'])).toMatch(/sonnet/);
  expect(session.state.permissions?.current).toBe('acceptEdits');
  model.next({ text: 'As before.' });
  // `DEFAULTS` names no permission mode, so going back from `acceptEdits` has to be said.
  await (await turn(session, 'back', { ...DEFAULTS, permissionMode: 'default' })).ended();
  expect(payloads(session, 'turn-end').map(({ outcome }) => outcome)).toEqual(['completed', 'completed', 'completed']);
  const costs = payloads(session, 'usage').map(({ costUsd }) => costUsd!);
  // A null cost fails too, since `null > 0` is false; the `!` above merely quiets the type
  // checker.
  expect(costs.every((cost) => cost > 0 && cost < 0.01)).toBe(true);
  expect(session.failures).toEqual([]);
}, 120_000);

it('gives Codex a picture and another permission profile', async () => {
  const model = await modelWith({ text: 'A dot.' });
  const base64 = Buffer.from('not really a picture').toString('base64');
  const session = await open({
    tool: 'codex',
    folder: makeProject(),
    modelUrl: model.url,
    ports: { attachments: { read: async () => [{ mediaType: 'image/png', base64 }] } },
  });
  await vi.waitFor(() => expect(session.state.permissions?.current).toBe(':read-only'), PATIENCE);
  // Describes the attachment, whose content comes from the `read` port above; 20 is the length in
  // bytes of that made-up text.
  const row = {
    blobId: `blob-${'0'.repeat(32)}`,
    digest: `sha256:${'0'.repeat(64)}`,
    bytes: 20,
    mediaType: 'image/png',
    displayName: null,
    slot: 'image',
    trust: 'user',
  } as const;
  // Goes past `turn`, which has no parameter for attachments, and so waits for the turn's end by
  // itself.
  await session.transport.input('look', { ...DEFAULTS, permissionMode: ':workspace' }, [row]);
  await vi.waitFor(() => expect(payloads(session, 'turn-end')).toHaveLength(1), PATIENCE);
  expect(payloads(session, 'opaque')).toContainEqual(expect.objectContaining({ text: 'Image attachment' }));
  expect(session.state.permissions?.current).toBe(':workspace');
  expect(session.state.models?.models.length).toBeGreaterThan(1);
}, 120_000);

it('has told all that Claude said when it is stopped, also the word that waited for its end', async () => {
  // The pause outlasts the 50 seconds of `PATIENCE`, so " more" cannot come while the test still
  // waits.
  const model = await modelWith({ text: ['Half an answer', ' more'], pauseMs: 60_000 });
  const session = await open({ tool: 'claude', folder: makeProject(), modelUrl: model.url });
  await turn(session, 'talk');
  // "answer" has arrived but is held back, as the next piece could still lengthen the word.
  await vi.waitFor(() => expect(said(session, 'assistant')).toEqual(['Half an ']), PATIENCE);
  await session.end();
  expect(said(session, 'assistant')).toEqual(['Half an answer']);
}, 120_000);

it.each(['claude', 'codex'] as const)(
  '%s without a valid login ends in a code',
  async (tool) => {
    // More than one, because a tool may repeat a request that was refused.
    const refusals = Array.from({ length: 12 }, (): ModelStep => ({ status: 401 }));
    const model = await modelWith(...refusals);
    const session = await open({ tool, folder: makeProject(), modelUrl: model.url });
    await (await turn(session, 'hi')).ended();
    await vi.waitFor(() => expect(session.failures).toEqual([`${tool}_authentication_failed`]), PATIENCE);
    expect(payloads(session, 'turn-end')).toMatchObject([{ outcome: 'failed', awaitingInput: false }]);
  },
  120_000,
);

it('lets Claude ask through the gateway of its attempt', async () => {
  const calls: string[] = [];
  const { createServer } = await import('node:http');
  // A small MCP server: it notes the method and authorization of each request and answers with
  // JSON-RPC in an event stream.
  const sidecar = createServer((request, response) => {
    let body = '';
    request.on('data', (chunk) => (body += chunk));
    request.on('end', () => {
      const { id, method } = JSON.parse(body);
      calls.push(`${method} ${request.headers.authorization}`);
      const server = {
        protocolVersion: '2025-06-18',
        capabilities: { tools: {} },
        serverInfo: { name: 's', version: '1' },
      };
      const result = method === 'initialize' ? server : method === 'tools/list' ? { tools: [] } : {};
      // A JSON-RPC notification has no id and expects no reply, so it is merely accepted with 202.
      if (id === undefined) return void response.writeHead(202).end();
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      response.end(`event: message\ndata: ${JSON.stringify({ jsonrpc: '2.0', id, result })}\n\n`);
    });
  });
  // Port 0 lets the system choose a free one, which can be read from `address()` once the server
  // listens.
  await new Promise<void>((resolve) => sidecar.listen(0, '127.0.0.1', resolve));
  // Connections left open would otherwise keep the server from closing.
  onTestFinished(() => void (sidecar.closeAllConnections(), sidecar.close()));
  const gateway: SessionGateway = {
    url: `http://127.0.0.1:${(sidecar.address() as { port: number }).port}/mcp`,
    assertCurrent() {},
    readToken: () => Buffer.from('the-token-of-the-attempt'),
    onRetired() {},
  };
  const folder = makeProject();
  // Starts without steps, because the write needs `session.cwd`, which is known once the session
  // is open.
  const model = await modelWith();
  const session = await open({ tool: 'claude', folder, modelUrl: model.url, gateway });
  model.next(WRITES.claude(session.cwd, 'note.txt'), { text: 'Done.' });
  const writing = await turn(session, 'write');
  await vi.waitFor(() => expect(payloads(session, 'permission-request')).toHaveLength(1), PATIENCE);
  const { requestId } = payloads(session, 'permission-request')[0]!;
  // The prefix tells that the question came through the gateway and not by Claude's usual way.
  expect(requestId).toMatch(/^mcp:/);
  expect(await session.transport.permission(requestId, 'session')).toBe('session');
  await writing.ended();
  expect(readFileSync(join(session.cwd, 'note.txt'), 'utf8')).toBe('one\n');
  // Shows that the token from `readToken` went out as a bearer token; the next line shows that it
  // stayed out of the events.
  expect(calls).toContain('tools/list Bearer the-token-of-the-attempt');
  expect(JSON.stringify(session.events)).not.toContain('the-token-of-the-attempt');
}, 120_000);
