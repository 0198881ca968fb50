import type { NativeProcessNotice } from '#contracts/plugin-api/native/results.ts';
import type { ServiceExit, ServiceOutput } from '#contracts/plugin-api/sidecars/answers.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';

export interface ServiceEventSink {
  readonly onOutput?: ((stream: ServiceOutput['stream'], chunk: string) => void) | undefined;
  readonly onExit: (code: number, error: string | undefined) => void;
  readonly onNativeState?: (notice: NativeProcessNotice) => void;
}

type ServiceEventApi = Pick<HostApi, 'onServiceOutput' | 'onServiceExit'>;
type ServiceEvent = ServiceOutput | ServiceExit;

/** Pieces of output kept for starts that the host has not answered yet. An exit is always kept. */
const MAX_EARLY_EVENTS = 1024;

/** Hands the events of a window's service processes to whoever started them. */
export class ServiceEventSinks {
  readonly #sinks = new Map<string, ServiceEventSink>();
  #early: ServiceEvent[] = [];
  #starts = 0;

  constructor(api: ServiceEventApi) {
    api.onServiceOutput((event) => this.#route(event));
    api.onServiceExit((event) => this.#route(event));
  }

  /** A short program can write and end before its id is known: while `start` runs, such events wait for `add`. */
  async whileStarting<Result>(start: () => Promise<Result>): Promise<Result> {
    this.#starts += 1;
    try {
      return await start();
    } finally {
      this.#starts -= 1;
      if (this.#starts === 0) this.#early = [];
    }
  }

  add(id: string, sink: ServiceEventSink): void {
    if (this.#sinks.has(id)) throw new Error(`Service ${id} is listened to already`);
    this.#sinks.set(id, sink);
    const own = this.#early.filter((event) => event.id === id);
    this.#early = this.#early.filter((event) => event.id !== id);
    for (const event of own) this.#route(event);
  }

  remove(id: string): void {
    this.#sinks.delete(id);
  }

  #route(event: ServiceEvent): void {
    const sink = this.#sinks.get(event.id);
    if (!sink) {
      if (this.#starts > 0 && (this.#early.length < MAX_EARLY_EVENTS || 'code' in event)) this.#early.push(event);
    } else if ('chunk' in event) sink.onOutput?.(event.stream, event.chunk);
    else if (event.nativeState) sink.onNativeState?.(event.nativeState);
    else sink.onExit(event.code, event.error);
  }
}

const opened = new WeakMap<ServiceEventApi, ServiceEventSinks>();

/** The window's one table. Its two subscriptions last as long as the page. */
export function openServiceEventChannels(api: ServiceEventApi): ServiceEventSinks {
  const sinks = opened.get(api) ?? new ServiceEventSinks(api);
  opened.set(api, sinks);
  return sinks;
}
