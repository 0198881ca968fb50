import type { KeyInput } from '#contracts/shared/shell/index.ts';
import type { PressedKey } from './pressed-keys.ts';

// A view's own policy may forbid every socket, so its frames speak through the browser's protocol, from the shell's world.

/** Takes a `ViewNote` as JSON. */
export const VIEW_BINDING = 'shellViewNote';
/** Takes a frame of the view's ports as Base64. */
export const VIEW_PORTS_GLOBAL = 'shellViewPorts';
/** The `ViewFrames` of a window's page. */
export const VIEW_FRAMES_GLOBAL = 'shellViewFrames';
/** Settles, in the world of a view's frame, what becomes of the keys that it keeps from its page. */
export const VIEW_KEYS_GLOBAL = 'shellViewKeys';
/** Marks a field for files by which a view's guard asks for none. */
export const GUARDS_FIELD = 'data-shell-guard';

/** How a document or an address came into the history. */
export type Arrival = 'push' | 'replace' | 'reload' | 'traverse';

export type ViewNote =
  | readonly ['entry', url: string, arrival: Arrival]
  | readonly ['title', title: string]
  | readonly ['loaded']
  | readonly ['focus', hasFocus: boolean]
  | readonly ['key', input: KeyInput]
  | readonly ['pressed', at: number]
  /** Whether its frame may have the keys, which no press led there. */
  | readonly ['asks']
  | readonly ['ports', frame: string];

/** The frames of a window's views, by the views' ids. */
export interface ViewFrames {
  /** Answers the new frame's element. */
  add(id: number, attributes: Readonly<Record<string, string>>): unknown;
  place(id: number, x: number, y: number, width: number, height: number, visible: boolean): void;
  focus(id: number): void;
  /** The person has pressed in a view. */
  pressed(id: number, at: number): void;
  /** When the person went from a view to elsewhere; null while they are there. A page may take the keyboard by itself. */
  leftAt(id: number): number | null;
  /** Has keys that went astray typed where the person is, once `type` is called. */
  wait(keys: readonly PressedKey[]): void;
  type(): void;
  remove(id: number): void;
}
