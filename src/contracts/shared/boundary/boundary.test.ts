/*
 * Follows a failure from raw text to the caller: texts are scrubbed, an envelope is built and
 * parsed again, and it is then wrapped for the channel and for the bridge. Reports and results
 * from before the envelope are covered as well. What ties the groups together is that cleaning
 * twice must equal cleaning once, since the parser builds each received envelope anew and refuses
 * it if its message or details would change. Most groups start from the same valid `input`.
 */
import { describe, expect, it } from 'vitest';
import {
  adaptLegacyOperationResult,
  BoundaryError,
  createBoundaryCompatibilityRejection,
  createBoundaryError,
  createIpcBoundaryFailure,
  isBoundaryErrorEnvelope,
  legacyBoundaryCategory,
  parseBoundaryCompatibilityRejection,
  parseBoundaryErrorEnvelope,
  parseIpcBoundaryFailure,
  scrubText,
  serializeBoundaryFailure,
  type BoundaryErrorInput,
} from './index.ts';
import { MAX_AGGREGATE_CAUSES, MAX_DETAIL_KEYS, MAX_MESSAGE_LENGTH, MAX_STRING_LENGTH } from './limits.ts';

/**
 * Valid in every field, so that a refused case differs in one thing. It has no version, which
 * `createBoundaryError` adds.
 */
const input: BoundaryErrorInput = {
  code: 'document_stale',
  category: 'conflict',
  message: 'The file has changed',
  retryable: false,
  operationId: 'ipc.root-fs.write-text',
  correlationId: 'c-1',
};
/**
 * The trailing slash must not matter: 'disk /home/anna' still has to become 'disk ~' in the
 * reports below.
 */
const home = { homeDir: '/home/anna/' };

describe('scrubbing', () => {
  // The rows fix where a match ends: at the last @ of a password that holds one, after the closing
  // quote, before a semicolon. The last row is ordinary text that must survive.
  it.each([
    ['/HOME/Anna/x and \\home\\anna\\y', '~/x and ~\\y'],
    ['clone https://anna:pa@ss@host/x failed', 'clone https://[redacted]@host/x failed'],
    ['Authorization: Bearer abcdefgh12345', 'Authorization: [redacted]'],
    ['run with --api-key="a b c" now', 'run with --[redacted] now'],
    ['DB_PASSWORD=hunter2;x=1', '[redacted];x=1'],
    ['Unexpected token } in JSON', 'Unexpected token } in JSON'],
  ])('%j becomes %j, and stays so', (before, after) => {
    expect(scrubText(before, home)).toBe(after);
    expect(scrubText(after, home)).toBe(after);
  });

  // Taken literally, a root would turn the separators of unrelated paths into a tilde.
  it('replaces nothing for a root as home directory', () => {
    expect(scrubText('/etc/C:/x', { homeDir: '/' })).toBe('/etc/C:/x');
    expect(scrubText('C:\\x', { homeDir: 'C:\\' })).toBe('C:\\x');
  });

  it('cuts only what is longer than the cap, and never leaves half a secret', () => {
    expect(scrubText('a'.repeat(MAX_STRING_LENGTH), {})).toHaveLength(MAX_STRING_LENGTH);
    // The ellipsis comes on top of the cap, so a cut text is one character longer than it.
    expect(scrubText('a'.repeat(MAX_STRING_LENGTH + 1), {})).toBe(`${'a'.repeat(MAX_STRING_LENGTH)}\u2026`);
    // The token has 30 characters. Starting 30 before the cap it just fits, and later starts put
    // the cut inside it. `repeat` drops the fraction, so an odd `before` repeats the preceding
    // even start.
    for (let before = MAX_STRING_LENGTH - 30; before < MAX_STRING_LENGTH; before += 1) {
      const cut = scrubText(`${'a '.repeat(before / 2)}ghp_0123456789abcdefghijklmnop ${'b'.repeat(9000)}`, {});
      expect(cut).not.toMatch(/ghp|0123/);
    }
  });
});

