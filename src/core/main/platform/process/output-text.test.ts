/*
 * Pins how program output becomes text, both piece by piece through a decoder and as a whole.
 * Valid UTF-8 wins; other bytes go through the code page that the callback answers, or become
 * U+FFFD when it answers 0.
 */
import { expect, test } from 'vitest';
import { asUtf8, createStreamDecoder, decodeOutput } from './output-text.ts';

const utf8 = (text: string): Uint8Array => Buffer.from(text);
const none = (): number => 0;

test('a character cut between chunks comes out whole, whatever the cut', () => {
  const text = 'a€😀я\n';
  const bytes = utf8(text);
  // The text takes 1 + 3 + 4 + 2 + 1 = 11 bytes; cut 2 leaves one byte of `€` in the first chunk.
  for (let cut = 2; cut < bytes.length; cut += 1) {
    const decoder = createStreamDecoder(none);
    expect(decoder.push(bytes.subarray(0, cut)) + decoder.push(bytes.subarray(cut)) + decoder.flush()).toBe(text);
  }
});

test('what is not UTF-8 is read in the code page of the console', () => {
  const decoder = createStreamDecoder(() => 866);
  expect(decoder.push(Uint8Array.of(0x8f, 0xe0, 0xa8, 0xa2, 0xa5, 0xe2, 0x21))).toBe('Привет!');
  expect(decoder.push(utf8('мир'))).toBe('мир');
  // 0xe2 could begin a UTF-8 character, so it is held until the flush reads it as code page 866.
  expect(decoder.push(Uint8Array.of(0x41, 0xe2))).toBe('A');
  expect(decoder.flush()).toBe('т');
  expect(decoder.flush()).toBe('');
  expect(decodeOutput(Uint8Array.of(0x81, 0x21, 0xff, 0x21), () => 850)).toBe('ü!\u00a0!');
  expect(decodeOutput(Uint8Array.of(0x82, 0xa0, 0x21), () => 932)).toBe('あ!');
  expect(decodeOutput(Uint8Array.of(0xff, 0x21, 0x21, 0x21), none)).toBe('\ufffd!!!');
});

test('a first chunk that is only half a character is not held back', () => {
  expect(createStreamDecoder(none).push(Uint8Array.of(0xe2, 0x82))).toBe('\ufffd');
});

test('a complete output is UTF-8 when at most its last character is cut', () => {
  // Five of six bytes: the halved `р` is dropped.
  expect(asUtf8(utf8('мир').subarray(0, 5))).toBe('ми');
  expect(asUtf8(Uint8Array.of(0x41, 0xe2))).toBeUndefined();
  expect(asUtf8(Uint8Array.of(0xff, 0x41, 0x41, 0x41, 0x41))).toBeUndefined();
  expect(asUtf8(new Uint8Array())).toBe('');
});
