/*
 * Sends symbols and tokens through packing and back: long answers must survive, short or unfit
 * ones stay unpacked, and oversized lists are cut.
 */
import { expect, test } from 'vitest';
import { finishSteps } from '../lifecycle/steps.ts';
import { MAX_DOCUMENT_SYMBOLS, packSymbolSteps, unpackSymbolSteps } from './packed-symbols.ts';
import { packTokens, unpackTokens } from './packed-tokens.ts';

const symbol = (name: string, children: readonly unknown[] = []) => ({ name, kind: 5, children });

test('a long tree of symbols is the same after its way as texts', () => {
  const methods = (owner: number) => Array.from({ length: 40 }, (_, index) => symbol(`m${owner}.${index}`));
  const classes = Array.from({ length: 30 }, (_, index) => symbol(`C${index}`, methods(index)));
  const answer = [...classes, symbol('last\nname', [symbol('deep', [symbol('deeper')])])];
  const texts = finishSteps(packSymbolSteps(answer))!;
  // 30 classes, 1200 methods and the last 3 symbols make 1233 rows, which at 250 a text fill five
  // texts.
  expect(texts.length).toBeGreaterThan(3);
  expect(finishSteps(unpackSymbolSteps(texts))).toEqual(answer);
});

test.each([
  ['a short list', [symbol('a')]],
  ['no answer', null],
  ['a record', { name: 'a' }],
])('%s stays as it is', (_name, answer) => {
  expect(finishSteps(packSymbolSteps(answer))).toBeNull();
});

test('a server’s endless or odd list is cut, and harms nothing', () => {
  // The third entry's children are no list, so it is packed whole; unpacking gives it an empty
  // list instead.
  const odd = [null, 7, { children: 'none' }, ...Array.from({ length: MAX_DOCUMENT_SYMBOLS }, () => symbol('a'))];
  const back = finishSteps(unpackSymbolSteps(finishSteps(packSymbolSteps(odd))!));
  expect(back).toHaveLength(MAX_DOCUMENT_SYMBOLS);
  expect(back.slice(0, 2)).toEqual([null, 7]);
  let chain = symbol('end');
  for (let depth = 0; depth < 20_000; depth++) chain = symbol('a', [chain]);
  // Only the first 32 levels are visited, and 32 symbols are too few to pack.
  expect(finishSteps(packSymbolSteps([chain]))).toBeNull();
});

test('numbers of tokens pass as bytes, unless one of them is none', () => {
  const data = Array.from({ length: 5_000 }, (_, index) => index * 7);
  const answer = { resultId: '1', data };
  const packed = packTokens(answer) as { readonly data: unknown };
  expect(packed.data).toBeInstanceOf(Uint8Array);
  expect(unpackTokens(packed)).toEqual(answer);
  // As unsigned 32-bit numbers these turn into others, such as -1 into 4294967295 and 2 ** 32 into
  // 0, so the comparison with the list fails and the same object comes back.
  for (const other of [-1, 1.5, 2 ** 32, 'x', null]) {
    const odd = { data: [...data, other] };
    expect(packTokens(odd)).toBe(odd);
  }
  expect(unpackTokens(packTokens({ data: [1] }))).toEqual({ data: [1] });
  expect(unpackTokens(packTokens(null))).toBeNull();
});
