/*
 * Covers how an event is normalized, how questions are asked and answered, and what a permission
 * catalogue accepts. Small builders give valid values, and each case then changes the part it is
 * about. Normalizing can end in four ways: the same object, an opaque event that holds text, a
 * shortened event, or a reason why the event was not kept.
 */
import { expect, test } from 'vitest';
import { inspectAiTaskGraph } from './graph.ts';
import { AGENT_SESSION_EVENT_BYTES } from './limits.ts';
import { agentPermissionAccepts, agentPermissionCatalogue } from './permissions.ts';
import { validateAgentQuestionAnswer, validateAgentQuestionRequest } from './questions.ts';
import { isAgentSessionEvent, normalizeAgentSessionEvent } from './session-events.ts';

const event = (type: string, payload: object): Record<string, unknown> => ({
  schemaVersion: 1,
  taskId: 'task',
  attemptId: 'attempt',
  generation: 1,
  eventId: 'source:1',
  seq: 1,
  providerId: 'claude',
  type,
  payload,
});
const result = (text: string) =>
  event('tool-result', { callId: 'c', status: 'completed', text, truncated: false, failed: false, durationMs: null });
const message = (text: string) => event('message', { messageId: 'm', role: 'user', text, delta: false });

test('an event within the vocabulary comes back as it is', () => {
  const given = message('hello');
  // toBe compares identity, so a copy with equal members would fail.
  expect(normalizeAgentSessionEvent(given)).toBe(given);
});

test("a kind of the tool's own is kept as text", () => {
  // The JSON text has 15 characters, but "ж" takes two bytes in UTF-8, which makes 16.
  expect(normalizeAgentSessionEvent(event('plan update', { steps: ['ж'] }))).toMatchObject({
    type: 'opaque',
    payload: { providerType: 'plan update', text: '{"steps":["ж"]}', truncated: false, originalBytes: 16 },
  });
});

test('a long output is cut to the longest part that fits, between characters', () => {
  // Each lead moves the four-byte characters by one more byte, so that the limit falls at every
  // possible place within a character.
  for (const lead of ['', 'x', 'xx', 'xxx']) {
    // Half as many characters as the limit has bytes, at four bytes each, come to twice the limit,
    // so a cut is certain.
    const whole = lead + '😀'.repeat(AGENT_SESSION_EVENT_BYTES / 2);
    const cut = normalizeAgentSessionEvent(result(whole));
    if (!isAgentSessionEvent(cut) || cut.type !== 'tool-result') throw new Error('The event was not kept');
    expect(cut.payload.truncated).toBe(true);
    expect(whole.startsWith(cut.payload.text) && cut.payload.text.isWellFormed()).toBe(true);
    const size = inspectAiTaskGraph(cut);
    // One more character would need 4 bytes, so the longest cut leaves at most 3 unused. The upper
    // bound was already checked by isAgentSessionEvent above.
    expect(size.ok && size.bytes > AGENT_SESSION_EVENT_BYTES - 4).toBe(true);
  }
});

