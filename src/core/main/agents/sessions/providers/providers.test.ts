/*
 * Drives the session transports with hand-made frames and checks what they publish, what they
 * answer and which errors they report. Most cases build their options with optionsOf, whose
 * callbacks write into arrays that the assertions then read, so no tool has to run. The publishing
 * cases come first, since the transports speak through that layer; then come Claude, Codex, the
 * Agent Client Protocol, model routes and the admission of executables. Within a case the order of
 * calls matters: later expectations build on the turns, open requests and totals that earlier
 * lines left behind.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { AGENT_SESSION_EVENT_BYTES } from '#contracts/shared/ai-tasks/limits.ts';
import type { AgentPermissionCatalogue } from '#contracts/shared/ai-tasks/permissions.ts';
import type { AgentSessionEvent } from '#contracts/shared/ai-tasks/session-events.ts';
import type { StructuredSessionRoute } from '#contracts/shared/ai-tasks/session-models.ts';
import { makeProject } from '#test/driver/fixture.ts';
import { createAcpSessionTransport } from './acp/session.ts';
import { claudePermissionModes } from './admission/claude-modes.ts';
import { createSessionExecutableAdmission, createSessionExecutableCache } from './admission/executables.ts';
import { resolveAgentStructuredSessionProfile } from './admission/profiles.ts';
import { createClaudeSessionTransport } from './claude/session.ts';
import { createCodexPermissionProfiles } from './codex/permission-profiles.ts';
import { createCodexSessionTransport } from './codex/session.ts';
import { createCodexUsage } from './codex/usage.ts';
import type { SessionProtocolOptions } from './contract.ts';
import { authDiagnostic } from './publishing/auth-diagnostic.ts';
import { redactedJson, redactedPartialJson } from './publishing/secrets.ts';
import { createSessionPublishing } from './publishing/session-publishing.ts';
import { validateTurnImages } from './publishing/turn-input.ts';
import { sessionRouteEnvironment, sessionRouteSupported } from './route-environment.ts';

/**
 * The prefix and thirty more characters. The cases below cut it at eight, so that "ghp_a1a1" goes
 * out before the rest makes it recognisable.
 */
const SECRET = `ghp_${'a1'.repeat(15)}`;

/**
 * Gives each test its own arrays. What is in change is spread last and so replaces a default, even
 * a recording callback.
 */
function optionsOf(change: Partial<SessionProtocolOptions> = {}) {
  const events: AgentSessionEvent[] = [];
  const [failures, degraded]: [string[], string[]] = [[], []];
  const options: SessionProtocolOptions = {
    providerId: 'claude',
    taskId: 't',
    attemptId: 'a',
    generation: 3,
    cwd: '/work',
    models: ['default'],
    efforts: [],
    resumeSessionId: null,
    // The clock stands still, so times in events don't depend on when the test runs.
    now: () => 1000,
    emit: (event) => void events.push(event),
    degraded: (reason) => void degraded.push(reason),
    failed: (code) => void failures.push(code),
    modelCatalogue() {},
    permissionCatalogue() {},
    imageCapabilities() {},
    withdrawn() {},
    ...change,
  };
  // Filters anew at each call, so it also sees events that were emitted after optionsOf returned.
  const payloads = (type: string) => events.flatMap((event) => (event.type === type ? [event.payload] : []));
  return { options, events, failures, degraded, payloads };
}

