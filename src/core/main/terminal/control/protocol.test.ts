import { describe, expect, it } from 'vitest';
import { TerminalControlAttachBuffer } from './attach-buffer.ts';
import { TerminalControlBarrierFilter } from './barrier-filter.ts';
import { TerminalControlSession } from './control-session.ts';
import { encodeTerminalControlFrame, framed, TerminalControlFrameDecoder } from './frames.ts';
import { MAX_COMMAND_CHARS, MAX_TERMINAL_CONTROL_FRAME_BYTES } from './limits.ts';
import { parseHello, parsePayload } from './messages.ts';
import { BARRIER_KINDS, barrierMarker, type ControlKind, TERMINAL_CONTROL_FEATURES } from './protocol.ts';

const sessionId = 's'.repeat(22);
const capability = 'k'.repeat(43);
const commandId = 'c'.repeat(22);
const hello = { protocols: [2, 1], shell: 'bash', features: ['location', 'history-decision'], capability };
const token = (number: number): string => String(number).padStart(22, 't');

describe('frames', () => {
  it('are read however they are cut, up to the longest command', () => {
    const values = [{ a: 'ё' }, 7, { commandId, command: '\u0001'.repeat(MAX_COMMAND_CHARS) }];
    const bytes = Buffer.concat([...values.map(encodeTerminalControlFrame), framed(Buffer.from('\uFEFF[]'))]);
    for (const size of [1, 3, 1000, bytes.length]) {
      const decoder = new TerminalControlFrameDecoder();
      const read: unknown[] = [];
      for (let at = 0; at < bytes.length; at += size) read.push(...decoder.push(bytes.subarray(at, at + size)));
      decoder.end();
      expect(read).toEqual([...values, []]);
    }
  });

  it.each([
    ['invalid_length', Buffer.alloc(4)],
    ['frame_too_large', framed(Buffer.alloc(MAX_TERMINAL_CONTROL_FRAME_BYTES + 1)).subarray(0, 4)],
    ['invalid_utf8', framed(Buffer.from([0x22, 0xd1, 0x22]))],
    ['invalid_json', framed(Buffer.alloc(MAX_TERMINAL_CONTROL_FRAME_BYTES))],
    ['truncated_frame', Buffer.alloc(3)],
    ['truncated_frame', framed(Buffer.from('{}')).subarray(0, 4)],
  ])('end for good with %s', (code, bytes) => {
    const decoder = new TerminalControlFrameDecoder();
    expect(() => [decoder.push(bytes), decoder.end()]).toThrow(code);
    expect(() => decoder.push(Buffer.alloc(0))).toThrow('decoder_failed');
  });
});

describe('messages', () => {
  it.each<[ControlKind, object, boolean]>([
    ['prompt.started', { more: 1 }, false],
    ['input.snapshot', { value: 'ab', cursor: 2 }, true],
    ['input.snapshot', { value: 'ab', cursor: 3 }, false],
    ['location.changed', { scheme: 'file', authority: '', path: '/' }, true],
    ['location.changed', { scheme: 'file', authority: '', path: '' }, false],
    ['command.finished', { commandId, exit: { kind: 'pty_exit', code: null } }, true],
    ['command.finished', { commandId, exit: { kind: 'code', code: null } }, false],
    ['command.finished', { commandId, exit: { kind: 'signal', signal: 'SIGINT', code: 2 } }, false],
    ['features.changed', { features: ['location', 'location'] }, false],
    ['features.changed', { features: ['telepathy'] }, false],
  ])('%s with %j is well formed: %s', (kind, payload, isSound) => {
    expect(parsePayload(kind, payload)).toEqual(isSound ? payload : null);
  });

  it.each([
    { protocols: [] },
    { protocols: [1, 1] },
    { protocols: [0] },
    { shell: 's'.repeat(65) },
    { capability: 'short' },
    { more: null },
  ])('a hello with %j is not', (change) => expect(parseHello({ ...hello, ...change })).toBeNull());
});

