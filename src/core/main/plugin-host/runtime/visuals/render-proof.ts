/** A render is handed to its plugin only once a decoder has found it to be what it claims. */
import { createHash } from 'node:crypto';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginVisualRenderVerdict } from '#contracts/plugin-api/media/visual-verdicts.ts';
import {
  type CompiledPluginVisualContract,
  pluginVisualRenderEnvelope,
} from '#contracts/plugin-api/views/visuals/contract.ts';
import { PLUGIN_VISUAL_LIMITS as LIMITS } from '#contracts/plugin-api/views/visuals/limits.ts';
import { PLUGIN_VISUAL_CODES, PLUGIN_VISUAL_RENDER_CODES } from '#contracts/plugin-api/views/visuals/refusals.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { VisualRefusal } from '#contracts/shared/channels/plugins/visuals.ts';
import type { VisualDecoder, VisualDecoderAnswer, VisualRenderStage } from './contract.ts';
import { refused } from './refusal.ts';

/**
 * Either the whole output or a refusal, so bytes can't be reached without checking `ok` first.
 */
export type RenderedBytes = { readonly ok: true; readonly bytes: Uint8Array } | VisualRefusal;

interface ProofRequest {
  readonly decoder: VisualDecoder | null;
  readonly contract: CompiledPluginVisualContract;
  readonly operationId: string;
}

/**
 * Sent where an operation needs no input, and used in place of a first part that has no bytes.
 */
const NOTHING = new Uint8Array();
const EXTENSIONS = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
  'application/pdf': 'pdf',
};

function unverified(detail: string): VisualRefusal {
  return refused(PLUGIN_VISUAL_RENDER_CODES.unverified, detail);
}

/** The whole of an output that came in parts; null when it is too large, or they don't add up. */
async function decodedBytes(
  decoder: VisualDecoder,
  first: Extract<VisualDecoderAnswer, { ok: true }>,
  maxBytes: number,
): Promise<Uint8Array | null> {
  // The defaults describe an output that came whole: one part, as long as the bytes in hand, so
  // the loop below doesn't run.
  const parts = [first.bytes ?? NOTHING];
  const { parts: count = 1, outputBytes: total = parts[0]!.length, token = '' } = first.facts;
  if (!isWholeNumber(count, 1) || !isWholeNumber(total, 0, maxBytes) || typeof token !== 'string') return null;
  let length = parts[0]!.length;
  for (let index = 1; index < count; index += 1) {
    const part = await decoder({ operation: 'blob.part', bytes: NOTHING, options: { token, index } });
    // An empty part fails too. With 10 bytes announced in three parts, 4, 4 and 2 add up; 4, 4 and
    // 3 stop here at 11.
    if (!part.ok || !part.bytes?.length || (length += part.bytes.length) > total) return null;
    parts.push(part.bytes);
  }
  return length === total ? Buffer.concat(parts) : null;
}

/** Answers the bytes to hand on: of a drawing, the sanitised ones. `pixels` is what a raster's header claims. */
export async function proved(
  { decoder, contract, operationId }: ProofRequest,
  mediaType: string,
  pixels: number | null,
  bytes: Uint8Array,
): Promise<RenderedBytes> {
  const envelope = pluginVisualRenderEnvelope(contract, operationId);
  // An operation without an envelope in the contract is refused the same way as a missing decoder.
  if (!decoder || !envelope) return unverified('no decoder realm is available');
  if (mediaType === 'image/svg+xml') {
    const answer = await decoder({ operation: 'svg.sanitize', bytes, options: { maxPixels: LIMITS.renderPixels } });
    if (!answer.ok && answer.code === 'decode_pixels_exceeded') {
      return refused(PLUGIN_VISUAL_CODES.renderTooManyPixels, answer.code);
    }
    if (!answer.ok) return unverified(answer.code);
    // The limit is applied to the sanitised document, since that is what the plugin gets.
    const sanitised = await decodedBytes(decoder, answer, envelope.maxBytes);
    if (!sanitised) return refused(PLUGIN_VISUAL_CODES.renderTooLarge, 'the sanitised document');
    // Sanitising can change the document, so the verdict is taken on the new bytes.
    const verdict = pluginVisualRenderVerdict(contract, operationId, sanitised);
    return verdict.ok ? { ok: true, bytes: sanitised } : verdict;
  }
  // Only a PDF may come without a pixel count, so below this point null means PDF.
  if (pixels === null && mediaType !== 'application/pdf') {
    return unverified(`${mediaType} has no structural preflight in this build`);
  }
  const answer = await decoder({ operation: pixels === null ? 'pdf.probe' : 'image.decode', bytes, options: {} });
  if (!answer.ok) return unverified(answer.code);
  // A header that claims 20000 pixels is met by a decoded 200 by 100. If the decoder names no
  // width or height, the product is NaN, which equals nothing, and the render is refused.
  const isAsClaimed = pixels === null || Number(answer.facts['width']) * Number(answer.facts['height']) === pixels;
  return isAsClaimed ? { ok: true, bytes } : unverified('the raster is not the size its header claims');
}

/**
 * Writes the bytes to the stage under one ticket and seals them with the digest of the whole. The
 * ticket is opened outside the `try`, because there is nothing to abort until it exists.
 */
export function stagePluginVisualRender(
  stage: VisualRenderStage,
  ownerId: string,
  installationId: string,
  bytes: Uint8Array,
  mediaType: string,
): PluginRef {
  const ticket = stage.beginGenerated(ownerId, installationId, bytes.length);
  try {
    // `at` moves by whole chunks, so the division gives the index 0, 1, 2 and so on; the last
    // chunk may be shorter. Empty output appends nothing and goes straight to the seal.
    for (let at = 0; at < bytes.length; at += LIMITS.chunkBytes) {
      const chunk = bytes.subarray(at, at + LIMITS.chunkBytes);
      stage.appendGenerated(ownerId, installationId, ticket, at / LIMITS.chunkBytes, chunk);
    }
    const digest = `sha256:${createHash('sha256').update(bytes).digest('hex')}`;
    // A media type outside the table gets the extension `bin`.
    const name = `render.${ownRow(EXTENSIONS, mediaType) ?? 'bin'}`;
    return stage.sealGenerated(ownerId, installationId, ticket, digest, { mediaType, name });
  } catch (error) {
    // Gives up the ticket after a failed append or seal, then passes the error on to the caller.
    stage.abortGenerated(ownerId, installationId, ticket);
    throw error;
  }
}
