/*
 * Checks that texts follow the language held in module state, and that the English and Russian
 * catalogues agree. `messagesOf` flattens the nested groups into pairs of key and texts, and
 * `variablesOf` lists the variables of a text for comparing and filling in.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { localeForLanguage } from './languages.ts';
import { resolveLocalizedText } from './localized-text.ts';
import { formatMessage, messageSelectors } from './message-format.ts';
import * as groups from './messages/index.ts';
import type { Messages, MessageText } from './catalogue.ts';
import { isMessageText } from './texts.ts';
import { currentLanguage, initI18n, onLanguageChanged, setLanguage, t } from './translation.ts';

// The language outlives a test, even a failed one, so each starts again from Russian.
afterEach(() => setLanguage('ru'));

test('texts follow the current language, and listeners hear of a change', () => {
  const listener = vi.fn();
  const unsubscribe = onLanguageChanged(listener);
  // `de` falls back to the default, which is already current, so `setLanguage` returns before it
  // calls listeners.
  initI18n('de');
  expect(currentLanguage()).toBe('ru');
  expect(t('dialogs.save')).toBe('Сохранить');
  expect(listener).not.toHaveBeenCalled();
  setLanguage('en');
  expect(t('dialogs.save')).toBe('Save');
  expect(t('problems.position', { line: 1, column: 2 })).toBe('Ln 1, Col 2');
  unsubscribe();
  setLanguage('ru');
  expect(listener).toHaveBeenCalledTimes(1);
});

test.each([
  ['en', 'en-GB', 'en-GB'],
  ['en', 'fr-FR', 'en-US'],
  ['en', 'EN-gb', 'en-US'],
  ['en', 'en_GB', 'en-US'],
  ['en', 'en-x-private', 'en-US'],
  ['de', undefined, 'ru-RU'],
])('the locale of %s on a %s system is %s', (language, system, locale) => {
  expect(localeForLanguage(language, system)).toBe(locale);
});

test('a localized text resolves in the current language, else in English', () => {
  const plural = '{n, plural, few {few} other {other}}';
  setLanguage('ru');
  expect(resolveLocalizedText({ en: 'Name', ru: 'Имя' })).toBe('Имя');
  expect(resolveLocalizedText({ en: 'Name' })).toBe('Name');
  expect(resolveLocalizedText({ literal: plural }, 'ru', { n: 2 })).toBe('few');
  // Two is `few` by Russian plural rules but `other` by English ones: a fallback is formatted as
  // English although `ru` is passed.
  expect(resolveLocalizedText({ key: 'a.b', fallback: plural }, 'ru', { n: 2 })).toBe('other');
  expect(resolveLocalizedText('{{x}}')).toBe('{{x}}');
});

describe('every message', () => {
  test('takes the same variables in both languages', () => {
    const differing = messagesOf(groups).filter(([, { en, ru }]) => variablesOf(en) !== variablesOf(ru));
    expect(differing).toEqual([]);
  });

  test('is text alone once its variables are filled in', () => {
    // The number 2 fills placeholders and plural selectors alike; a brace left over means that
    // something stayed unfilled.
    const unfilled = messagesOf(groups).flatMap(([, { en, ru }]) =>
      [en, ru].filter((message) =>
        /[{}]/.test(
          formatMessage(
            message,
            Object.fromEntries(
              variablesOf(message)
                .split(' ')
                .map((name) => [name, 2]),
            ),
          ),
        ),
      ),
    );
    expect(unfilled).toEqual([]);
  });
});

/**
 * Descends until an entry is a message, so that `save` inside `dialogs` gets the key
 * `dialogs.save`.
 */
function messagesOf(group: Messages, prefix = ''): [string, MessageText][] {
  return Object.entries(group).flatMap(([name, entry]) =>
    isMessageText(entry) ? [[prefix + name, entry]] : messagesOf(entry, `${prefix}${name}.`),
  );
}

/**
 * Sorted and without duplicates, so that two results compare with `===`. Branches are messages
 * themselves and may hold further variables.
 */
function variablesOf(message: string): string {
  const { texts, selectors } = messageSelectors(message);
  const inBranches = selectors.flatMap(({ name, branches }) => [name, ...branches.map(variablesOf)]);
  const placeholders = texts.flatMap((text) => text.match(/(?<=\{\{\s*)[\w.-]+/g) ?? []);
  // A recursive call answers names joined by blanks, or an empty text when there are none; hence
  // the split and the filter.
  return [...new Set([...placeholders, ...inBranches].flatMap((names) => names.split(' ')))]
    .filter(Boolean)
    .toSorted()
    .join(' ');
}