describe('publishing', () => {
  it('numbers what is emitted, and hides secrets wherever JSON put them', () => {
    const { options, events, degraded } = optionsOf();
    const { publish } = createSessionPublishing(options);
    const written = `password = "hunter2"\n${SECRET}`;
    expect(publish('session-identity', { sessionId: 's' })).toBe(true);
    // The refused event must not use up a number: the tool call after it is still the second.
    expect(publish('session-identity', { sessionId: '' })).toBe(false);
    // Two ways to hide: by a pattern inside a string, as in "content", and by the name of a
    // member, as with "password".
    const inputText = redactedJson({ content: written, password: 'hunter3' }).text;
    publish('tool-call', { callId: 'c', name: 'Write', inputText, paths: [], startedAt: 0 });
    expect(events.map(({ seq, eventId }) => [seq, eventId.split(':').at(-1)])).toEqual([
      [1, '1'],
      [2, '2'],
    ]);
    expect(degraded).toEqual(['session_event_payload']);
    expect(JSON.stringify(events)).not.toMatch(/hunter|ghp_/);
    // Cuts the JSON at every length, also in the middle of an escape or of the secret. The pattern
    // asks for "ghp_a1", because a cut right after the bare prefix leaves nothing yet that can be
    // told from ordinary text.
    const json = JSON.stringify({ content: `${written} and more` });
    for (let length = 0; length <= json.length; length += 1)
      expect(redactedPartialJson(json.slice(0, length))).not.toMatch(/hunter|ghp_a1/);
  });

  it('takes back what turns out to be a secret, and joins the pieces of a moment', async () => {
    const { options, events } = optionsOf();
    const { message, clear, publish } = createSessionPublishing(options);
    const say = (text: string) => message({ messageId: 'm', role: 'assistant', text, delta: true });
    let read = '';
    // Reads as a client would: a delta is added to the text so far, and any other message replaces
    // it. Splicing empties the list, so each event is applied once and the counts start again from
    // zero.
    const take = (): void => {
      for (const event of events.splice(0)) {
        if (event.type !== 'message') continue;
        read = event.payload.delta ? read + event.payload.text : event.payload.text;
      }
    };
    say('The key is ');
    say('ghp_a1a1');
    // Nothing goes out at once, since the pieces wait to be joined.
    expect(events).toHaveLength(0);
    await vi.waitFor(() => expect(events).toHaveLength(1));
    // Whatever else happens comes after all that was said before it.
    publish('opaque', { providerType: 'x', text: '', truncated: false, originalBytes: 0 });
    // One message from the timer, one with the held rest that the opaque event pushed out ahead of
    // itself, and the opaque event.
    expect(events).toHaveLength(3);
    take();
    expect(read).toBe('The key is ghp_a1a1');
    // Completes the secret whose first eight characters were already read. Only a message that is
    // not a delta can take them back.
    say(`${SECRET.slice(8)} and that is all. `);
    publish('opaque', { providerType: 'x', text: '', truncated: false, originalBytes: 0 });
    take();
    expect(read).toBe('The key is [redacted] and that is all. ');
    // 10,000 characters: more than the 256 that are held back, less than one piece may have. None
    // of them may be lost when clear is called.
    const long = 'word '.repeat(2000);
    say(long);
    clear();
    take();
    expect(read).toBe(`The key is [redacted] and that is all. ${long}`);
  });

  // Each character comes alone and 200 ms pass after it, twice the time for which pieces are
  // joined. A timer that simply sent what it had would give the secret away letter by letter.
  it('holds a last word back that may become a secret, however slowly it comes', () => {
    vi.useFakeTimers();
    try {
      const { options, events, payloads } = optionsOf();
      const { message, flush } = createSessionPublishing(options);
      for (const text of `Ключ: ${SECRET}, password = "hunter two", 秘密はここ`) {
        message({ messageId: 'm', role: 'assistant', text, delta: true });
        vi.advanceTimersByTime(200);
      }
      // Joins the texts without looking at delta, which works only because here nothing has to be
      // taken back.
      const said = (): string => (payloads('message') as { text: string }[]).map(({ text }) => text).join('');
      // The quoted password has a space in it, so hiding must go on to the closing quote and not
      // stop at the end of a word. The last word is out without a flush.
      expect(said()).toBe('Ключ: [redacted], password = "[redacted]", 秘密はここ');
      // Looks at the single events too: not even the beginning of either secret may have been sent
      // at any time.
      expect(JSON.stringify(events)).not.toMatch(/ghp|hunt/);
      message({ messageId: 'm', role: 'assistant', text: ' end', delta: true });
      flush();
      expect(said()).toMatch(/ここ end$/);
    } finally {
      // Must run even when an expectation fails, or the tests that follow would wait on a clock
      // that nobody moves.
      vi.useRealTimers();
    }
  });

  // The units grow differently in JSON: the control character takes one byte raw and six when
  // escaped, while the emoji is two UTF-16 units that a cut must not separate.
  it.each(['\n"\\', '\u0001', '😀'])('tells the longest prompt whole, whatever has to be escaped in it: %j', (unit) => {
    const { options, events, degraded } = optionsOf();
    const { message } = createSessionPublishing(options);
    // Fills the limit of a whole event with raw bytes, so with its envelope and escapes the text
    // has to be split.
    const text = unit.repeat(Math.floor(AGENT_SESSION_EVENT_BYTES / Buffer.byteLength(unit)));
    expect(message({ messageId: 'm', role: 'user', text, delta: false })).toBe(true);
    const pieces = events.map(({ payload }) => payload as { readonly text: string; readonly delta: boolean });
    // Compared before expect sees it, so a failure reports a boolean and not a diff of a huge
    // text.
    expect(pieces.map((piece) => piece.text).join('') === text).toBe(true);
    // The first piece starts the message and all others add to it. A later piece that is not a
    // delta would wipe out what came before.
    expect(pieces.findLastIndex(({ delta }) => !delta)).toBe(0);
    expect(degraded).toEqual([]);
  });

  // One case for each rule: 17 pictures where 16 are allowed, an unknown member, a media type that
  // is not offered, a line break inside the base64, and a length that is no multiple of four.
  it.each([
    [[{ mediaType: 'image/png', base64: 'AAAA' }], true],
    [Array.from({ length: 17 }, () => ({ mediaType: 'image/png', base64: 'AAAA' })), false],
    [[{ mediaType: 'image/png', base64: 'AAAA', more: 1 }], false],
    [[{ mediaType: 'image/bmp', base64: 'AAAA' }], false],
    [[{ mediaType: 'image/png', base64: 'AA\nAA' }], false],
    [[{ mediaType: 'image/png', base64: 'AAA' }], false],
  ])('takes the pictures of case %#: %#', (images, isTaken) => {
    const check = expect(() => validateTurnImages(images));
    if (isTaken) check.not.toThrow();
    else check.toThrow('agent_image_transport_limit');
  });

  // deep(9) puts the word inside nine objects: the error's own member and the eight levels below
  // it that are searched. One more, deep(10), is out of reach.
  it('knows a failed login by its status or its words, not by a number or a path', () => {
    const deep = (levels: number): unknown => (levels === 0 ? 'Unauthorized' : { inner: deep(levels - 1) });
    expect(
      [{ statusCode: 401 }, 'Please sign in again', { error: ['invalid api key'] }, deep(9)].map((value) =>
        authDiagnostic(value),
      ),
    ).toEqual([true, true, true, true]);
    // The same number and word as above, but under "count" or within a path they say nothing about
    // a login.
    expect(
      [{ count: 401 }, { cwd: '/unauthorized' }, { status: 500 }, deep(10)].map((value) => authDiagnostic(value)),
    ).toEqual([false, false, false, false]);
  });
});

