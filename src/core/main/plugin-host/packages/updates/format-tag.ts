import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

/** Reads the version of a document whose `format` is the name, "@" and a number. */
export function taggedFormatVersion(name: string): (text: string) => number | null {
  const tag = new RegExp(`^${name}@(\\d+)$`);
  return (text) => {
    try {
      const { format } = membersOf(JSON.parse(text));
      return (typeof format === 'string' && Number(tag.exec(format)?.[1])) || null;
    } catch {
      return null;
    }
  };
}
