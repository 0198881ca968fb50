/*
 * Checks that hidden characters are replaced one for one while joined emoji stay whole.
 */
import { expect, test } from 'vitest';
import { visibleText } from './visible-text.ts';

test.each([
  ['\u202egnp.exe', '\ufffdgnp.exe'],
  ['a\nb\tc', 'a\ufffdb\ufffdc'],
  ['👩‍💻 Übung.ts', '👩‍💻 Übung.ts'],
])('%j is shown as %j', (name, shown) => expect(visibleText(name)).toBe(shown));
