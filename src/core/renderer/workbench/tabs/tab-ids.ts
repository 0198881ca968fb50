let count = 0;

/** A new tab id, unique in this window. */
export function nextTabId(): string {
  return `tab-${++count}`;
}
