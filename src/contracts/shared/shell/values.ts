import type { BulkText } from './bulk-text.ts';

/**
 * A value that can travel between the host and a page. Absent (`undefined`) and `null` stay apart,
 * also as list items and record members, and byte arrays stay byte arrays.
 * A long text of a bulk channel reaches the host as a `BulkText`.
 */
export type Clone =
  | undefined
  | null
  | boolean
  | number
  | string
  | Uint8Array
  | BulkText
  | readonly Clone[]
  | { readonly [key: string]: Clone };

/** Takes back what the call that answered it set up: a listener, a handler. Later calls do nothing. */
export type Remove = () => void;

/** Passed to a listener that may forbid what is about to happen. It must decide in the same turn. */
export interface Veto {
  preventDefault(): void;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** A place on the screen, in screen coordinates that don't depend on the pixel density. */
export interface Rect extends Size {
  readonly x: number;
  readonly y: number;
}
