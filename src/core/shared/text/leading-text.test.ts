import { expect, it } from 'vitest';
import { leadingText } from './leading-text.ts';

it.each([
  ['    const a = ', 'const a = '],
  ['  return value.station.', '…lue.station.'],
  ['a long line 😀 = stations', '… = stations'],
  ['', ''],
])('shows of %j before a match %j', (before, expected) => expect(leadingText(before)).toBe(expected));
