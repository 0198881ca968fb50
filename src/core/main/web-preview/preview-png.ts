import { promisify } from 'node:util';
import { PNG } from 'pngjs';
import { AGENT_IMAGE_CONTENT_LIMITS } from '#contracts/plugin-api/media/agent-images.ts';
import { WEB_PREVIEW_LIMITS } from '#contracts/shared/web-preview.ts';
import { assertScreenshotSize } from './captures.ts';
import { webPreviewFailure } from './failures.ts';

const SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
const HEADER_BYTES = 24;

/** Rejects unless the bytes are a whole PNG of the size that its header says, and small enough for an agent. */
export async function validatePreviewPng(png: Uint8Array): Promise<void> {
  const bytes = Buffer.from(png.buffer, png.byteOffset, png.length);
  const isPng = bytes.length >= HEADER_BYTES && SIGNATURE.equals(bytes.subarray(0, 8));
  if (!isPng || bytes.toString('latin1', 12, 16) !== 'IHDR') throw webPreviewFailure('web_preview_screenshot_invalid');
  const [width, height] = [bytes.readUInt32BE(16), bytes.readUInt32BE(20)];
  assertScreenshotSize(
    { width, height },
    Math.min(WEB_PREVIEW_LIMITS.screenshotPixels, AGENT_IMAGE_CONTENT_LIMITS.pixels),
  );
  const decoder = new PNG();
  // A broken image can fail more than once.
  decoder.on('error', () => {});
  const decoded = await promisify(decoder.parse.bind(decoder))(bytes).catch(() => null);
  if (!decoded || decoder.width !== width || decoder.height !== height) {
    throw webPreviewFailure('web_preview_screenshot_invalid');
  }
}