describe('a session', () => {
  type Step = readonly [kind: ControlKind, payload?: object, change?: object];
  const PROMPT: Step[] = [['prompt.started'], ['prompt.ready']];
  const ACCEPTED: Step[] = [...PROMPT, ['command.accepted', { commandId, command: 'ls' }]];
  const decision: Step = ['history.decision', { commandId, decision: 'persist', reason: 'default' }];
  const started: Step = ['command.started', { commandId }];
  const finished: Step = ['command.finished', { commandId, exit: { kind: 'code', code: 0 } }];
  const location: Step = ['location.changed', { scheme: 'file', authority: '', path: '/' }];

  function greeted(): TerminalControlSession {
    const session = new TerminalControlSession(sessionId, capability);
    session.begin();
    session.acceptHello(hello);
    return session;
  }

  function send(session: TerminalControlSession, ...[kind, payload = {}, change]: Step): string {
    const sequence = session.nextSequence;
    const barrier = BARRIER_KINDS.has(kind) ? token(sequence) : undefined;
    const frame: unknown = JSON.parse(
      JSON.stringify({ protocol: 1, sessionId, sequence, kind, payload, barrier, ...change }),
    );
    session.acceptFrame(frame);
    return token(sequence);
  }

  it.each<[string | null, string, Step[]]>([
    [null, 'a whole command', [location, ...ACCEPTED, decision, started, finished, ...PROMPT, ...PROMPT]],
    [null, 'no decision once that feature is dropped', [['features.changed', { features: [] }], ...ACCEPTED, started]],
    ['invalid_transition', 'a start without a decision', [...ACCEPTED, started]],
    ['invalid_transition', 'two decisions', [...ACCEPTED, decision, decision]],
    ['invalid_transition', 'a prompt under a command', [...ACCEPTED, decision, started, ['prompt.started']]],
    [
      'invalid_transition',
      'the start of another command',
      [...ACCEPTED, decision, ['command.started', { commandId: sessionId }]],
    ],
    ['invalid_transition', 'a prompt that is ready twice', [...PROMPT, ['prompt.ready']]],
    ['wrong_protocol', 'another version', [['prompt.started', {}, { protocol: 2 }]]],
    ['wrong_session', 'another session', [['prompt.started', {}, { sessionId: commandId }]]],
    ['unexpected_sequence', 'a gap', [['prompt.started', {}, { sequence: 2 }]]],
    ['invalid_frame', 'a sequence that is none', [['prompt.started', {}, { sequence: '1' }]]],
    ['invalid_frame', 'no payload', [['prompt.started', {}, { payload: undefined }]]],
    ['feature_not_negotiated', 'a feature not offered', [...PROMPT, ['input.snapshot', { value: '', cursor: 0 }]]],
    [
      'feature_not_negotiated',
      'a feature added later',
      [['features.changed', { features: TERMINAL_CONTROL_FEATURES }]],
    ],
    ['missing_barrier', 'no barrier', [['prompt.started', {}, { barrier: undefined }]]],
    ['unexpected_barrier', 'a needless barrier', [[location[0], location[1]!, { barrier: token(9) }]]],
    ['unexpected_barrier', 'a used token', [['prompt.started'], ['prompt.ready', {}, { barrier: token(1) }]]],
    ['pending_barrier', 'a frame before the marker', [['prompt.started', {}, { barrier: token(9) }], location]],
  ])('ends with %s after %s', (code, _what, steps) => {
    const session = greeted();
    for (const step of steps) session.acceptBarrier(send(session, ...step));
    expect(session.failureCode).toBe(code);
  });

  it('applies an event only at its own marker, once, and never after a failure', () => {
    const session = greeted();
    const barrier = send(session, 'prompt.started');
    const statuses = [token(8), barrier, barrier].map((each) => session.acceptBarrier(each).status);
    expect([statuses, session.phase]).toEqual([['ordinary', 'applied', 'ordinary'], 'prompting']);
    const late = send(session, 'prompt.ready');
    session.fail('barrier_timeout');
    session.close();
    expect([session.canAcceptBarrier(late), session.state]).toEqual([false, 'failed']);
  });

  it.each([
    ['authentication_failed', { capability: 'x'.repeat(43) }],
    ['unsupported_protocol', { protocols: [2] }],
    ['invalid_hello', { shell: '' }],
  ])('takes no second hello after %s', (code, change) => {
    const session = new TerminalControlSession(sessionId, capability);
    session.begin();
    expect([session.acceptHello({ ...hello, ...change }), session.acceptHello(hello)]).toEqual([
      { ok: false, code },
      { ok: false, code },
    ]);
  });

  it('welcomes with the offered features that it serves', () => {
    const session = new TerminalControlSession(sessionId, capability, ['history-decision', 'location']);
    session.begin();
    const features = ['telepathy', 'location', 'input-snapshot', 'history-decision'];
    expect(session.acceptHello({ ...hello, features })).toMatchObject({
      welcome: { features: ['location', 'history-decision'] },
    });
  });
});

it('removes the marker that an event waits for, at its place, wherever the output is cut', () => {
  const [real, forged] = [barrierMarker(token(1)), barrierMarker(token(2))];
  const text = `a${forged}b${real.slice(0, 12)}${real}c${real}\u001B]7`;
  for (let cut = 0; cut <= text.length; cut++) {
    let seen = '';
    const canAccept = (each: string): boolean => each === token(1) && !seen.includes('|');
    const filter = new TerminalControlBarrierFilter({
      canAccept,
      accept: () => (seen += '|') !== '',
      beforeBarrier: (before) => (seen += before),
    });
    for (const chunk of [text.slice(0, cut), text.slice(cut)]) {
      const rest = filter.push(chunk);
      seen += rest;
    }
    expect(seen + filter.flush()).toBe(text.replace(real, '|'));
  }
});

it('keeps events in order and within a bound until their listener is there', () => {
  const buffer = new TerminalControlAttachBuffer<number>(2);
  expect([1, 2, 3].map((event) => buffer.push(event))).toEqual([true, true, false]);
  const heard: number[] = [];
  buffer.attach((event) => heard.push(event) === 1 && buffer.push(4));
  buffer.push(5);
  expect(heard).toEqual([1, 2, 4, 5]);
  expect(() => buffer.attach(() => {})).toThrow('already has a listener');
});
