import type { Port, Remove } from '#contracts/shared/shell/index.ts';
import { Emitter } from '../emitter.ts';
import { createChannel, HostPort } from '../ports/host-port.ts';
import { closeAll, PagePorts } from '../ports/page-ports.ts';
import type { PortDelivery } from '../wire/notes.ts';
import { PortTable } from '../wire/port-table.ts';

/** `channel` is null for a window message. The ports are the page's ends. */
export type DeliveryListener = (value: unknown, ports: readonly Port[], channel: string | null) => void;

/** The ports of a fake page's documents. Both halves of the real connection run, without a socket between them. */
export class FakePorts {
  readonly #events = new Emitter<{ delivery: Parameters<DeliveryListener> }>();
  #hostHalf: PagePorts | null = null;
  #pageHalf: PortTable<HostPort> | null = null;

  /** Deliveries wait for `open` from now on. */
  hold(): void {
    this.#hostHalf = new PagePorts();
  }

  /** A document is there. */
  open(): void {
    const hostHalf = (this.#hostHalf ??= new PagePorts());
    const [first, deliveries] = createChannel();
    const pageHalf = new PortTable('page', HostPort.kind, first, (frame) =>
      queueMicrotask(() => hostHalf.accept(frame)),
    );
    this.#pageHalf = pageHalf;
    hostHalf.connect((frame) => queueMicrotask(() => pageHalf.accept(frame)));
    deliveries.onMessage((delivery, ports) => {
      const [channel, value] = delivery as PortDelivery;
      this.#events.emit('delivery', value, ports, channel);
    });
    deliveries.start();
  }

  deliver(channel: string | null, value: unknown, ports: readonly Port[]): void {
    if (this.#hostHalf) this.#hostHalf.deliver(channel, value, ports);
    else closeAll(ports);
  }

  onDelivery(listener: DeliveryListener): Remove {
    return this.#events.on('delivery', listener);
  }

  /** The document has ended. */
  close(): void {
    this.#hostHalf?.close();
    this.#pageHalf?.close();
    this.#hostHalf = null;
    this.#pageHalf = null;
  }
}
