/*
 * Builds the frozen refusal that visual code returns to its callers instead of throwing.
 */
import { visualRefusal } from '#contracts/plugin-api/views/visuals/refusals.ts';
import type { VisualRefusal } from '#contracts/shared/channels/plugins/visuals.ts';

export function refused(code: string, detail: unknown): VisualRefusal {
  return Object.freeze({ ok: false, ...visualRefusal(code, detail) });
}
