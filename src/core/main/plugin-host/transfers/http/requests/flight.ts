import { t } from '#contracts/shared/i18n/translation.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { PageRoom } from '../../../../windows/page-room.ts';
import { assertPluginCallCurrent, type PluginCallActor } from '../../../runtime/broker/contract.ts';

/** Of the call that waits for the request. */
export type HttpCallControl = Pick<PluginCallActor, 'signal' | 'assertCurrent'>;

export interface FlightOptions {
  readonly clock: Clock;
  readonly pluginId: string;
  /** Given together: by the id the request can be cancelled, and it ends with the room. */
  readonly room?: PageRoom | undefined;
  readonly requestId?: string | undefined;
  readonly timeoutMs: number;
  readonly control?: HttpCallControl | undefined;
}

/** Registers work under its request id, which no other of the window has then. Answers its end. */
export function enterRequest(room: PageRoom, id: string, pluginId: string, controller: AbortController): () => void {
  if (room.disposed) throw new Error('http_owner_closed');
  if (room.requests.has(id)) throw new Error(t('ipcErrors.requestIdInUse', { id }));
  room.requests.set(id, { controller, pluginId });
  return () => {
    if (room.requests.get(id)?.controller === controller) room.requests.delete(id);
  };
}

/** One plain request from its first check to its answer, with everything that can end it early. */
export class PluginHttpRequestFlight {
  readonly timeoutMs: number;
  readonly controller = new AbortController();
  readonly #control: HttpCallControl | undefined;
  readonly #cleanups: (() => void)[] = [];

  constructor({ clock, room, requestId, pluginId, timeoutMs, control }: FlightOptions) {
    if (control) assertPluginCallCurrent(control);
    this.timeoutMs = timeoutMs;
    this.#control = control;
    const { controller } = this;
    if (room && requestId !== undefined) this.#cleanups.push(enterRequest(room, requestId, pluginId, controller));
    this.#cleanups.push(clock.after(timeoutMs, () => controller.abort('timeout')));
    if (!control) return;
    const cancel = (): void => controller.abort('cancelled');
    control.signal.addEventListener('abort', cancel, { once: true });
    this.#cleanups.push(() => control.signal.removeEventListener('abort', cancel));
    if (control.signal.aborted) cancel();
  }

  get signal(): AbortSignal {
    return this.controller.signal;
  }

  assertLive(): void {
    if (this.#control) assertPluginCallCurrent(this.#control);
    this.signal.throwIfAborted();
  }

  dispose(): void {
    for (const cleanup of this.#cleanups.splice(0)) cleanup();
  }
}
