/** One dialog is on screen at a time; the others wait in the order in which they were asked for. */
const waiting: (() => void)[] = [];
let isTaken = false;

/** Calls `open` when it is this dialog's turn. */
export function acquireDialog(open: () => void): void {
  if (isTaken) {
    waiting.push(open);
  } else {
    isTaken = true;
    open();
  }
}

export function releaseDialog(): void {
  const next = waiting.shift();
  isTaken = next !== undefined;
  next?.();
}
