/** Reads the answer to a request that carried secrets. Whatever holds one of them again never reaches the plugin. */
import type { PluginHttpCookie } from '#contracts/plugin-api/http/answers.ts';
import { BROKER_CALL_CODES } from '#contracts/plugin-api/workers/broker-results.ts';
import { BrokerCallError } from '#contracts/plugin-api/workers/lanes/call-flights.ts';
import type { SecretPatterns } from '../../../secrets/leases.ts';
import { pluginSecretEchoError } from '../../../secrets/errors.ts';
import { ScopedHttpError } from '../errors.ts';
import { REPORTED_HEADER_LIMITS as LIMITS } from '../limits.ts';
import type { BoundedBytes } from '../network/reading.ts';
import type { HttpCallControl } from '../requests/flight.ts';

/** Throws by which code the call has ended, if it has. */
export function assertScopedHttpCurrent({ signal, assertCurrent }: HttpCallControl): void {
  // The signal is read before and after assertCurrent. Read first, it makes a call that has
  // already been aborted fail as timed out or cancelled, even if assertCurrent would throw as
  // well. Read again, it catches an abort that happens while assertCurrent runs.
  const assertWanted = (): void => {
    if (!signal.aborted) return;
    // The exact reason 'timeout' gives the timeout code. Any other reason, also the default one of
    // a bare abort(), counts as cancelled.
    throw new BrokerCallError(signal.reason === 'timeout' ? BROKER_CALL_CODES.timeout : BROKER_CALL_CODES.cancelled);
  };
  assertWanted();
  try {
    assertCurrent();
  } catch {
    // Whatever assertCurrent threw is dropped, so the caller sees a broker code and not the inner
    // error.
    throw new BrokerCallError(BROKER_CALL_CODES.stopped);
  }
  assertWanted();
}

/** Rejects as soon as the call has ended. */
function untilEnded<Value>(control: HttpCallControl, work: Promise<Value>): Promise<Value> {
  // This promise can reject but never resolve, so in the race below it can win only with the
  // reason why the call ended.
  const ended = Promise.withResolvers<never>();
  const end = (): void => {
    try {
      assertScopedHttpCurrent(control);
    } catch (error) {
      ended.reject(error);
    }
  };
  control.signal.addEventListener('abort', end, { once: true });
  // An aborted signal fires no second event, so a call that ended before the listener was added
  // has to be caught by hand.
  if (control.signal.aborted) end();
  // Losing the race does not stop the work; the callers here cancel the late response or the
  // reader themselves. The listener goes either way, so that many reads on one signal leave none
  // behind.
  return Promise.race([work, ended.promise]).finally(() => control.signal.removeEventListener('abort', end));
}

/** An answer that comes too late is let go of. */
export async function awaitScopedResponse(answer: Promise<Response>, control: HttpCallControl): Promise<Response> {
  let isWanted = true;
  // This handler looks at the flag when the response arrives, which may be long after the caller
  // has left. The empty second handler is needed because the promise made by this then would
  // otherwise reject unhandled when the request fails.
  answer.then(
    (response) => (isWanted ? undefined : response.body?.cancel().catch(() => {})),
    () => {},
  );
  try {
    return await untilEnded(control, answer);
  } catch (error) {
    isWanted = false;
    throw error;
  }
}

/**
 * Judges the headers alone, so it can run before a byte of the body is read. A count, length or
 * sum that equals its limit still passes.
 */
export function assertPluginResponseEnvelope({ headers }: Pick<Response, 'headers'>): void {
  const entries = [...headers];
  const total = entries.reduce((sum, [name, value]) => sum + name.length + value.length, 0);
  const isTooLong = entries.some(
    ([name, value]) => name.length > LIMITS.nameLength || value.length > LIMITS.valueLength,
  );
  if (entries.length > LIMITS.entries || total > LIMITS.totalLength || isTooLong) {
    throw new ScopedHttpError('response_header_limit', 'the answer carries more headers than the host reads');
  }
  // No header, a blank one and "identity" in any case pass. Repeated headers are joined by a
  // comma, so "identity, identity" is refused. The body is searched as it arrives, and a
  // compressed secret would not match there.
  const coding = (headers.get('content-encoding') ?? '').trim().toLowerCase();
  if (coding !== '' && coding !== 'identity') {
    throw new ScopedHttpError(
      'response_decompression_limit',
      'the answer is content-encoded, which the host does not decode',
    );
  }
}

/** Whole chunks are searched, also past the limit, and also for a secret that two of them share. */
export async function readScopedHttpBody(
  { body }: Pick<Response, 'body'>,
  limit: number,
  patterns: SecretPatterns,
  control: HttpCallControl,
): Promise<BoundedBytes> {
  assertScopedHttpCurrent(control);
  if (!body) return { bytes: new Uint8Array(), truncated: false };
  const reader: ReadableStreamDefaultReader<Uint8Array> = body.getReader();
  const scanner = patterns.byteScanner();
  const kept: Uint8Array[] = [];
  // How many bytes may still be kept. It falls with each chunk and never below zero.
  let room = limit;
  let truncated = false;
  let hasEnded = false;
  try {
    while (!truncated) {
      const { done, value } = await untilEnded(control, reader.read());
      assertScopedHttpCurrent(control);
      hasEnded = done;
      if (done) break;
      // The whole chunk is searched before any of it is kept, and a hit throws away what was kept
      // earlier.
      if (scanner.push(value)) throw pluginSecretEchoError();
      // With a limit of 10 and chunks of 6 and 7 bytes, room is 4 at the second: truncated becomes
      // true, 4 bytes are kept and the loop stops. A body of exactly 10 bytes leaves room at 0 and
      // ends untruncated.
      truncated = value.length > room;
      kept.push(value.subarray(0, room));
      room -= Math.min(room, value.length);
    }
    return { bytes: Buffer.concat(kept), truncated };
  } finally {
    // Reached with hasEnded false after a cut, an echo or an ended call. The cancel must come
    // before releaseLock, since a released reader can no longer cancel its stream, and it is not
    // awaited, so it holds nobody up.
    if (!hasEnded) void reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}

/** What the cookies are and where they would go. Their values are credentials, and stay here. */
export function responseCookieMetadata(headers: Pick<Headers, 'getSetCookie'>): PluginHttpCookie[] {
  return headers
    .getSetCookie()
    .slice(0, LIMITS.cookies)
    .map((cookie) => {
      // "sid=hidden; HttpOnly; Path=/" gives the pair "sid=hidden" and the pieces " HttpOnly" and
      // " Path=/". If an attribute is repeated, the last one stays in the map.
      const [pair = '', ...pieces] = cookie.split(';');
      const attributes = new Map(
        pieces.map((piece): [string, string | true] => {
          const [key = ''] = piece.split('=', 1);
          // A piece longer than its key has an equals sign: " Path=/" has the key " Path" and the
          // value "/". A piece without one gives false here, which the next line turns into true,
          // the mark of a bare flag.
          const value = piece.length > key.length && piece.slice(key.length + 1).trim();
          return [key.trim().toLowerCase(), value === false ? true : value.slice(0, LIMITS.cookieAttributeLength)];
        }),
      );
      // A missing attribute reads as an empty text, and one without a value as "true".
      const text = (key: string): string => String(attributes.get(key) ?? '');
      return {
        name: pair.split('=', 1)[0]!.slice(0, LIMITS.cookieNameLength),
        domain: text('domain'),
        path: text('path'),
        secure: attributes.get('secure') === true,
        httpOnly: attributes.get('httponly') === true,
        sameSite: text('samesite'),
        expires: text('expires'),
      };
    });
}