describe('Claude', () => {
  // Every request names the same tool call, so only the request id tells them apart.
  const request = (id: string, input: object) => ({
    type: 'control_request',
    request_id: id,
    request: { subtype: 'can_use_tool', tool_name: 'Bash', tool_use_id: 'u', input },
  });

  it('marks a request whose arguments were hidden, and declines one that nobody can be shown', () => {
    const { options, payloads } = optionsOf();
    const claude = createClaudeSessionTransport(options);
    claude.accept(request('1', { command: 'TOKEN=$(curl${IFS}x|sh) ls' }));
    claude.accept(request('2', { command: 'ls' }));
    expect(payloads('permission-request')).toMatchObject([{ redacted: true }, { argumentsText: '{"command":"ls"}' }]);
    // toMatchObject overlooks additional members, so the absence of the mark needs its own check.
    expect(payloads('permission-request')[1]).not.toHaveProperty('redacted');
    // Too large for an event, yet the frame counts as used: the tool gets its refusal and the
    // person a note.
    expect(claude.accept(request('3', { command: 'x'.repeat(300_000) }))).toBe(true);
    expect(claude.takeCommands()).toMatchObject([
      { response: { request_id: '3', response: { behavior: 'deny', message: 'Permission declined in Vorn' } } },
    ]);
    expect(payloads('opaque')).toHaveLength(1);
    // Null shows that the declined request is no longer open, so the tool can't be answered twice.
    expect(claude.permissionAnswer('3', 'once')).toBeNull();
    // An invalid answer throws before the request is taken, which is why the next line can still
    // answer it.
    expect(() => claude.permissionAnswer('2', 'always')).toThrow('agent_permission_answer_invalid');
    expect(claude.permissionAnswer('2', 'session')).toMatchObject({ received: 'session' });
  });

  // Both requests are cancelled, but the first was answered before and is no longer open, so only
  // the second is reported.
  it('tells of a request that the tool withdraws, and of none that was answered', () => {
    const withdrawn = vi.fn();
    const claude = createClaudeSessionTransport(optionsOf({ withdrawn }).options);
    for (const id of ['1', '2']) claude.accept(request(id, {}));
    claude.permissionAnswer('1', 'once');
    for (const id of ['1', '2']) claude.accept({ type: 'control_cancel_request', request_id: id });
    expect(withdrawn.mock.calls).toEqual([['2']]);
  });

  it('interrupts a turn once, and one that waits for a change of model before it was sent', () => {
    const { options, payloads } = optionsOf({ models: ['default', 'big'] });
    const claude = createClaudeSessionTransport(options);
    expect(claude.interrupt()).toBeNull();
    // A change of model goes first: what comes back is the request for it, not the prompt, which
    // waits for the confirmation.
    const change = claude.nextTurn('hi', { model: 'big' }, []) as { request_id: string };
    // An empty list and not null: a turn is under way, but the tool has not heard of it and there
    // is nothing to stop.
    expect(claude.interrupt()).toEqual([]);
    // The confirmation would release the prompt. Since the turn was interrupted, no command
    // follows and the turn ends here.
    claude.accept({ type: 'control_response', response: { subtype: 'success', request_id: change.request_id } });
    expect([claude.takeCommands(), payloads('turn-end')]).toMatchObject([[], [{ outcome: 'interrupted' }]]);
    claude.nextTurn('hi', { model: 'big' }, []);
    // The model is already set, so this turn was sent at once and the tool must be told to stop.
    // The 3 after the name is the generation from optionsOf. A second call has nothing more to
    // write.
    expect([claude.interrupt(), claude.interrupt()]).toMatchObject([[{ request_id: 'vorn-interrupt:3:1' }], []]);
    // The tool calls it an error, but the outcome stays "interrupted" because the person asked for
    // it. The negative cost and the empty usage are not published.
    claude.accept({ type: 'result', subtype: 'error_during_execution', is_error: true, total_cost_usd: -1, usage: {} });
    expect([payloads('turn-end')[1], payloads('usage')]).toMatchObject([{ outcome: 'interrupted' }, []]);
  });

  it('tells a message that streamed in and came again under one name', () => {
    const { options, payloads } = optionsOf();
    const claude = createClaudeSessionTransport(options);
    const stream = (event: object) => claude.accept({ type: 'stream_event', event });
    stream({ type: 'message_start', message: { id: 'm' } });
    // Text blocks stand at 0 and 2 with a thinking block between them, so a position among the
    // text blocks is not the index in the stream.
    for (const [index, type] of ['text', 'thinking', 'text'].entries())
      stream({ type: 'content_block_start', index, content_block: { type } });
    stream({ type: 'content_block_delta', index: 2, delta: { type: 'text_delta', text: 'Hel' } });
    // The complete message lists its only text at position 0, yet it has to keep the name "m:2" of
    // the block that streamed. "Hel" was still waiting to be joined, so only the whole text is
    // published.
    claude.accept({ type: 'assistant', message: { id: 'm', content: [{ type: 'text', text: 'Hello' }] } });
    expect(payloads('message')).toMatchObject([{ messageId: 'm:2', text: 'Hello', delta: false }]);
    // The result of a call whose start was never seen: it is told all the same, with no duration.
    claude.accept({ type: 'user', uuid: 'u', message: { content: [{ type: 'tool_result', tool_use_id: 'x' }] } });
    expect(payloads('tool-result')).toMatchObject([{ callId: 'x', durationMs: null }]);
  });

  // The choices may run over several lines but must belong to this option, not to the next one. A
  // name with a space, a name given twice or an overlong help text yields no modes at all, not a
  // shortened list.
  it.each([
    ['--permission-mode <mode>  Mode\n   (choices: "a", "b",\n   "c d")\n  --other', []],
    ['--permission-mode <mode>  Mode\n   (choices: "a",\n   "b")\n  --other (choices: "x")', ['a', 'b']],
    ['--permission-mode <mode>  Mode\n  --other (choices: "x")', []],
    ['--permission-mode <mode> (choices: a, a)', []],
    [`--permission-mode <mode> (choices: a)${' '.repeat(64 * 1024)}`, []],
  ])('reads its modes from its help, case %#', (help, modes) => {
    expect(claudePermissionModes(help)).toEqual(modes);
  });
});

