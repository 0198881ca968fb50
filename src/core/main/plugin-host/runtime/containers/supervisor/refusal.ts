/*
 * Turns whatever stops an open or a prewarm into a refusal with a code and a bounded text. Code
 * that knows the cause throws the error class with its code, and any other error is reported as
 * unavailable. The placement check and the timeout use the same class, so one conversion covers
 * them too.
 */
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginContainerRefusal } from '#contracts/plugin-api/workers/container-reports.ts';
import { PLUGIN_CONTAINER_CODES, type PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginContainerPlacement, PluginContainerWorkbench } from './contract.ts';
import { PLUGIN_CONTAINER_ERROR_LENGTH } from './limits.ts';

/** Why an open or a prewarm can't go on. */
export class OpenRefusal extends Error {
  override readonly name = 'OpenRefusal';
  readonly code: PluginContainerCode;

  constructor(code: keyof typeof PLUGIN_CONTAINER_CODES, text: string) {
    super(text);
    this.code = PLUGIN_CONTAINER_CODES[code];
  }
}

export function containerRefusalText(error: unknown): string {
  const text = error instanceof Error ? error.message : asText(error);
  // An error without a message still gets a text, and a long one is cut to the limit.
  return text.slice(0, PLUGIN_CONTAINER_ERROR_LENGTH) || 'the plugin container failed';
}

export function containerRefusal(error: unknown): PluginContainerRefusal {
  const code = error instanceof OpenRefusal ? error.code : PLUGIN_CONTAINER_CODES.unavailable;
  return { ok: false, code, error: containerRefusalText(error) };
}

export function assertPluginContainerPlacementCurrent(
  placement: PluginContainerPlacement,
  workbench: PluginContainerWorkbench,
): void {
  if (workbench.isDestroyed()) throw new OpenRefusal('unavailable', 'the window is gone');
  if (!placement.isCurrent()) throw new OpenRefusal('unavailable', 'the package is no longer admitted');
}

/** Settles as the work does, or rejects with the refusal when the time is over. */
export function withContainerOpenTimeout<Value>(
  clock: Clock,
  timeoutMs: number,
  work: Promise<Value>,
  refusal: () => OpenRefusal,
): Promise<Value> {
  const expiry = Promise.withResolvers<never>();
  const cancel = clock.after(timeoutMs, () => expiry.reject(refusal()));
  // Losing the race doesn't stop the work, it only ends the waiting. The timer is cancelled on
  // either outcome, so none stays behind after a quick open.
  return Promise.race([work, expiry.promise]).finally(cancel);
}
