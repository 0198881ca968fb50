/** The ref side of a gesture: how it is minted, and how one of its slots is spent or held. */
import {
  ACTION_CONTEXT_CONSUMED_REFUSAL,
  ACTION_CONTEXT_TTL_MS,
  isActionSlotClass,
  MAX_ACTION_CONTEXT_SLOTS,
  type ActionSlotClass,
} from '#contracts/plugin-api/contracts/action-slots.ts';
import { PluginRefRefusedError } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginRefRecord, PluginRefRegistry } from './ref-registry.ts';

export interface ActionContextPayload {
  readonly expiresAt: number;
  readonly open: Set<ActionSlotClass>;
  /** Taken by a host call that has yet to spend them or give them back. */
  readonly held: Set<ActionSlotClass>;
}
export type ActionContextRecord = PluginRefRecord<ActionContextPayload>;

/** Only the first call of either operation has an effect. */
export interface ActionSlotHold {
  readonly expiresAt: number;
  spend(): void;
  release(): void;
}

export function mintActionContext(
  registry: PluginRefRegistry,
  slots: readonly ActionSlotClass[],
  now = Date.now(),
): ActionContextRecord {
  const open = new Set(slots);
  if (open.size !== slots.length || slots.length > MAX_ACTION_CONTEXT_SLOTS) {
    throw new TypeError(`an action context carries 0..${MAX_ACTION_CONTEXT_SLOTS} slots of distinct classes`);
  }
  for (const slot of slots) {
    if (!isActionSlotClass(slot)) throw new TypeError(`not an action slot class: ${String(slot)}`);
  }
  return registry.mint('ActionContext', (handle, revision) => ({
    dto: { handle, revision },
    payload: { expiresAt: now + ACTION_CONTEXT_TTL_MS, open, held: new Set<ActionSlotClass>() },
  }));
}

export function consumeActionSlot(
  registry: PluginRefRegistry,
  ref: unknown,
  slot: ActionSlotClass,
  now = Date.now(),
): { readonly expiresAt: number } {
  const gesture = takeSlot(registry, ref, slot, now);
  closeIfEmpty(registry, gesture);
  return { expiresAt: gesture.payload.expiresAt };
}

/** Takes a slot out of the reach of the action's other handlers, while a host call gets ready to spend it. */
export function holdActionSlot(
  registry: PluginRefRegistry,
  ref: unknown,
  slot: ActionSlotClass,
  now = Date.now(),
  currentTime: () => number = Date.now,
): ActionSlotHold {
  const gesture = takeSlot(registry, ref, slot, now);
  const { expiresAt, open, held } = gesture.payload;
  held.add(slot);
  let settled = false;
  const settle = (giveBack: boolean): void => {
    settled = true;
    held.delete(slot);
    if (giveBack) open.add(slot);
    closeIfEmpty(registry, gesture);
  };
  return Object.freeze({
    expiresAt,
    spend() {
      if (settled) throw consumed('this hold is settled');
      settle(false);
    },
    release() {
      if (!settled) settle(expiresAt > currentTime() && registry.has('ActionContext', gesture.handle));
    },
  });
}

function takeSlot(registry: PluginRefRegistry, ref: unknown, slot: ActionSlotClass, now: number): ActionContextRecord {
  const gesture = registry.resolve<ActionContextPayload>('ActionContext', ref);
  if (gesture.payload.expiresAt <= now) {
    registry.close('ActionContext', gesture.handle);
    registry.refuse('ActionContext', 'this gesture expired');
  }
  if (!gesture.payload.open.delete(slot)) throw consumed(`this gesture carries no live ${slot} slot`);
  return gesture;
}

function closeIfEmpty(registry: PluginRefRegistry, { handle, payload }: ActionContextRecord): void {
  if (payload.open.size + payload.held.size === 0) registry.close('ActionContext', handle);
}

function consumed(sentence: string): PluginRefRefusedError {
  return new PluginRefRefusedError('ActionContext', ACTION_CONTEXT_CONSUMED_REFUSAL, sentence);
}
