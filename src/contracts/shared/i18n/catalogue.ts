import { FALLBACK_LANGUAGE, LANGUAGE_CODES, type LanguageCode } from './languages.ts';
import type * as groups from './messages/index.ts';
import { textsOf } from './texts.ts';

/** One message in every language of the interface, in the format of `formatMessage`. */
export interface MessageText {
  readonly en: string;
  readonly ru: string;
}

/** A group of messages. Each feature keeps its own in `messages/<group>.ts`. */
export interface Messages {
  readonly [name: string]: MessageText | Messages;
}

type KeysOf<Group, Prefix extends string> = {
  [Name in keyof Group & string]: Group[Name] extends MessageText
    ? `${Prefix}${Name}`
    : KeysOf<Group[Name], `${Prefix}${Name}.`>;
}[keyof Group & string];

/** The dotted path of a message: `"dialogs.save"`. */
export type MessageKey = KeysOf<typeof groups, ''>;

/** The text of a message in a language, or else in English, or in whichever is loaded. */
export function findText(key: string, language: LanguageCode): string | undefined {
  for (const code of [language, FALLBACK_LANGUAGE, ...LANGUAGE_CODES]) {
    const texts = textsOf(code);
    if (texts && Object.hasOwn(texts, key)) return texts[key];
  }
  return undefined;
}

/** A message in all languages, for whoever asks a person whose language another process knows. */
export function findMessage(key: string): MessageText | undefined {
  const en = findText(key, 'en');
  const ru = findText(key, 'ru');
  return en === undefined || ru === undefined ? undefined : { en, ru };
}

/** Also for a key that comes from outside the type system, such as a page attribute. */
export function isMessageKey(key: string): key is MessageKey {
  return findText(key, FALLBACK_LANGUAGE) !== undefined;
}
