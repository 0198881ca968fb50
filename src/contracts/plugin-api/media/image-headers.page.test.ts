/*
 * Lets the browser encode one canvas in several formats and checks that the sniffer and the header
 * reader agree on the result. Each file is then cut at every shorter length: a cut must either
 * still give the full size or be refused as unreadable.
 */
import { describe, expect, it } from 'vitest';
import { pluginDecodeHeaderFacts } from './image-headers.ts';
import { pluginVisualSniffMediaTypes } from './sniffing.ts';

async function written(type: string, quality: number, alpha: boolean): Promise<Uint8Array> {
  // The sides differ and 301 needs more than one byte, so swapped sides or a wrong byte order
  // would show.
  const canvas = new OffscreenCanvas(301, 17);
  const context = canvas.getContext('2d', { alpha })!;
  context.fillStyle = '#c84';
  context.fillRect(3, 3, 90, 9);
  return new Uint8Array(await (await canvas.convertToBlob({ type, quality })).arrayBuffer());
}

describe('an image that the browser wrote', () => {
  it.each([
    ['image/png', 1, true],
    ['image/jpeg', 0.8, false],
    ['image/webp', 0.8, true],
    ['image/webp', 0.8, false],
    ['image/webp', 1, true],
  ])('as %s (quality %d, alpha %s) reads back with its size, and with no other when cut short', async (...form) => {
    const [type] = form;
    const bytes = await written(...form);
    const whole = { ok: true, facts: { width: 301, height: 17 } };
    expect(pluginVisualSniffMediaTypes(bytes)).toEqual([type]);
    expect(pluginDecodeHeaderFacts(type, bytes)).toEqual(whole);
    for (let length = 0; length < bytes.length; length += 1) {
      const cut = bytes.slice(0, length);
      const answer = pluginDecodeHeaderFacts(type, cut);
      expect(answer).toMatchObject(answer.ok ? whole : { code: 'decode_header_unreadable' });
      // A cut may lose its type or pass for text, as a bare "RIFF" does, but it never shows two
      // types.
      expect(pluginVisualSniffMediaTypes(cut).length).toBeLessThan(2);
    }
  });
});
