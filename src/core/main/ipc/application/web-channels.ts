/*
 * Fetches a web address for a window and answers the body as base64 with its content type.
 * Failures come back as an answer with a text rather than as a rejection, so callers check ok. The
 * address is checked before any request, and the body is counted while it arrives.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { webChannels, type WebAnswer } from '#contracts/shared/channels/web.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { isExternalWebUrl } from '../../windows/navigation.ts';

/** Larger pictures don't belong in a document. */
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;
const TIMEOUT_MS = 20_000;

/** Serves what windows fetch from the web for a person. */
export function registerWebChannels(channels: ChannelRegistrar): void {
  channels.handle(webChannels.httpRequestBinary, (_call, { url }) => requestBinary(url));
}

export async function requestBinary(url: string): Promise<WebAnswer> {
  if (!isExternalWebUrl(url)) return { ok: false, error: 'Only web addresses can be fetched.' };
  try {
    // The signal also covers reading the body, so a slow download ends after 20 seconds in all.
    const response = await fetch(url, { signal: AbortSignal.timeout(TIMEOUT_MS) });
    if (!response.ok) {
      // Cancelling the unread body lets go of its connection.
      await response.body?.cancel();
      return { ok: false, error: `${response.status} ${response.statusText}`.trim() };
    }
    const body = await readBody(response);
    // Only undefined means too large; an empty Buffer is truthy, so an empty body still succeeds.
    if (!body) return { ok: false, error: `More than ${MAX_ANSWER_BYTES / 1024 / 1024} MiB` };
    return { ok: true, base64: body.toString('base64'), contentType: response.headers.get('content-type') ?? '' };
  } catch (error) {
    // fetch reports a network failure as a general error and keeps the real reason in its cause.
    const reason = error instanceof Error && error.cause instanceof Error ? error.cause : error;
    return { ok: false, error: failureText(reason) };
  }
}

/** Undefined for a body that is too large; its rest is not read. */
async function readBody(response: Response): Promise<Buffer | undefined> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.length;
    // Leaving the loop early also cancels the stream.
    if (size > MAX_ANSWER_BYTES) return undefined;
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}
