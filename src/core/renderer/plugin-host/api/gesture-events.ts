import { viewEventActionSlots } from '#contracts/plugin-api/packages/contributions/commands.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';

/** The keys that press, submit or remove something. Typing and moving about are no request. */
const COMMIT_KEYS: ReadonlySet<string> = new Set(['Enter', ' ', 'Delete', 'F2']);

/** Whether an event of a plugin's view is an action of the person. */
export function isGestureEvent(event: string, data?: unknown): boolean {
  if (event !== 'keydown') return viewEventActionSlots(event).length > 0;
  const { key, repeat, ctrlKey, metaKey, altKey } = membersOf(data);
  if (typeof key !== 'string' || key === '' || repeat === true) return false;
  return ctrlKey === true || metaKey === true || (COMMIT_KEYS.has(key) && altKey !== true);
}
