/** Measures of long texts in bounded steps, for checks that must not hold their thread. */

const SLICE_LENGTH = 32 * 1024;
const SCRATCH_BYTES = 64 * 1024;
const OUTSIDE_BASE64 = /[^A-Za-z0-9+/]/;

const encoder = new TextEncoder();
/** Nothing is ever read from it, so measures that take turns can share it. */
let scratch: Uint8Array | undefined;

/** Yields the UTF-8 sizes of successive pieces of a text, without building its encoding. */
export function* utf8Chunks(value: string): Generator<number, void, undefined> {
  scratch ??= new Uint8Array(SCRATCH_BYTES);
  for (let index = 0; index < value.length;) {
    let end = Math.min(index + SLICE_LENGTH, value.length);
    if ((value.codePointAt(end - 1) ?? 0) > 0xffff) end -= 1;
    const { read, written } = encoder.encodeInto(value.slice(index, end), scratch);
    index += read;
    yield written;
  }
}

/** Answers whether a value is a text of at most so many UTF-8 bytes. */
export function* utf8TextWithinSteps(value: unknown, maxBytes: number): Generator<undefined, boolean, undefined> {
  if (typeof value !== 'string' || !Number.isSafeInteger(maxBytes) || value.length > maxBytes) return false;
  let bytes = 0;
  for (const written of utf8Chunks(value)) {
    bytes += written;
    if (bytes > maxBytes) return false;
    yield;
  }
  return true;
}

/** Answers the decoded size of padded standard base64, without decoding it. Any other text throws "EINVAL". */
export function* decodedBase64SizeSteps(value: string): Generator<undefined, number, undefined> {
  if (typeof value !== 'string' || value.length % 4 !== 0) throw invalidBase64();
  const padding = value.endsWith('==') ? 2 : value.endsWith('=') ? 1 : 0;
  const length = value.length - padding;
  for (let index = 0; index < length; index += SLICE_LENGTH) {
    if (OUTSIDE_BASE64.test(value.slice(index, Math.min(index + SLICE_LENGTH, length)))) throw invalidBase64();
    yield;
  }
  return (value.length / 4) * 3 - padding;
}

/** `decodedBase64SizeSteps` in one go; it throws alike. */
export function decodedBase64Size(value: string): number {
  const steps = decodedBase64SizeSteps(value);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

function invalidBase64(): Error {
  return Object.assign(new Error('Invalid base64 payload'), { code: 'EINVAL' });
}
