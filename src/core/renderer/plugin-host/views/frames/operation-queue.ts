/**
 * Queues a view's operations in arrival order and counts those that move the focus, so that asking
 * for focus needs no search. Taking advances a head index instead of shifting the array.
 */
export interface QueuedOp {
  readonly op: string;
}

export function isFocusOp({ op }: QueuedOp): boolean {
  return op === 'focus' || op === 'editor-focus';
}

/** The operations of one view that wait for a frame. It keeps nothing that was taken. */
export class PluginViewOperationQueue<Op extends QueuedOp> {
  #values: (Op | undefined)[] = [];
  #head = 0;
  #focusCount = 0;

  get length(): number {
    return this.#values.length - this.#head;
  }

  get holdsFocus(): boolean {
    return this.#focusCount > 0;
  }

  append(ops: readonly Op[]): void {
    for (const op of ops) {
      this.#values.push(op);
      if (isFocusOp(op)) this.#focusCount++;
    }
  }

  take(count: number): Op[] {
    const end = this.#head + Math.min(count, this.length);
    const taken = this.#values.slice(this.#head, end) as Op[];
    this.#values.fill(undefined, this.#head, end);
    this.#head = end;
    if (this.holdsFocus) this.#focusCount -= taken.filter(isFocusOp).length;
    // Drops the spent front once it exceeds half: with 10 values, taking 4 keeps the array, and 2
    // more cut it to 4.
    if (end * 2 > this.#values.length) {
      this.#values = this.#values.slice(end);
      this.#head = 0;
    }
    return taken;
  }
}
