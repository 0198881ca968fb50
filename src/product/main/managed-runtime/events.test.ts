import { expect, test } from 'vitest';
import { ServiceRedactionSet } from '#core/main/plugin-host/runtime/sidecars/output/redaction.ts';
import { createEventRedactor } from './events.ts';

const SECRET = 'key-"of"-the-model';

const line = (type: string, properties: object): string => `data: ${JSON.stringify({ type, properties })}\n\n`;
const piece = (partID: string, delta: string): string =>
  line('message.part.delta', { sessionID: 'ses_1', partID, field: 'text', delta });
const updated = (part: object): string => line('message.part.updated', { sessionID: 'ses_1', part });
const idle = line('session.idle', { sessionID: 'ses_1' });

/** What a plugin makes of a stream: each text as it grew, and all that it was told. */
function read(...events: readonly string[]) {
  const patterns = new ServiceRedactionSet();
  patterns.keep('environment', [SECRET]);
  const redact = createEventRedactor(patterns);
  const told = events.map(redact).join('');
  const texts: Record<string, string> = {};
  for (const event of told.split('\n\n').filter((text) => text !== '')) {
    const { type, properties } = JSON.parse(event.replace('data: ', '')) as {
      type: string;
      properties: Record<string, string>;
    };
    if (type === 'message.part.delta')
      texts[properties['partID']!] = (texts[properties['partID']!] ?? '') + properties['delta'];
  }
  return { texts, told };
}

test('a secret stays hidden wherever the runtime cuts its text', () => {
  const text = `It is ${SECRET}, and as JSON ${JSON.stringify(SECRET)}. Mind the key`;
  const shown = 'It is [redacted], and as JSON "[redacted]". Mind the key';
  for (let first = 0; first <= text.length; first += 1) {
    const second = Math.min(text.length, first + 5);
    const pieces = [text.slice(0, first), text.slice(first, second), text.slice(second)];
    // Another text grows beside it, and another session ends.
    const between = piece('prt_2', 'key');
    const events = pieces.flatMap((delta) => [piece('prt_1', delta), between, idle.replace('ses_1', 'ses_2')]);
    for (const end of [updated({ id: 'prt_1', type: 'text', text }) + idle, idle]) {
      const { texts, told } = read(...events, end);
      expect(texts).toEqual({ prt_1: shown, prt_2: 'keykeykey' });
      expect(told).not.toMatch(/-the-model|key-\\*"of/);
    }
  }
});

test('a running command tells its output again and again, without the beginning of a secret', () => {
  const running = (output: string): string =>
    updated({ id: 'prt_1', type: 'tool', state: { status: 'running', metadata: { output } } });
  const text = `$ env\nKEY=${SECRET}\n`;
  for (let length = 0; length <= text.length; length += 1) {
    const { told } = read(running(text.slice(0, length)));
    expect(told).not.toMatch(/KEY=k/);
  }
  expect(read(running(text)).told).toBe(running('$ env\nKEY=[redacted]\n'));
});

test('other lines pass as they are', () => {
  const lines = `: a comment\nevent: x\ndata: no JSON\n\n${line('server.heartbeat', {})}`;
  expect(read(idle).told + createEventRedactor(new ServiceRedactionSet())(lines)).toBe(idle + lines);
});
