const CARRIAGE_RETURN = 13;

/**
 * Start and end offset of every line of a text, one after the other. A line ends before its LF and a CR directly before
 * that; any other CR belongs to its line.
 */
export function lineOffsets(text: string): Int32Array {
  let count = 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count++;
  const offsets = new Int32Array(count * 2);
  let start = 0;
  for (let line = 0; line < count; line++) {
    const feed = text.indexOf('\n', start);
    let end = feed < 0 ? text.length : feed;
    if (feed > start && text.charCodeAt(feed - 1) === CARRIAGE_RETURN) end--;
    offsets[line * 2] = start;
    offsets[line * 2 + 1] = end;
    start = feed + 1;
  }
  return offsets;
}

/** The same lines without white space at their ends. */
export function trimmedOffsets(text: string, offsets: Int32Array): Int32Array {
  const isBlank = (at: number): boolean => text.charAt(at).trim() === '';
  const trimmed = offsets.slice();
  for (let cell = 0; cell < trimmed.length; cell += 2) {
    let start = trimmed[cell]!;
    let end = trimmed[cell + 1]!;
    while (start < end && isBlank(start)) start++;
    while (end > start && isBlank(end - 1)) end--;
    trimmed[cell] = start;
    trimmed[cell + 1] = end;
  }
  return trimmed;
}

/** Whether two parts of texts are equal, without cutting them out. */
export function isSameText(
  left: string,
  leftStart: number,
  leftEnd: number,
  right: string,
  rightStart: number,
  rightEnd: number,
): boolean {
  if (leftEnd - leftStart !== rightEnd - rightStart) return false;
  const shift = rightStart - leftStart;
  for (let at = leftStart; at < leftEnd; at++) {
    if (left.charCodeAt(at) !== right.charCodeAt(at + shift)) return false;
  }
  return true;
}
