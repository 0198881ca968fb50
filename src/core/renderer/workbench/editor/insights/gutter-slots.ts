import { Compartment, type Extension, type StateEffect } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/** The places of two columns in every code editor. Each stays empty, and takes no room, until it has marks. */
export const coverageSlot = new Compartment();
export const profileSlot = new Compartment();

export function coverageGutterExtension(): Extension {
  return coverageSlot.of([]);
}

export function profileGutterExtension(): Extension {
  return profileSlot.of([]);
}

/** Changes what a column shows; null takes the column away. */
export function fillSlot(
  view: EditorView,
  slot: Compartment,
  column: Extension,
  marks: StateEffect<unknown> | null,
): void {
  if (!marks) view.dispatch({ effects: slot.reconfigure([]) });
  else view.dispatch({ effects: slot.get(view.state) === column ? marks : [slot.reconfigure(column), marks] });
}