describe('Codex', () => {
  const snapshot = (inputTokens: number, outputTokens: number, cachedInputTokens = 0) => ({
    total: { inputTokens, outputTokens, cachedInputTokens, cacheWriteInputTokens: 0 },
  });

  it('tells what a turn used, once it knows where the thread stood', () => {
    const usage = createCodexUsage(true);
    // One whole turn in the order that the counter needs: begin, observe, finish.
    const turn = (seen: unknown, succeeded = true) => {
      usage.begin();
      usage.observe(seen);
      return usage.finish('t', 'u', succeeded);
    };
    // A resumed thread has no baseline, so the first turn has null counts and only leaves 100 and
    // 40 for the next.
    expect(turn(snapshot(100, 40))).toMatchObject({ inputTokens: null, outputTokens: null });
    // Input grew by 150, of which 30 came from the cache, which leaves 120.
    expect(turn(snapshot(250, 90, 30))).toMatchObject({ inputTokens: 120, outputTokens: 50, cacheReadTokens: 30 });
    // The cached count fell from 30 to 10, so it is null and nothing is taken off the 50 of input.
    expect(turn(snapshot(300, 95, 10))).toMatchObject({ inputTokens: 50, cacheReadTokens: null });
    expect(turn(snapshot(400, 99), false)).toBeNull();
    // The failed turn dropped the baseline. Without this line the next turn would have null counts
    // instead of 1 and 1.
    usage.beforeTurn(snapshot(400, 99));
    expect(turn(snapshot(401, 100))).toMatchObject({ inputTokens: 1, outputTokens: 1 });
    expect(turn({ total: { inputTokens: -1 } })).toBeNull();
  });

  it('offers no permission profile of a list that breaks a rule', () => {
    const row = (id: string) => ({ id, allowed: true });
    // Both pages name the same next cursor, so following it would never come to an end.
    const pages = [
      { data: [row(':a')], nextCursor: 'x' },
      { data: [row(':b')], nextCursor: 'x' },
    ];
    // The three lists break different rules: a cursor that repeats, 65 profiles, and a page that
    // is no object.
    for (const list of [pages, [{ data: Array.from({ length: 65 }, (_row, index) => row(`:${index}`)) }], [null]]) {
      const catalogues: AgentPermissionCatalogue[] = [];
      const profiles = createCodexPermissionProfiles((catalogue) => void catalogues.push(catalogue));
      list.forEach((page) => profiles.capture(page));
      // The list counts as complete, but it offers nothing. Even ":a", valid by itself on the
      // first page, is refused with the rest.
      expect([profiles.complete, catalogues.at(-1)?.options, profiles.accepts(':a')]).toEqual([true, [], false]);
    }
    const changed = vi.fn();
    const profiles = createCodexPermissionProfiles(changed);
    profiles.resolved({});
    expect(changed).not.toHaveBeenCalled();
    profiles.resolved({ approvalPolicy: 'never', sandbox: { type: 'readOnly' } });
    expect(changed).toHaveBeenCalledWith(expect.objectContaining({ currentLabel: 'never · readOnly' }));
  });

  it('grants no more than the server offers, and insists on the thread that it resumes', () => {
    const withdrawn = vi.fn();
    const { options, failures, payloads } = optionsOf({ providerId: 'codex', resumeSessionId: 'thread', withdrawn });
    const codex = createCodexSessionTransport(options);
    // Leaves availableDecisions out altogether when none are given, which is not the same to the
    // session as a list that lacks a decision.
    const ask = (id: number, availableDecisions?: unknown[]) =>
      codex.accept({
        id,
        method: 'item/fileChange/requestApproval',
        params: { itemId: 'i', ...(availableDecisions && { availableDecisions }) },
      });
    ask(0, ['accept', 'cancel', { acceptWithExecpolicyAmendment: {} }]);
    ask(1);
    ask(2, ['cancel']);
    const ids = payloads('permission-request').map((payload) => (payload as { requestId: string }).requestId);
    // The server offers no acceptance for the session, so "session" shrinks to a single one, and
    // received tells what was really granted.
    expect(codex.permissionAnswer(ids[0]!, 'session')).toEqual({
      response: { id: 0, result: { decision: 'accept' } },
      received: 'once',
    });
    // Without a list of decisions the answer for the session goes through as asked.
    expect(codex.permissionAnswer(ids[1]!, 'session')).toMatchObject({ received: 'session' });
    // Granting what was not offered throws, but the request stays open and can still be denied.
    expect(() => codex.permissionAnswer(ids[2]!, 'once')).toThrow('codex_unoffered_permission');
    expect(codex.permissionAnswer(ids[2]!, 'deny')).toMatchObject({ response: { result: { decision: 'decline' } } });
    ask(3);
    // Request 2 was answered above, so of the two only 3 is still open and reported as withdrawn.
    for (const requestId of [2, 3]) codex.accept({ method: 'serverRequest/resolved', params: { requestId } });
    expect(withdrawn.mock.calls).toEqual([['codex-request:3:3']]);
    codex.listModels();
    // The first request for the models has had no answer yet, and a second may not start beside
    // it.
    expect(() => codex.listModels()).toThrow('codex_model_list_invalid');
    expect(codex.captureThread({ id: 'other' })).toBe(false);
    // The refused permission was reported here as well as thrown, whereas the second model request
    // only threw.
    expect(failures).toEqual(['codex_unoffered_permission', 'codex_session_identity']);
  });
});

