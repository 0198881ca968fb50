import { describe, expect, it } from 'vitest';
import { TERMINAL_POLICY_DEFAULTS } from './policy-defaults.ts';
import { createTerminalPolicy, TERMINAL_POLICY } from './policy.ts';
import { isPrivateTerminalCommand } from './private-commands.ts';
import { redact, redactionSettledLength } from './redaction.ts';

describe('the policy', () => {
  it('holds the defaults, for good', () => {
    expect(TERMINAL_POLICY).toEqual(TERMINAL_POLICY_DEFAULTS);
    expect(() => Object.assign(TERMINAL_POLICY.history.ranking, { failedMultiplier: 9 })).toThrow(TypeError);
  });

  it('takes single values and keeps the others', () => {
    const { history } = createTerminalPolicy({ history: { entries: 3000, ranking: { failedMultiplier: 0.25 } } });
    expect(history).toMatchObject({ entries: 3000, suggestions: 50, ranking: { failedMultiplier: 0.25 } });
    expect(history.ranking.directoryMultiplier).toBe(2);
  });

  it('tells all problems at once, in order', () => {
    const wrong = {
      diagnosis: { adapterVersion: 'other' },
      history: { ranking: { failedMultiplier: Number.NaN } },
      journal: { currentLineCells: 1.5 },
      rendering: { recoveryBaseMs: 2000, recoveryMaxMs: 1000 },
    };
    expect(() => createTerminalPolicy(wrong)).toThrow(
      new RangeError(
        'Invalid TerminalPolicy: diagnosis.adapterVersion must be terminal-diagnosis-v1; ' +
          'journal.currentLineCells must be an integer between 8 and 262144; ' +
          'history.ranking.failedMultiplier must be between 0 and 1000; ' +
          'rendering.recoveryMaxMs must not be below rendering.recoveryBaseMs',
      ),
    );
  });
});

const KEY = `-----BEGIN OPENSSH PRIVATE KEY-----\nb3BlbnNza\nC1rZXk=\n-----END OPENSSH PRIVATE KEY-----`;

describe('redaction', () => {
  it.each([
    [`before\n${KEY}\nafter`, 'before\n[redacted:private-key]\nafter'],
    ['git clone https://me:hunter2@host/x', 'git clone https://me:[redacted:url-credentials]@host/x'],
    ['export GITHUB_TOKEN=abc123', 'export GITHUB_TOKEN=[redacted:labelled-secret]'],
    ['{"api_key": "two words", "a": 1}', '{"api_key": "[redacted:labelled-secret]", "a": 1}'],
    ['Authorization: Bearer abcdefgh12', 'Authorization: Bearer [redacted:authorization]'],
    ['mysql --password hunter2 db', 'mysql --password [redacted:secret-option] db'],
    [`token ghp_${'a'.repeat(36)}.`, 'token [redacted:github-token].'],
    [`TOKEN=ghp_${'a'.repeat(36)}`, 'TOKEN=[redacted:github-token]'],
    ['enter your password: ', 'enter your password: '],
    ['the token ring of 1985, https://host/a:b@c', 'the token ring of 1985, https://host/a:b@c'],
  ])('of %j', (text, redacted) => {
    expect(redact(text, { typed: true }).text).toBe(redacted);
    expect(redact(text).text).toBe(redacted.replaceAll(/\[redacted:[\w-]+\]/g, '[redacted]'));
  });

  it('counts what it replaced and names each kind once', () => {
    expect(redact('PASSWORD=a SECRET=b', { typed: true })).toMatchObject({ count: 2, kinds: ['labelled-secret'] });
    expect(redact('', { typed: true })).toEqual({ text: '', count: 0, kinds: [] });
  });

  it.each(['password', '-----BEGIN PRIVATE KEY----- ', 'a:', 'eyJ', 'token ', '-', 'authorization ', 'secret="'])(
    'comes to an end on %j, repeated',
    (unit) => {
      const text = unit.repeat(262_144 / unit.length);
      expect(redact(redact(text).text).text.length).toBeGreaterThan(0);
      expect(redactionSettledLength(text, 0)).toBeLessThanOrEqual(text.length);
    },
  );

  it('shows a growing text without ever showing part of a secret', () => {
    const text = [
      `start ${KEY} then`,
      'PASSWORD = "correct horse battery" --token abcdefgh x',
      'Authorization: Basic dXNlcjpwYXNz and bearer abcdefghijkl',
      `password : hunter2hunter2 ghp_${'b'.repeat(36)} end`,
    ].join('\n');
    const whole = redact(text).text;
    for (let step = 1; step < 40; step += 1) {
      let shown = '';
      let rest = '';
      for (let at = 0; at < text.length; at += step) {
        rest += text.slice(at, at + step);
        const settled = redactionSettledLength(rest, 0);
        const part = redact(rest.slice(0, settled)).text;
        if (settled === 0 || !redact(rest).text.startsWith(part)) continue;
        shown += part;
        rest = rest.slice(settled);
        expect(whole.startsWith(shown), `${step}: ${shown}`).toBe(true);
      }
      expect(shown + redact(rest).text).toBe(whole);
    }
  });
});

it.each([
  [' ls', true],
  ['export MY_TOKEN=1', true],
  ['$env:API_KEY = "x"', true],
  ['deploy --password=x', true],
  ['curl -H authorization: x', true],
  ['curl -H "Authorization: Bearer abcdefgh"', true],
  ['set -gx MY_API_KEY abc', true],
  ['curl -u me:secret host', true],
  ['git clone https://me:pass@host/x', true],
  ['curl host?token=abc', true],
  ['grep token src', false],
  ['git clone https://me@host/x', false],
  ['curl -u me host', false],
  ['set tokens', false],
  ['', false],
])('command %j is private: %s', (command, isPrivate) => {
  expect(isPrivateTerminalCommand(command)).toBe(isPrivate);
});
