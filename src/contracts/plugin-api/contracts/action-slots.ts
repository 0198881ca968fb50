/** A person's gesture lends a plugin one slot of each class that it declared; the effect it unlocks spends it. */
export const ACTION_SLOT_CLASSES = Object.freeze([
  'dialog',
  'picker',
  'clipboard',
  'terminal-launch',
  'service-gesture',
  'agent-task-create',
] as const);
export type ActionSlotClass = (typeof ACTION_SLOT_CLASSES)[number];

/** One click never pays for everything; the answer to a dialog carries three. */
export const MAX_ACTION_CONTEXT_SLOTS = 4;

/** A gesture pays for what follows from it directly: time for a request or a short tool run, not for a later whim. */
export const ACTION_CONTEXT_TTL_MS = 30_000;

export const ACTION_CONTEXT_CONSUMED_REFUSAL = 'action_context_consumed';
/** No action of the person stands behind the call. */
export const CONSENT_REQUIRED_REFUSAL = 'consent_required';

/** How long a dialog may wait for the person before the plugin's call ends. */
export const PLUGIN_DIALOG_WAIT_TIMEOUT_MS = 10 * 60_000;

export function isActionSlotClass(value: unknown): value is ActionSlotClass {
  return ACTION_SLOT_CLASSES.some((slot) => slot === value);
}

/** Held by a manifest whose access to agent tasks includes "create". It is no capability. */
export const AGENT_TASK_CREATE_AUTHORITY = 'agent-task-create';

/** What a plugin must hold to declare a slot of each class. Null where the person's gesture alone is the authority. */
export const ACTION_SLOT_CAPABILITY: Readonly<Record<ActionSlotClass, string | null>> = Object.freeze({
  dialog: null,
  picker: null,
  clipboard: null,
  'terminal-launch': 'exec',
  'service-gesture': 'service',
  'agent-task-create': AGENT_TASK_CREATE_AUTHORITY,
});

export function actionSlotAuthorized(slot: ActionSlotClass, authorities: Iterable<string>): boolean {
  const needed = ACTION_SLOT_CAPABILITY[slot];
  return needed === null || [...authorities].includes(needed);
}
