/*
 * Checks which texts are written plain and which quoted, with a real YAML parser confirming that
 * the plain ones read back as the same string.
 */
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { yamlScalar } from './yaml-scalar.ts';

test.each(['docs/read.me', 'a b', 'user@host:22', '1.2.3', '+x'])('%j stays plain', (text) => {
  expect(yamlScalar(text)).toBe(text);
  expect(parse(`key: ${text}`)).toEqual({ key: text });
});

test.each([
  '',
  'No',
  '~',
  'a: b',
  'a #b',
  'a:',
  'a ',
  '12',
  '1_000',
  '1.',
  '.5',
  'e5',
  '0x1F',
  '+0x1F',
  '+.inf',
  '-a',
  'a\n',
])('%j is quoted', (text) => expect(yamlScalar(text)).toBe(JSON.stringify(text)));
