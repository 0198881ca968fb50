/**
 * Upper-cases a text; an empty one comes back empty.
 */
export function shout(text: string): string {
  return text.toUpperCase();
}
