/** The semantic tokens of a long document are numbers by the hundred thousand, which pass to a window as bytes. */
import { isRecord } from '#contracts/shared/records/members.ts';

/** Shorter lists pass as they are. */
const MIN_PACKED_NUMBERS = 2_000;

/** An answer to "textDocument/semanticTokens/full" with its `data` as bytes, if that is long and sound. */
export function packTokens(answer: unknown): unknown {
  const data = isRecord(answer) ? answer['data'] : undefined;
  if (!Array.isArray(data) || data.length < MIN_PACKED_NUMBERS) return answer;
  const numbers = Uint32Array.from(data as number[]);
  if (numbers.some((number, index) => number !== data[index])) return answer;
  return { ...(answer as object), data: new Uint8Array(numbers.buffer) };
}

export function unpackTokens(answer: unknown): unknown {
  const bytes = isRecord(answer) ? answer['data'] : undefined;
  if (!(bytes instanceof Uint8Array)) return answer;
  const numbers = new Uint32Array(bytes.slice().buffer);
  // Far quicker than `Array.from`, which asks an iterator for each.
  const data: number[] = [];
  for (let index = 0; index < numbers.length; index++) data.push(numbers[index]!);
  return { ...(answer as object), data };
}