describe('the envelope', () => {
  it('passes the strict parser of another process unchanged, whatever its texts hold', () => {
    // Pieces that scrubbing reacts to, its own marks among them, and an emoji of two code units
    // that a cut can fall into.
    const words = [
      '/home/anna',
      'password=',
      '"',
      "'",
      '[redacted]',
      'https://u:p@h/',
      'token:',
      ' ',
      '[',
      'Bearer ',
      'eyJhbGciOiJI',
      '🎉',
      '…',
      '\\',
    ];
    // A fixed seed gives the same words on each run, so a failure can be repeated. The products
    // stay below 2 ** 53 and are exact. The first is 337897, which leaves 7 when divided by the 14
    // words and picks the space.
    let seed = 7;
    const pick = (): string => {
      seed = (seed * 48271) % 2147483647;
      return words[seed % words.length]!;
    };
    for (let run = 0; run < 500; run += 1) {
      // The leading x keeps the message from being blank, which would be refused, and from being
      // empty, which would divide by zero below.
      const message = `x${Array.from({ length: run % 60 }, pick).join('')}`;
      const long = message.repeat(Math.ceil(MAX_MESSAGE_LENGTH / message.length)).slice(0, MAX_MESSAGE_LENGTH);
      for (const text of [message.slice(0, MAX_MESSAGE_LENGTH), long]) {
        const envelope = createBoundaryError({ ...input, message: text, details: { text, secretKey: text } }, home);
        expect(parseBoundaryErrorEnvelope(structuredClone(envelope), home)).toEqual(envelope);
        // A receiver that knows no home directory must accept the envelope too. The second
        // argument of `expect` names the text that failed.
        expect(isBoundaryErrorEnvelope(structuredClone(envelope), {}), text).toBe(true);
      }
    }
  });

  it('keeps a few safe details', () => {
    // One member for each fate: kept, redacted for its value, its key or its cycle, or dropped for
    // its key, as `__x` is.
    const cycle: Record<string, unknown> = { channel: 'file:write', size: Infinity, none: null, __x: 1, password: 'p' };
    cycle['self'] = cycle;
    expect(createBoundaryError({ ...input, details: cycle }, {}).details).toEqual({
      channel: 'file:write',
      size: '[redacted]',
      none: null,
      password: '[redacted]',
      self: '[redacted]',
    });
    const many = Object.fromEntries(Array.from({ length: 100 }, (_, index) => [`k${index}`, index]));
    // The unusable key comes first and must not use up one of the places.
    expect(Object.keys(createBoundaryError({ ...input, details: { '!': 1, ...many } }, {}).details!)).toHaveLength(
      MAX_DETAIL_KEYS,
    );
  });

  it.each([
    [{ ...input, message: ' ' }, `message must be a non-empty string of at most ${MAX_MESSAGE_LENGTH} characters`],
    [{ ...input, operationId: 'a b' }, 'operationId has an unstable format'],
    [{ ...input, category: 'odd' }, 'category is not in the canonical taxonomy'],
    [{ ...input, retryable: 1 }, 'retryable must be boolean'],
    [{ ...input, stack: '' }, 'unexpected fields are forbidden'],
    [{ ...input, version: 2 }, 'unsupported version'],
    [{ ...input, details: undefined }, 'details must be omitted when absent'],
    [{ ...input, details: { a: Number.NaN } }, 'details are not safe and canonical'],
    [{ ...input, message: 'in /home/anna/x' }, 'message is not safe and canonical'],
    [[], 'value must be an object'],
  ])('refuses %j', (value, message) => {
    // The row is spread last so that its own version 2 wins. A list goes in as it is, since
    // spreading would make a record of it.
    const received = Array.isArray(value) ? value : { version: 1, ...value };
    expect(() => parseBoundaryErrorEnvelope(received, home)).toThrow(message);
  });
});