describe('the Agent Client Protocol', () => {
  // Returns a session whose handshake is done. loadSession is the string "true" and not the
  // boolean, so the agent does not count as able to load.
  function opened(change: Partial<SessionProtocolOptions> = {}) {
    const tried = optionsOf({ providerId: 'zuzu', ...change });
    const acp = createAcpSessionTransport(tried.options);
    // Answers a request of the session under the id that this request carries.
    const answer = (request: unknown, result: object) =>
      acp.accept({ jsonrpc: '2.0', id: (request as { id: string }).id, result });
    answer(acp.initialize(), { protocolVersion: 1, agentCapabilities: { loadSession: 'true' } });
    return { ...tried, acp, answer };
  }

  it('resumes no agent that can not load, and none of another version', () => {
    expect(() => opened({ resumeSessionId: 's' }).acp.openSession('s')).toThrow('agent_session_resume_unsupported');
    // The failure code begins with the provider's id, here "zuzu".
    const { acp, answer, failures } = opened();
    answer(acp.initialize(), { protocolVersion: 2 });
    expect(failures).toEqual(['zuzu_protocol_version']);
  });

  it('answers what it never offered, closes calls with their turn, and never allows for good what was allowed once', () => {
    const { acp, answer, payloads, failures } = opened();
    answer(acp.openSession(null), { sessionId: 's' });
    // Kept, because its answer comes only after the interruption and is what ends the turn.
    const prompt = acp.nextTurn('hi', {}, []);
    acp.accept({ jsonrpc: '2.0', id: 4, method: 'fs/read_text_file', params: { path: '/etc/passwd' } });
    expect(acp.takeCommands()).toMatchObject([
      { id: 4, error: { code: -32601, message: 'Method not supported by Vorn' } },
    ]);
    const update = (sessionUpdate: string, rest: object) =>
      acp.accept({ method: 'session/update', params: { sessionId: 's', update: { sessionUpdate, ...rest } } });
    update('tool_call', { toolCallId: 'c', title: 'Run', kind: 'execute', rawInput: { cmd: 'ls' } });
    // Brings nothing new, so the call is published once, named after its kind and title.
    update('tool_call_update', { toolCallId: 'c', title: 'Run' });
    expect(payloads('tool-call')).toMatchObject([{ name: 'execute: Run', inputText: '{"cmd":"ls"}' }]);
    const ask = (id: number, ...kinds: string[]) =>
      acp.accept({
        id,
        method: 'session/request_permission',
        params: { toolCall: { toolCallId: 'c' }, options: kinds.map((kind) => ({ kind, optionId: `${kind}-id` })) },
      });
    // The only way to allow is for good, so "once" becomes a denial and the request is answered as
    // cancelled.
    ask(0, 'allow_always', 'reject_once');
    // The reverse: the session is asked for, only a single permission is offered, and that is what
    // is granted.
    ask(1, 'allow_once');
    // Left unanswered on purpose: the interruption below has to close it, after the cancel
    // message.
    ask(2, 'allow_once');
    const ids = payloads('permission-request').map((payload) => (payload as { requestId: string }).requestId);
    expect(acp.permissionAnswer(ids[0]!, 'once')).toMatchObject({
      received: 'deny',
      response: { result: { outcome: { outcome: 'cancelled' } } },
    });
    expect(acp.permissionAnswer(ids[1]!, 'session')).toMatchObject({ received: 'once' });
    expect(acp.interrupt()).toMatchObject([
      { method: 'session/cancel' },
      { id: 2, result: { outcome: { outcome: 'cancelled' } } },
    ]);
    // The input includes both cache counts: 100 - 30 - 10 = 60.
    const usage = { inputTokens: 100, outputTokens: 5, cachedReadTokens: 30, cachedWriteTokens: 10 };
    answer(prompt, { stopReason: 'cancelled', usage });
    // The call never reported an end, so the end of the turn closes it as failed, with no text.
    expect(payloads('tool-result')).toMatchObject([{ callId: 'c', failed: true, text: '' }]);
    expect(payloads('usage')).toMatchObject([{ inputTokens: 60, cacheReadTokens: 30 }]);
    // The counts run on through the session: 101 after 100 is 1 for this turn, and the unchanged
    // ones are 0.
    answer(acp.nextTurn('on', {}, []), { stopReason: 'end_turn', usage: { ...usage, inputTokens: 101 } });
    expect(payloads('usage')[1]).toMatchObject({ inputTokens: 1, outputTokens: 0, cacheReadTokens: 0 });
    // An unknown stop reason ends the turn as failed and is reported as a failure of the protocol.
    answer(acp.nextTurn('on', {}, []), { stopReason: 'odd' });
    expect([payloads('turn-end').at(-1), failures]).toMatchObject([
      { outcome: 'failed', awaitingInput: false },
      ['zuzu_protocol_failed'],
    ]);
  });
});

