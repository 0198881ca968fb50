/*
 * Checks how host paths are spelled, folded into tokens and expanded again. One set of roots
 * serves the folding and expanding cases, and the expected texts use short marks such as `<home>`,
 * which a helper turns into real tokens before comparing.
 */
import { expect, test } from 'vitest';
import {
  expandPluginRootFacts,
  foldPluginRootFacts,
  pluginRootFactToken,
  pluginRootHostSpelling,
} from './root-facts.ts';

/**
 * '/home/u/p' lies inside '/home/u', so the longer one has to win. '/' must not fold, or '/etc'
 * would lose its slash to a token. The last one is full of characters that mean something in a
 * pattern.
 */
const roots = new Map(
  Object.entries({ home: '/home/u', project: '/home/u/p', all: '/', share: '//nas/a', odd: 'C:/a+($&)' }),
);
const withTokens = (text: string) => text.replace(/<(\w+)>/g, (_all, name: string) => pluginRootFactToken(name));

test.each([
  [' C:\\a\\\\b\\ ', 'C:/a/b'],
  ['c:', 'c:/'],
  ['/', '/'],
  ['\\\\nas\\a\\', '//nas/a'],
  ['  ', ''],
  [undefined, ''],
])('%j is spelled %j', (path, spelling) => expect(pluginRootHostSpelling(path)).toBe(spelling));

test.each([
  ['/home/u/p/a /home/u/q', '<project>/a <home>/q'],
  ['/home/u/p2 /home/user (/home/u/p):', '<home>/p2 /home/user (<project>):'],
  ['sqlite:////home/u/p/db', 'sqlite:///<project>/db'],
  ['file:////nas/a/b', 'file://<share>/b'],
  ['C:/a+($&)/b /etc', '<odd>/b /etc'],
])('%s folds to %s and is written back as it was', (text, folded) => {
  expect(foldPluginRootFacts(text, roots)).toBe(withTokens(folded));
  expect(expandPluginRootFacts(withTokens(folded), roots)).toBe(text);
});

test('other separators fold too, and other letter case where the disk takes it', () => {
  expect(foldPluginRootFacts(String.raw`"\\\\nas\\a" \home\\u//p`, roots)).toBe(withTokens('"<share>" <project>'));
  expect(foldPluginRootFacts('/HOME/u', roots)).toBe('/HOME/u');
  expect(foldPluginRootFacts('/HOME/u', roots, { caseInsensitive: true })).toBe(withTokens('<home>'));
});

test('a token without a root is not written', () => {
  expect(() => expandPluginRootFacts(withTokens('<data>'), roots)).toThrow(
    expect.objectContaining({ code: 'root_fact_unknown', message: 'root_fact_unknown: no root is bound to data' }),
  );
});
