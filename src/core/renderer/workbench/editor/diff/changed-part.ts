/** Where two lines differ: from `start` up to their own ends. */
export interface ChangedPart {
  readonly start: number;
  readonly leftEnd: number;
  readonly rightEnd: number;
}

/** The part of two lines that differs; null for lines that have little in common. */
export function changedPart(left: string, right: string): ChangedPart | null {
  const shorter = Math.min(left.length, right.length);
  let start = 0;
  while (start < shorter && left[start] === right[start]) start++;
  let tail = 0;
  while (tail < shorter - start && left[left.length - 1 - tail] === right[right.length - 1 - tail]) tail++;
  if (2 * (start + tail) < shorter) return null;
  // Characters of two units stay whole.
  if (start > 0 && isHighSurrogate(left, start - 1)) start--;
  if (tail > 0 && isLowSurrogate(left, left.length - tail)) tail--;
  return { start, leftEnd: left.length - tail, rightEnd: right.length - tail };
}

function isHighSurrogate(text: string, at: number): boolean {
  return (text.charCodeAt(at) & 0xfc00) === 0xd800;
}

function isLowSurrogate(text: string, at: number): boolean {
  return (text.charCodeAt(at) & 0xfc00) === 0xdc00;
}