describe('reports', () => {
  it('keep the cause out of the envelope', () => {
    const cause = Object.assign(new Error('disk /home/anna'), { code: 'EIO' });
    // The error is its own cause, so following causes must end at the second meeting.
    cause.cause = cause;
    const report = serializeBoundaryFailure(new BoundaryError(input, { cause }), input, home);
    expect(report.envelope).toEqual({ version: 1, ...input });
    expect(report.diagnostic?.cause).toMatchObject({
      message: 'disk ~',
      code: 'EIO',
      cause: { message: '[redacted]' },
    });
  });

  it('describe anything thrown by the fallback', () => {
    const errors = Array.from({ length: 40 }, () => new Error('one'));
    const report = serializeBoundaryFailure(new AggregateError(errors, 'all'), input, {});
    expect(report.diagnostic?.cause.causes).toHaveLength(MAX_AGGREGATE_CAUSES);
    expect(serializeBoundaryFailure('text', input, {}).diagnostic?.cause).toEqual({
      name: 'NonError',
      message: 'text',
    });
    expect(serializeBoundaryFailure(5, input, {}).diagnostic?.cause.message).toBe('Non-Error failure');
  });
});

describe('the way to the page', () => {
  const envelope = new BoundaryError(input).envelope;
  const failure = createIpcBoundaryFailure({ envelope });

  it('tells failures from ordinary answers', () => {
    expect(parseIpcBoundaryFailure(failure)).toEqual(envelope);
    // A record with an `error` but without the kind is still an ordinary answer.
    for (const answer of [null, [], 'x', { error: envelope }]) expect(parseIpcBoundaryFailure(answer)).toBeNull();
    // With the right kind, an extra field throws instead of giving null, so a damaged failure
    // can't pass for a value.
    expect(() => parseIpcBoundaryFailure({ ...failure, more: 1 })).toThrow('Malformed IPC boundary failure');
  });

  it('refuses a rejection that does not match its envelope', () => {
    const rejection = createBoundaryCompatibilityRejection(envelope);
    expect(parseBoundaryCompatibilityRejection(structuredClone(rejection))).toEqual(envelope);
    expect(parseBoundaryCompatibilityRejection(new Error('x'))).toBeNull();
    expect(() => parseBoundaryCompatibilityRejection({ ...rejection, more: 1 })).toThrow('Malformed');
    // The number of fields is right here, but the code differs from the one in the envelope.
    expect(() => parseBoundaryCompatibilityRejection({ ...rejection, code: 'x' })).toThrow('Inconsistent');
  });
});

describe('older results', () => {
  // Several codes fit two rules, and the earlier one decides: 'unknown_timeout' is not found
  // before it is a timeout.
  it.each([
    ['canceled', 'cancelled'],
    ['invalid_token', 'validation'],
    ['token_missing', 'authentication'],
    ['no_github', 'authentication'],
    ['unknown_timeout', 'not_found'],
    ['quota', 'rate_limit'],
    ['boom', 'internal'],
  ])('%s is %s', (code, category) => {
    expect(legacyBoundaryCategory(code)).toBe(category);
  });

  it('get an envelope once, without their own message', () => {
    // The code has capitals, a hyphen and a space, so it is replaced, yet the category is still
    // read from its words. The spelling `retriable` counts as well.
    const before = { ok: false, error: { code: 'Not-Stable timeout', retriable: true, message: 'secret' }, more: 1 };
    const after = adaptLegacyOperationResult(before, 'service.call') as { error: { boundary: unknown } };
    expect(after).toMatchObject({
      ...before,
      error: {
        boundary: {
          code: 'legacy_operation_failed',
          category: 'timeout',
          message: 'Service operation failed',
          retryable: true,
          details: { legacyCode: 'invalid_legacy_code' },
        },
      },
    });
    // The very same object must come back; a new envelope would carry another correlation id.
    expect(adaptLegacyOperationResult(after, 'service.call')).toBe(after);
    expect(adaptLegacyOperationResult({ ok: true }, 'service.call')).toEqual({ ok: true });
  });
});
