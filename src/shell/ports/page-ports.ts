import type { Port } from '#contracts/shared/shell/index.ts';
import type { PortDelivery } from '../wire/notes.ts';
import { PortTable } from '../wire/port-table.ts';
import { createChannel, HostPort } from './host-port.ts';

/** The ports of one document. What is delivered before there is a road to it waits. */
export class PagePorts {
  readonly #deliveries: HostPort;
  readonly #pageEnd: HostPort;
  #table: PortTable<HostPort> | null = null;

  constructor() {
    [this.#deliveries, this.#pageEnd] = createChannel();
    // Nothing comes back on this one.
    this.#deliveries.onMessage((_, ports) => closeAll(ports));
    this.#deliveries.start();
  }

  /** To the bridge's listener of a channel, or with null to the page's own world. */
  deliver(channel: string | null, value: unknown, ports: readonly Port[]): void {
    this.#deliveries.post([channel, value] satisfies PortDelivery, ports);
  }

  connect(transmit: (frame: Uint8Array<ArrayBuffer>) => void): void {
    this.#table = new PortTable('host', HostPort.kind, this.#pageEnd, transmit);
  }

  /** Throws for a frame that the shell's page half would never send. */
  accept(frame: Uint8Array): void {
    if (!this.#table) throw new TypeError('A message came before any port');
    this.#table.accept(frame);
  }

  close(): void {
    this.#table?.close();
    this.#pageEnd.close();
  }
}

export function closeAll(ports: readonly Port[]): void {
  for (const port of ports) port.close();
}