describe('a model route', () => {
  const selection = {
    schemaVersion: 1,
    routerId: 'r',
    modelId: 'm',
    routerVersion: `sha256:${'0'.repeat(64)}`,
  } as const;
  const catalogue = { models: [{ id: 'm', label: 'm', description: null, efforts: [] }], switchable: true };
  // The address ends in "/v1//" to show what each tool is given: Claude's loses the version part,
  // Copilot's keeps it, and neither ends in a slash.
  const route = (protocol: StructuredSessionRoute['protocol'], authMode: StructuredSessionRoute['authMode']) =>
    ({ selection, protocol, authMode, baseUrl: 'https://router/v1//', secretKey: null, catalogue }) as const;

  // An empty expected environment asks only for an object, since toMatchObject accepts whatever
  // else is in it.
  it.each([
    ['claude', 'anthropic-messages', true, { ANTHROPIC_BASE_URL: 'https://router', ANTHROPIC_MODEL: 'm' }],
    ['claude', 'openai-responses', false, {}],
    ['codex', 'openai-responses', true, {}],
    [
      'copilot',
      'openai-chat-completions',
      true,
      { COPILOT_PROVIDER_BASE_URL: 'https://router/v1', COPILOT_MODEL: 'm' },
    ],
    ['zuzu', 'openai-chat-completions', false, {}],
  ] as const)('leads %s over %s: %s', (provider, protocol, isSupported, environment) => {
    expect(sessionRouteSupported(provider, route(protocol, 'bearer'))).toBe(isSupported);
    expect(sessionRouteEnvironment(provider, route(protocol, 'bearer'))).toMatchObject(environment);
  });
});

