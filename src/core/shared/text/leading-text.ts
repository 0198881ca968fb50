/** Leaves room for a word that follows in a panel at its least width. */
const MAX_LEADING_UNITS = 12;
/** Enough to tell where in a line something stands. */
const MIN_LEADING_UNITS = 4;

/**
 * What a row shows of the line before the place it is about: only its end, so that the place stays in view. A second word
 * there, `secondUnits` long, takes its room from this text. A wider view gives more `room`.
 */
export function leadingText(before: string, secondUnits = 0, room = MAX_LEADING_UNITS): string {
  const text = before.trimStart();
  const units = Math.max(MIN_LEADING_UNITS, room - secondUnits);
  if (text.length <= units) return text;
  // Not half a character at the cut.
  return `…${text.slice(-units).replace(/^[\udc00-\udfff]/, '')}`;
}
