/*
 * Runs small texts through `detectIndent` and then `indentInEffect`, so that each row checks the
 * detected step together with its fallback.
 */
import { Text } from '@codemirror/state';
import { expect, it } from 'vitest';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { detectIndent, indentInEffect } from './indentation.ts';

/**
 * Fixed at 4: rows with tabs or without a finding take their size from here, while a row that
 * expects 2 can only pass through a detected step.
 */
const settings = { ...DEFAULT_SETTINGS, tabSize: 4 };

it.each([
  ['two spaces', 'a\n  b\n    c\n', false, 2],
  ['equally many steps of two and four', 'a\n  b\nc\n    d\ne', false, 2],
  ['tabs', 'a\n\tb\n\t\tc\n  d', true, 4],
  ['one tab and nothing else', '\ta\nb', true, 4],
  ['no indentation', 'a\nb\n', false, 4],
  ['alignment only', 'a\n            b\n', false, 4],
  ['documented functions', '/**\n * Adds.\n * Numbers.\n */\nadd {\n    return;\n}\n'.repeat(3), false, 4],
  ['documented methods', 'class {\n  /**\n   * Adds.\n   */\n  add\n}\n'.repeat(3), false, 2],
])('%s', (_name, text, useTabs, size) => {
  expect(indentInEffect(settings, detectIndent(Text.of(text.split('\n'))))).toEqual({ useTabs, size });
});
