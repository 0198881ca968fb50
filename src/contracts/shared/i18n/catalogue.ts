import * as groups from './messages/index.ts';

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

const catalogue: Messages = groups;
const found = new Map<string, MessageText>();

/** The message of a key that comes from outside the type system, such as a page attribute. */
export function findMessage(key: string): MessageText | undefined {
  const known = found.get(key);
  if (known) return known;
  let entry: Messages | MessageText | undefined = catalogue;
  for (const name of key.split('.')) {
    if (!entry || isMessageText(entry) || !Object.hasOwn(entry, name)) return undefined;
    entry = entry[name];
  }
  if (!entry || !isMessageText(entry)) return undefined;
  found.set(key, entry);
  return entry;
}

export function isMessageKey(key: string): key is MessageKey {
  return findMessage(key) !== undefined;
}

export function isMessageText(entry: Messages | MessageText): entry is MessageText {
  return typeof entry['en'] === 'string';
}
