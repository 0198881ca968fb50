/*
 * Raw JSON text goes through the frame readers, and scripted talks between a sidecar and its child
 * go through the protocol state. A verdict is null where a frame may pass, or else a sentence on
 * what broke the protocol. Each talk gets a state of its own, since the handshake, the waiting
 * calls and the undelivered bytes carry over from one frame to the next.
 */
import { expect, test } from 'vitest';
import {
  encodeNativeChildContentLength,
  isPluginNativeChildCallTerminal,
  pluginNativeChildCall,
  pluginNativeChildEnvelope,
} from './child-frames.ts';
import { createPluginNativeChildProtocolState } from './child-protocol-state.ts';
import { SAMPLE_CHILD_PROTOCOL } from './testing.ts';

test('envelopes, the bound call and its last answer are read, and numbers stay as written', () => {
  const envelope = (frame: string, nonce = '"n"') =>
    pluginNativeChildEnvelope(`{"nativeChild":{"slot":"s","nonce":${nonce}},"frame":${frame}}`);
  // 9007199254740993 is 2^53 + 1, which a JavaScript number would round to 9007199254740992, so
  // the frame has to stay text, with just its spaces taken out.
  expect(envelope('{ "offset": 9007199254740993 }')).toEqual({
    slot: 's',
    nonce: 'n',
    frame: '{"offset":9007199254740993}',
  });
  expect([envelope('[]'), envelope('1.10'), envelope('{}', '1')]).toEqual([null, null, null]);
  expect(pluginNativeChildCall('{"operation":"usage","correlationId":"c1"}\r\nmore')).toEqual({
    operation: 'usage',
    correlationId: 'c1',
  });
  expect(pluginNativeChildCall('{"operation":"usage","correlationId":"c1","x":1}')).toBeNull();
  const answer = '{"ok":true,"operation":"usage","correlationId":"c1"}';
  expect(['c1', 'c2'].map((id) => isPluginNativeChildCallTerminal(answer, id))).toEqual([true, false]);
  // The body has 9 characters, but я takes two bytes in UTF-8, so the header says 10.
  expect(encodeNativeChildContentLength('{"a":"я"}')).toBe('Content-Length: 10\r\n\r\n{"a":"я"}');
});

const HELLO = ['fromSidecar', { id: 1, method: 'initialize' }] as const;
const read = (id: number) => ['fromSidecar', { id, method: 'usage/read' }] as const;
const answered = (id: number) => ['fromChild', { id, result: null }] as const;

// In the last row the unanswered handshake counts too: with calls 1 and 2 waiting, call 3 is one
// over the 2 allowed.
test.each<[string, (readonly ['fromSidecar' | 'fromChild', object])[], RegExp | null]>([
  [
    'a talk by the protocol',
    [HELLO, answered(1), read(1), read(2), ['fromChild', { method: 'progress' }], answered(2), read(3)],
    null,
  ],
  ['a request before the handshake', [read(1)], /handshake/],
  ['an undeclared request', [HELLO, ['fromSidecar', { id: 2, method: 'shell/run' }]], /undeclared/],
  ['a request of the child', [['fromChild', { id: 1, method: 'usage/read' }]], /undeclared/],
  ['a second answer', [HELLO, answered(1), answered(1)], /no waiting call/],
  ['an id in use', [HELLO, read(1)], /id of its own/],
  ['too many calls', [HELLO, read(2), read(3)], /at most 2/],
])('%s', (_name, steps, violation) => {
  const state = createPluginNativeChildProtocolState(SAMPLE_CHILD_PROTOCOL);
  const verdicts = steps.map(([side, frame]) => state[side](JSON.stringify(frame)));
  // Each step before the last must pass, so the violation has to come from the last frame and no
  // earlier.
  expect(verdicts).toEqual([...steps.slice(1).map(() => null), violation && expect.stringMatching(violation)]);
});

test('frames pile up only so far for a reader that takes none', () => {
  const event = JSON.stringify({ method: 'progress', params: 'x'.repeat(500_000) });
  const lastVerdict = (deliveredBytes: number) => {
    const state = createPluginNativeChildProtocolState(SAMPLE_CHILD_PROTOCOL);
    // Twenty events of some 500,000 bytes are more than the 8,388,608 that may wait, so the talk
    // without deliveries must end in a refusal.
    for (let sent = 0; sent < 20; sent += 1)
      if (state.fromChild(event) === null) state.delivered('toSidecar', deliveredBytes);
    return state.fromChild(event);
  };
  expect([lastVerdict(event.length), lastVerdict(0)]).toEqual([null, expect.stringMatching(/wait to be read/)]);
});
