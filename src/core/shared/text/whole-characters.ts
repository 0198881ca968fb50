/**
 * The first part of a text of which `remaining` units are left, without a character that it cuts in two: each part is
 * encoded by itself.
 */
export function wholeCharacters(part: string, remaining: number): string {
  const last = part.charCodeAt(part.length - 1);
  const isCut = part.length > 1 && part.length < remaining && last >= 0xd800 && last < 0xdc00;
  return isCut ? part.slice(0, -1) : part;
}
