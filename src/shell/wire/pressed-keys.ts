/** A key press that was kept from the page that it went to. */
export interface PressedKey {
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  readonly shiftKey: boolean;
  /** By the clock that all pages share. */
  readonly at: number;
}
