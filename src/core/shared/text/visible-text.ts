/** Characters that show nothing themselves, break a line, or turn the direction of what follows. */
const HIDDEN = /[\0-\x1f\x7f-\x9f\u061c\u200b\u200e\u200f\u2028-\u202e\u2060\u2066-\u2069\ufeff]/g;

/**
 * A name as it is shown where a person decides by it: a file can't look like another one. Every character keeps its
 * place. Never use the result as a name.
 */
export function visibleText(name: string): string {
  return name.replace(HIDDEN, '\ufffd');
}
