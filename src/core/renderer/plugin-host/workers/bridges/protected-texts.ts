/** Texts that the window holds for one view of a plugin. Their plugin gets refs, and how much it may have held is bounded. */
import { PLUGIN_SENSITIVE_REF_LIMITS } from '#contracts/plugin-api/secrets/limits.ts';
import type { SensitiveTextRef } from '#contracts/plugin-api/secrets/refs.ts';
import {
  planPluginSensitiveText,
  type PLUGIN_SENSITIVE_TEXT_SOURCES,
} from '#contracts/plugin-api/secrets/sensitive-text.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { PluginRefRecord, PluginRefRegistry, PluginRefReservation } from '../../api/ref-registry.ts';

/** Room for the protected texts of one answer, and the view that may show them. Cancel it in a `finally`. */
export interface OutputReservation {
  readonly reservation: PluginRefReservation;
  readonly viewId: string;
}

export interface ProtectedTexts {
  readonly class: unknown;
  /** The leaves behind one ref. */
  readonly values: readonly string[];
}

/** The bytes that are held, by a plugin's registry and by the budget that all plugins of the window share. */
const heldBytes = new WeakMap<object, number>();

/** All or none. The registry itself counts the refs. */
export function publishProtectedTexts(
  registry: PluginRefRegistry,
  { reservation, viewId }: OutputReservation,
  source: (typeof PLUGIN_SENSITIVE_TEXT_SOURCES)[number],
  texts: readonly ProtectedTexts[],
): PluginRefRecord<{ readonly values: readonly string[] }, SensitiveTextRef>[] {
  const held = (holder: object): number => heldBytes.get(holder) ?? 0;
  const hold = (bytes: number): void => {
    for (const holder of [registry, registry.budget]) heldBytes.set(holder, held(holder) + bytes);
  };
  const { bytesPerGeneration, bytesPerApplication } = PLUGIN_SENSITIVE_REF_LIMITS.sensitiveText;
  const wanted = texts.flatMap(({ values }) => values).reduce((sum, text) => sum + utf8Length(text), 0);
  const fits = (): boolean =>
    held(registry) + wanted <= bytesPerGeneration && held(registry.budget) + wanted <= bytesPerApplication;
  // A view that draws the same again and again needs none of the older texts.
  if (wanted <= bytesPerGeneration) registry.closeOldestUntil('SensitiveTextRef', fits);
  let taken = 0;
  const records = reservation.publish((handle, revision, index) => {
    const { class: textClass, values } = texts[index]!;
    const mint = { source, class: textClass, handle, revision, view: viewId, protectedLeaf: true };
    const before = taken;
    const refs = values.map((text) => {
      const counts = { bytes: held(registry) + taken, applicationBytes: held(registry.budget) + taken };
      const plan = planPluginSensitiveText({ ...mint, text }, counts);
      if (!plan.ok) throw new Error(plan.refusal);
      taken += plan.bytes;
      return plan.ref;
    });
    const bytes = taken - before;
    const dto = refs.find(({ present }) => present) ?? refs[0]!;
    return { dto, payload: { values }, scope: viewId, onClose: () => hold(-bytes) };
  }, texts.length);
  hold(taken);
  return records;
}
