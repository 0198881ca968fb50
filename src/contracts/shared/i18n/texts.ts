import type { Messages, MessageText } from './catalogue.ts';
import type { LanguageCode } from './languages.ts';
import * as groups from './messages/index.ts';

/** All messages of one language by their dotted keys. */
export type Texts = Readonly<Record<string, string>>;

const known = new Map<LanguageCode, Texts>();

/**
 * The texts of a language, or null while a page has not loaded them. The build puts them into one file a language, and
 * this module's place is taken by one that reads these: see `bin/texts.mjs`.
 */
export function textsOf(language: LanguageCode): Texts | null {
  const texts = known.get(language) ?? Object.fromEntries(entriesOf(groups, language, ''));
  known.set(language, texts);
  return texts;
}

/** To be awaited by a page before it shows a language. */
export async function loadTexts(language: LanguageCode): Promise<void> {
  textsOf(language);
}

export function isMessageText(entry: Messages | MessageText): entry is MessageText {
  return typeof entry['en'] === 'string';
}

function entriesOf(group: Messages, language: LanguageCode, prefix: string): [string, string][] {
  return Object.entries(group).flatMap(([name, entry]) =>
    isMessageText(entry) ? [[prefix + name, entry[language]]] : entriesOf(entry, language, `${prefix}${name}.`),
  );
}
