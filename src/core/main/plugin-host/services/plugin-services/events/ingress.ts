/*
 * Holds what a provider emits until the port can take it. `accept` checks, measures and copies an
 * event into a queue, and a single pump shifts the rows off and awaits `emit` for one before it
 * takes the next. The byte and event totals cover the waiting rows and the one in hand, and
 * `#release` lowers both when a row is finished or thrown away. After `dispose` nothing more is
 * taken in or started.
 */
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { isPluginWorkerClientMessage, type PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import { clonePluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { PLUGIN_SERVICE_EVENT_LIMITS as LIMITS } from '#core/shared/plugin-api/services/calls/limits.ts';

export type ProviderEvent = PluginMessage<'service-emit'>;

export interface ServiceEventIngressPorts {
  emit(event: ProviderEvent): Promise<unknown>;
  reportFailure(error: unknown): void;
}

/** Takes what one provider emits, and hands it on in order, one at a time. What finds no room is dropped. */
export class PluginMainServiceEventIngress {
  readonly #ports: ServiceEventIngressPorts;
  readonly #queue: { readonly event: ProviderEvent; readonly bytes: number }[] = [];
  #bytes = 0;
  #count = 0;
  #running: Promise<void> | undefined;
  #disposal: Promise<void> | undefined;

  constructor(ports: ServiceEventIngressPorts) {
    this.#ports = ports;
  }

  /** Also the one that is being handed on. */
  get active(): number {
    return this.#count;
  }

  /**
   * A malformed frame throws to the sender, while a lack of room is reported and the call returns
   * normally.
   */
  accept(event: unknown): void {
    if (this.#disposal) return;
    if (!isPluginWorkerClientMessage(event) || event.type !== 'service-emit') {
      throw pluginMainServiceRefused('service_event_invalid', 'The provider event frame is invalid');
    }
    const bytes = utf8Length(JSON.stringify(event.args));
    // Reaching the byte limit exactly is allowed: with a limit of 10 and 8 held, an event of 2
    // bytes fits and one of 3 is dropped.
    if (this.#count >= LIMITS.queued || this.#bytes + bytes > LIMITS.bytes) {
      this.#report(pluginMainServiceRefused('service_event_backpressure', 'The provider event ingress has no room'));
      return;
    }
    this.#queue.push({ event: { ...event, args: clonePluginWorkerValue(event.args) }, bytes });
    this.#bytes += bytes;
    this.#count += 1;
    this.#start();
  }

  /** Settles when the event that is being handed on has been. */
  dispose(): Promise<void> {
    if (!this.#disposal) {
      this.#disposal = this.#running ?? Promise.resolve();
      // Only waiting rows are released here; the row in hand gives its bytes back in the pump's
      // `finally`.
      for (const { bytes } of this.#queue.splice(0)) this.#release(bytes);
    }
    return this.#disposal;
  }

  #start(): void {
    if (this.#running || this.#disposal) return;
    this.#running = Promise.resolve()
      .then(() => this.#pump())
      .then(() => {
        this.#running = undefined;
        // An event accepted after the pump saw an empty queue, but before `#running` was cleared,
        // could not start a pump of its own.
        if (this.#queue.length > 0) this.#start();
      });
  }

  async #pump(): Promise<void> {
    while (!this.#disposal) {
      const row = this.#queue.shift();
      if (!row) return;
      try {
        await this.#ports.emit(row.event);
      } catch (error) {
        this.#report(error);
      } finally {
        this.#release(row.bytes);
      }
    }
  }

  #release(bytes: number): void {
    this.#bytes -= bytes;
    this.#count -= 1;
  }

  #report(error: unknown): void {
    try {
      this.#ports.reportFailure(error);
    } catch {
      // Nobody is left to tell.
    }
  }
}
