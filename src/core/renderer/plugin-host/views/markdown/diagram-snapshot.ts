/*
 * Turns a diagram that a plugin holds as a resource into a sanitized SVG image behind a blob URL,
 * which the caller must release.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { FenceImage } from '../../../workbench/editor/preview/contract.ts';

/**
 * Four Base64 characters carry three bytes, so this admits at most 2,250,000 bytes of SVG.
 */
const MAX_DIAGRAM_BASE64_LENGTH = 3_000_000;

/** Both act for the plugin that holds the ref. */
export interface PluginResourceReader {
  readResourceBase64(ref: PluginRef): Promise<unknown>;
  closeResource(ref: PluginRef): Promise<unknown>;
}

/** Reads a resource as UTF-8 and closes it, whatever happens. `refusal` is the text for one too long or malformed. */
export async function takeResourceText(
  resources: PluginResourceReader,
  ref: PluginRef,
  maxBase64Length: number,
  refusal: string,
): Promise<string> {
  try {
    const base64 = await resources.readResourceBase64(ref);
    if (typeof base64 !== 'string' || base64.length > maxBase64Length || !/^[A-Za-z0-9+/]*={0,2}$/.test(base64)) {
      throw new Error(refusal);
    }
    // `fatal` makes invalid UTF-8 throw instead of becoming replacement characters.
    return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.fromBase64(base64));
  } finally {
    // A failed close is swallowed, so it replaces neither the text nor the error of the read.
    await resources.closeResource(ref).catch(() => undefined);
  }
}

export async function projectFenceSvg(resources: PluginResourceReader, ref: PluginRef): Promise<FenceImage> {
  const refusal = 'the diagram snapshot is too large or invalid';
  const svg = await takeResourceText(resources, ref, MAX_DIAGRAM_BASE64_LENGTH, refusal);
  const { sanitizeSvg } = await import('../../../workbench/editor/preview/safety/sanitize-svg.ts');
  const imageUrl = URL.createObjectURL(new Blob([sanitizeSvg(svg)], { type: 'image/svg+xml' }));
  let isHeld = true;
  return {
    imageUrl,
    release() {
      // Makes a second release do nothing.
      if (isHeld) URL.revokeObjectURL(imageUrl);
      isHeld = false;
    },
  };
}
