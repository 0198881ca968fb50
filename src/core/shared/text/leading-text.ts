/** Leaves room for what follows in a panel at its least width. */
const MAX_LEADING_UNITS = 12;

/** What a row shows of the line before the place it is about: only its end, so that the place stays in view. */
export function leadingText(before: string): string {
  const text = before.trimStart();
  if (text.length <= MAX_LEADING_UNITS) return text;
  // Not half a character at the cut.
  return `…${text.slice(-MAX_LEADING_UNITS).replace(/^[\udc00-\udfff]/, '')}`;
}