test('a call that writes a large file is told with the beginning of what it writes', () => {
  const call = {
    callId: 'c',
    name: 'Write',
    inputText: '"\n'.repeat(AGENT_SESSION_EVENT_BYTES),
    paths: [],
    startedAt: 0,
  };
  const cut = normalizeAgentSessionEvent(event('tool-call', call));
  // A tool call has no member that tells of a cut, so the ellipsis at the end does. The s flag
  // lets the dot match the line breaks of which the text is full.
  expect(cut).toMatchObject({ type: 'tool-call', payload: { inputText: expect.stringMatching(/^"\n.+…$/s) } });
});

// A message is not among the kinds that may be cut, so one that is too long is reported. A
// sequence number starts at 1, which makes 0 a fault of the envelope.
test.each([
  [message('x'.repeat(AGENT_SESSION_EVENT_BYTES)), 'session_event_bytes'],
  [event('message', { messageId: 'm' }), 'session_event_payload'],
  [{ ...message(''), seq: 0 }, 'session_event_envelope'],
  [message('x'.repeat(8 * 1024 * 1024)), 'session_event_bytes'],
])('what can be neither kept nor cut is reported (%#)', (given, reason) => {
  expect(normalizeAgentSessionEvent(given)).toEqual({ degraded: true, reason });
});

const options = [
  { id: 'a', label: 'A' },
  { id: 'b', label: 'B' },
];
/**
 * The changes are spread last and so replace the defaults, even the options that follow from the
 * mode.
 */
const question = (mode: string, changed: object = {}) => ({
  id: 'q',
  prompt: 'Which?',
  mode,
  options: mode === 'text' ? [] : options,
  allowOther: false,
  ...changed,
});
const ask = (...questions: object[]) => ({ requestId: 'r', questions });

test('a question offers what its mode needs', () => {
  const modes = ['single', 'multi', 'order', 'text'];
  expect(modes.every((mode) => validateAgentQuestionRequest(ask(question(mode))))).toBe(true);
  for (const bad of [
    question('single', { options: options.slice(1) }),
    question('text', { options }),
    question('order', { allowOther: true }),
    question('single', { options: [options[0], options[0]] }),
  ]) {
    expect(validateAgentQuestionRequest(ask(bad))).toBe(false);
  }
  // A request needs at least one question, and two questions may not share an id.
  expect(validateAgentQuestionRequest(ask())).toBe(false);
  expect(validateAgentQuestionRequest(ask(question('text'), question('text')))).toBe(false);
});

// 'single' takes one option or a text of one's own, never both; 'multi' may join them; 'order'
// needs every option once. Blank text is refused even beside a valid choice.
test.each<[mode: string, selected: string[], text: string | null, allowOther: boolean, fits: boolean]>([
  ['single', ['a'], null, false, true],
  ['single', ['a'], 'more', true, false],
  ['single', [], 'more', true, true],
  ['single', [], 'more', false, false],
  ['multi', ['b', 'a'], 'more', true, true],
  ['multi', [], null, true, false],
  ['multi', ['a', 'a'], null, false, false],
  ['multi', ['a'], ' ', true, false],
  ['order', ['b', 'a'], null, false, true],
  ['order', ['b'], null, false, false],
  ['text', [], 'yes', false, true],
  ['text', [], '  ', false, false],
  ['text', ['a'], 'yes', false, false],
])('%s answered with %j and %j', (mode, selected, text, allowOther, fits) => {
  const request = ask(question(mode, { allowOther }));
  const answer = { requestId: 'r', answers: [{ questionId: 'q', selected, text }] };
  expect(validateAgentQuestionAnswer(request, answer)).toBe(fits);
  // An answer to another request is refused even when its choices would fit, and so is one that
  // leaves the question out.
  expect(validateAgentQuestionAnswer(request, { ...answer, requestId: 'older' })).toBe(false);
  expect(validateAgentQuestionAnswer(request, { ...answer, answers: [] })).toBe(false);
});

test('a catalogue names each mode once, and accepts those that the tool allows', () => {
  const mode = (value: string, allowed = true) => ({ value, label: value, description: null, allowed });
  const given = {
    id: 'permissions',
    name: 'Permissions',
    current: ':auto',
    options: [mode(':auto'), mode('full', false)],
  };
  const catalogue = agentPermissionCatalogue(given);
  expect(catalogue).toEqual(given);
  // 'full' is listed but not allowed, and 'other' is not listed; undefined, where no mode was
  // chosen, is accepted.
  expect([':auto', 'full', 'other', undefined].map((value) => agentPermissionAccepts(catalogue, value))).toEqual([
    true,
    false,
    false,
    true,
  ]);
  expect(agentPermissionCatalogue({ ...given, options: [mode('a'), mode('a')] })).toBeNull();
  expect(
    agentPermissionCatalogue({ ...given, options: Array.from({ length: 65 }, (_, n) => mode(`m${n}`)) }),
  ).toBeNull();
});