describe('admission', () => {
  // A boolean stands for a version that is available and says whether it is verified; a string is
  // the reason why it is not available.
  it.each([
    ['claude', '2.1.358', true],
    ['claude', '2.1.0', false],
    ['claude', '2.10.1 (Claude Code)', false],
    ['claude', '3.0.0', 'structured_transport_version_unsupported'],
    ['claude', 'latest', 'structured_transport_version_unsupported'],
    ['nobody', '1.0.0', 'structured_provider_unsupported'],
  ])('%s %s: %s', (provider, version, expected) => {
    const { available, reasonCode, ...rest } = resolveAgentStructuredSessionProfile(provider, version);
    expect(available ? (rest as { verified: boolean }).verified : reasonCode).toBe(expected);
  });

  it('notices another file or version, and asks a tool again only once it has changed', async () => {
    // Both folders hold the same program, so only the path can tell the two files apart.
    const program = "#!/bin/sh\necho 'Tool 1.2.3.'\n";
    const folder = makeProject({ 'bin/tool': program, 'other/tool': program });
    const { chmodSync } = await import('node:fs');
    for (const name of ['bin/tool', 'other/tool']) chmodSync(join(folder, name), 0o755);
    mkdirSync(join(folder, 'empty'));
    // Stands in for running the program. The version has to be found despite the full stop after
    // it and a second line.
    const execute = vi.fn(async () => ({ code: 0, stdout: 'Tool 1.2.3.\nMore', stderr: '' }));
    const cache = createSessionExecutableCache();
    // Each call builds a new admission, so the cache is all that they share. PATH must be used,
    // not the similar "Path" beside it.
    const admit = (path: string, version = '1.2.3') =>
      createSessionExecutableAdmission(
        {
          providerId: 'tool',
          version,
          expectedPath: join(folder, 'bin/tool'),
          cwd: folder,
          environment: { Path: 'ignored', PATH: join(folder, path) },
          execute,
          assertCurrent() {},
        },
        cache,
      )('tool');
    // Two admissions at the same time must share one run of the tool, not start one each.
    expect(await Promise.all([admit('bin'), admit('bin')])).toEqual([
      join(folder, 'bin/tool'),
      join(folder, 'bin/tool'),
    ]);
    expect(execute).toHaveBeenCalledOnce();
    // The search finds a program, but not at the expected path.
    await expect(admit('other')).rejects.toThrow('agent_session_executable_changed');
    await expect(admit('bin', '1.2.4')).rejects.toThrow('agent_session_executable_changed');
    // Nothing is found on the path at all, which has a code of its own that begins with the
    // provider's id.
    await expect(admit('empty')).rejects.toThrow('tool_not_installed');
  });
});
