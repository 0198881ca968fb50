/*
 * Checks the strict reading of plugin messages, the two tests of a catalogue file, the choice of
 * locale tags, the forms of localized text and the changing of a manifest's texts. The message
 * tests go from the plain parser to the one that follows selectors into their branches, and the
 * catalogue test runs both verdicts on the same file to show where they differ.
 */
import { expect, test } from 'vitest';
import { isLocalizedText } from '../../contracts/localized-text.ts';
import { SAMPLE_CONTRIBUTIONS } from '../contributions/testing.ts';
import { pluginLocaleBundleIssue, pluginLocaleCatalogueIssue, resolvePluginLocaleTags } from './catalogues.ts';
import { mapPluginManifestLocalizedText } from './manifest-text.ts';
import { parsePluginMessage, pluginMessageVariables } from './messages.ts';

test('a message is literal text and placeholders in either kind of braces', () => {
  expect(parsePluginMessage('{{ b }} and {a}{b}.')).toEqual({
    ok: true,
    nodes: [
      { kind: 'placeholder', name: 'b' },
      { kind: 'literal', text: ' and ' },
      { kind: 'placeholder', name: 'a' },
      { kind: 'placeholder', name: 'b' },
      { kind: 'literal', text: '.' },
    ],
    placeholders: ['b', 'a'],
  });
  // The plain parser does not read selectors: a comma inside the braces is enough to refuse the
  // message.
  expect(parsePluginMessage('{n, plural, other {#}}')).toMatchObject({ reason: 'selector' });
});

test('the variables of a message include its selectors and those of their branches', () => {
  // The names are found in branches within branches and come back sorted, whatever their order in
  // the message: `n` and `kind` are selectors, the other three placeholders.
  const message = '{n, plural, one {{{z}}} other {# {kind, select, a {of {{m}}}}}}\n{{a}}';
  expect(pluginMessageVariables(message)).toEqual({ ok: true, placeholders: ['a', 'kind', 'm', 'n', 'z'] });
});

const nineBranches = Array.from({ length: 9 }, (_, number) => `=${number} {x}`).join(' ');

// The last column is the place of the fault. In "{a}}" the placeholder ends at 2 and the stray
// brace is at 3; the 33rd "{a}" begins at 32 * 3 = 96. In the last row 3 is counted within the
// branch body "ab {!}", not from the start of the message.
test.each([
  [7, 'type', 0],
  ['x'.repeat(4097), 'length', 4097],
  ['ab\u001b', 'control', 2],
  ['{a}}', 'unbalanced', 3],
  ['{{a}', 'unbalanced', 0],
  ['a {b c}', 'placeholderName', 2],
  ['{a}'.repeat(33), 'placeholders', 96],
  ['ab {n, plural, }', 'selector', 3],
  [`{n, plural, ${nineBranches}}`, 'selector', 0],
  ['{a, select, x {{b, select, y {{c, select, z {deep}}}}}}'.replaceAll('{{', '{ {'), 'selector', 1],
  ['long before {n, plural, one {ab {!}}}', 'placeholderName', 3],
])('a bad message is refused with its reason and place (%#)', (message, reason, at) => {
  expect(pluginMessageVariables(message)).toEqual({ ok: false, reason, at });
});

test.each([
  ['{"a.b":"{{n}}"}', null, null],
  ['[]', 'shape', { reason: 'shape' }],
  ['{"__proto__":"x"}', 'key', { reason: 'reservedKey', key: '__proto__' }],
  ['{"a b":"x"}', 'key', { reason: 'key', key: 'a b' }],
  ['{"a":{"b":"x"}}', 'value', { reason: 'depth', key: 'a' }],
  ['{"a":null}', 'value', { reason: 'message', key: 'a' }],
  ['{"a":"x}"}', null, { reason: 'unbalanced', key: 'a', at: 1 }],
])('the catalogue file %s gets both verdicts', (file, asCatalogue, asBundle) => {
  // The files are given as text because `JSON.parse` makes "__proto__" a key of its own, while an
  // object literal would set the prototype and leave no key to find.
  expect(pluginLocaleCatalogueIssue(JSON.parse(file))).toBe(asCatalogue);
  expect(pluginLocaleBundleIssue(JSON.parse(file))).toEqual(asBundle);
});

test('a chain goes from the most specific tag to the fallback, in the declared spelling', () => {
  const tags = ['en', 'en-GB', 'pt', 'pt-BR', 'pt-BR-aa', 'no tag'];
  expect(resolvePluginLocaleTags(tags, 'PT-br', 'en')).toEqual(['pt-BR', 'pt', 'en']);
  expect(resolvePluginLocaleTags(tags, 'pt-br-aa', 'en-gb')).toEqual(['pt-BR-aa', 'pt-BR', 'pt', 'en-GB']);
  // This tag is 65 units long, one over `MAX_LOCALE_TAG_LENGTH`, so it is skipped whole and not
  // even its "pt" is tried.
  expect(resolvePluginLocaleTags(tags, 'pt-'.padEnd(65, 'x'), 'en')).toEqual(['en']);
  expect(resolvePluginLocaleTags(tags, 'en', 'en')).toEqual(['en']);
  expect(resolvePluginLocaleTags(undefined, 'en', 'en')).toEqual([]);
});

test('localized text is a text, a reference or a record with English, and never a mix', () => {
  const valid = ['a', { literal: 'a' }, { key: 'a.b', fallback: 'a' }, { en: 'a', ru: 'б' }];
  const invalid = [' ', {}, { literal: ' ' }, { key: 'a', fallback: 'a', en: 'a' }, { ru: 'б' }, { en: 'a', ru: '' }];
  // One comparison covers both lists: a valid form that is refused or an invalid one that is
  // accepted changes the result.
  expect([...valid, ...invalid].filter(isLocalizedText)).toEqual(valid);
});

test('changing texts copies only the way to them', () => {
  const manifest = { name: 'Name', contributes: SAMPLE_CONTRIBUTIONS };
  const before = structuredClone(manifest);
  const { name, contributes } = mapPluginManifestLocalizedText(manifest, (text) =>
    ['Name', 'Fast', 'Select'].includes(text as string) ? 'changed' : text,
  );
  expect([name, contributes.settings[0].options[0].title, contributes.snippets[0].snippets[0].description]).toEqual(
    Array(3).fill('changed'),
  );
  // `toBe` asks for the very same object: a row or list without a changed text must not be copied.
  expect(contributes.settings[1]).toBe(SAMPLE_CONTRIBUTIONS.settings[1]);
  expect(contributes.views).toBe(SAMPLE_CONTRIBUTIONS.views);
  // The copy made beforehand shows that the input itself was left as it was.
  expect(manifest).toEqual(before);
});
