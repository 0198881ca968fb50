/*
 * Turns a value into one byte array and back, so that it fits the bytes of a port's message. The
 * encoded form is a four-byte length, a JSON head of that length, then the byte arrays end to end.
 * The head lists their lengths, and by these the decoder cuts them apart again, once it has
 * checked that they add up to exactly the size that came.
 */
import { PORT_MESSAGE_BYTES, PORT_MESSAGE_ITEMS } from './limits.ts';
import { packValue, unpackValue } from './values.ts';
import { splitBytes } from './frames.ts';

type Head = readonly [json: unknown, marked: 0 | 1, byteLengths: readonly number[]];

const LENGTH_BYTES = 4;
/**
 * Long strings stay within the JSON here, so packing yields no texts and the decoder can pass an
 * empty list.
 */
const isNoText = (): boolean => false;
const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** A port's message as bytes: the length of its JSON, that, and its byte arrays. Throws for what can't travel. */
export function encodePortValue(value: unknown): Uint8Array {
  const { json, marked, bytes } = packValue(value, isNoText, PORT_MESSAGE_ITEMS);
  const head: Head = [json, marked ? 1 : 0, bytes.map((one) => one.byteLength)];
  const text = encoder.encode(JSON.stringify(head));
  const parts = [text, ...bytes];
  const length = parts.reduce((sum, part) => sum + part.byteLength, LENGTH_BYTES);
  if (length > PORT_MESSAGE_BYTES) throw new RangeError("A message this large can't be sent");
  const encoded = new Uint8Array(length);
  new DataView(encoded.buffer).setUint32(0, text.byteLength);
  let at = LENGTH_BYTES;
  for (const part of parts) {
    encoded.set(part, at);
    at += part.byteLength;
  }
  return encoded;
}

export function decodePortValue(encoded: Uint8Array): unknown {
  // The bytes may be a view into a larger buffer, hence the offset. Fewer than four bytes make
  // DataView throw.
  const end = LENGTH_BYTES + new DataView(encoded.buffer, encoded.byteOffset, LENGTH_BYTES).getUint32(0);
  const [json, marked, lengths] = JSON.parse(decoder.decode(encoded.subarray(LENGTH_BYTES, end))) as Head;
  // Negative lengths would have the same bytes copied again and again.
  const isWhole =
    lengths.every((length) => Number.isInteger(length) && length >= 0) &&
    lengths.reduce((sum, length) => sum + length, end) === encoded.byteLength;
  if (!isWhole) throw new TypeError('Malformed message');
  return marked ? unpackValue(json, splitBytes(encoded, end, lengths), []) : json;
}
