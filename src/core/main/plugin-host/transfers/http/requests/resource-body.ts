/*
 * Fills the body of a request that carries snapshots. Parts are read one after another, checked if
 * they are images and turned into data URLs, which then replace the placeholders in the body's
 * text. The flight is checked before and after the reading and after the decoding, so work stops
 * once the request has ended.
 */
import {
  AGENT_IMAGE_CONTENT_LIMITS,
  AGENT_IMAGE_MEDIA_TYPES,
  type AgentImageContentLimits,
} from '#contracts/plugin-api/media/agent-images.ts';
import { pluginVisualSniffMediaTypes } from '#contracts/plugin-api/media/sniffing.ts';
import { MAX_HTTP_REQUEST_BODY_BYTES } from '#contracts/plugin-api/http/limits.ts';
import {
  type PluginHttpResourcePart,
  substitutePluginHttpResourceParts,
} from '#contracts/plugin-api/http/resource-parts.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { HttpRequestError } from '../errors.ts';

/**
 * A decoder's report counts as unknown until proveImage has found whole numbers within the limits.
 */
export interface ImageProof {
  readonly width: unknown;
  readonly height: unknown;
  readonly frames: unknown;
}

/** Decodes an image within the limits. `current` throws once nobody waits for it. */
export type VerifyResourceImage = (
  bytes: Uint8Array,
  limits: AgentImageContentLimits,
  current: () => void,
) => Promise<ImageProof>;

/**
 * Counts UTF-8 bytes and not characters, so 'ж' counts as 2. A missing body passes, and so does
 * one of exactly the limit.
 */
export function assertBoundedHttpRequestBody(body: string | undefined): void {
  if (body !== undefined && utf8Length(body) > MAX_HTTP_REQUEST_BODY_BYTES) {
    const text = t('ipcErrors.httpBodyTooLarge', { max: MAX_HTTP_REQUEST_BODY_BYTES });
    throw new HttpRequestError('http_body_too_large', text);
  }
}

/** Throws unless the bytes are one image of the declared type that an agent may get. */
async function proveImage(
  bytes: Uint8Array,
  declared: string,
  sniffed: string | undefined,
  current: () => void,
  verify: VerifyResourceImage | undefined,
): Promise<void> {
  const limits = AGENT_IMAGE_CONTENT_LIMITS;
  if (bytes.length === 0 || bytes.length > limits.bytes) {
    throw new HttpRequestError('agent_image_content_limit', `an image has 1 to ${limits.bytes} bytes`);
  }
  // A declared image whose bytes are not recognised has no sniffed type and fails here too.
  if (sniffed !== declared || !AGENT_IMAGE_MEDIA_TYPES.includes(sniffed)) {
    throw new HttpRequestError('agent_image_format_unsupported', `the snapshot is no ${declared}`);
  }
  if (!verify) throw new HttpRequestError('agent_image_decoder_unavailable', 'nothing here reads images');
  const { width, height, frames } = await verify(bytes, limits, current);
  // The request may have ended during the decoding.
  current();
  // The sides are proved to be whole numbers first, so the product is not formed from anything
  // else.
  const fits =
    isWholeNumber(width, 1) &&
    isWholeNumber(height, 1) &&
    width * height <= limits.pixels &&
    isWholeNumber(frames, 1, limits.frames);
  if (!fits) throw new HttpRequestError('agent_image_decode_limit', 'the image is too large, or has too many frames');
}

/** The body with each placeholder replaced by its part as a data URL. */
export async function prepareHttpResourceBody(
  body: string | undefined,
  parts: readonly PluginHttpResourcePart[],
  flight: { assertLive(): void },
  read: (part: PluginHttpResourcePart, maxBytes: number) => Promise<Uint8Array>,
  verify?: VerifyResourceImage,
): Promise<string> {
  const urls: string[] = [];
  for (const part of parts) {
    flight.assertLive();
    const isDeclaredImage = part.mime.startsWith('image/');
    // For other types Infinity leaves the body's limit to decide alone.
    const maxBytes = Math.min(
      isDeclaredImage ? AGENT_IMAGE_CONTENT_LIMITS.bytes : Infinity,
      MAX_HTTP_REQUEST_BODY_BYTES,
    );
    const bytes = await read(part, maxBytes);
    flight.assertLive();
    const sniffed = pluginVisualSniffMediaTypes(bytes).find((type) => type.startsWith('image/'));
    // Either sign is enough: a PNG declared as application/octet-stream is checked and refused,
    // and so is plain text declared as image/png.
    if (isDeclaredImage || sniffed) await proveImage(bytes, part.mime, sniffed, () => flight.assertLive(), verify);
    urls.push(`data:${part.mime};base64,${Buffer.from(bytes).toString('base64')}`);
  }
  // A missing body counts as empty and names no placeholder, so it cannot take a snapshot.
  const filled = substitutePluginHttpResourceParts(body ?? '', urls);
  if (!filled.ok) throw new HttpRequestError(filled.code, 'the body does not name each snapshot exactly once');
  // Base64 makes 4 characters of 3 bytes, so snapshots within the limit can still fill a body
  // beyond it: 3 MB grow to 4 MB.
  assertBoundedHttpRequestBody(filled.body);
  return filled.body;
}
