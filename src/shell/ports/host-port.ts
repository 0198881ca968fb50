import type { Port, Remove } from '#contracts/shared/shell/index.ts';
import { Emitter } from '../emitter.ts';
import { PORT_MESSAGE_BYTES } from '../wire/limits.ts';
import type { Parcel, PortKind } from '../wire/port-table.ts';
import { decodePortValue, encodePortValue } from '../wire/port-values.ts';

/** What a waiting message costs besides its bytes. */
const PARCEL_BYTES = 256;

interface Events {
  message: [value: unknown, ports: readonly Port[]];
  close: [];
}

/** Takes a port's messages as they are, to carry them on. */
interface Carrier {
  message(parcel: Parcel<HostPort>): void;
  closed(): void;
}

export function createChannel(): [HostPort, HostPort] {
  return HostPort.pair();
}

/** A port in the host. Messages lie encoded, so one that only passes through to a page is packed once. */
export class HostPort implements Port {
  readonly #events = new Emitter<Events>();
  #other: HostPort | null = null;
  #waiting: Parcel<HostPort>[] = [];
  #waitingBytes = 0;
  #carrier: Carrier | null = null;
  #isStarted = false;
  #isDue = false;
  #isClosed = false;

  static pair(): [HostPort, HostPort] {
    const [one, other] = [new HostPort(), new HostPort()];
    one.#other = other;
    other.#other = one;
    return [one, other];
  }

  /** The host's ports as a connection's table needs them. */
  static readonly kind: PortKind<HostPort> = {
    pair: createChannel,
    listen(port, message, closed) {
      port.#carrier = { message, closed };
      port.start();
    },
    post(port, parcel) {
      // A page must not fill the host's memory through a port that nobody reads.
      if (port.#other && port.#other.#waitingBytes > PORT_MESSAGE_BYTES) throw new RangeError('The port is full');
      port.#send(parcel);
    },
    close: (port) => port.close(),
  };

  post(value: unknown, ports: readonly Port[] = []): void {
    const along = ports as readonly HostPort[];
    if (along.some((port) => port === this || port === this.#other || port.#isStarted))
      throw new TypeError("A port that is in use can't be handed over");
    this.#send({ bytes: encodePortValue(value), ports: [...along] });
  }

  start(): void {
    this.#isStarted = true;
    this.#wake();
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    closePortsOf(this.#waiting.splice(0));
    const other = this.#other;
    this.#other = null;
    if (!other) return;
    other.#other = null;
    other.#wake();
  }

  onMessage(listener: (value: unknown, ports: readonly Port[]) => void): Remove {
    return this.#events.on('message', listener);
  }

  onClose(listener: () => void): Remove {
    return this.#events.on('close', listener);
  }

  #send(parcel: Parcel<HostPort>): void {
    const other = this.#other;
    if (!other) {
      closePortsOf([parcel]);
      return;
    }
    other.#waiting.push(parcel);
    other.#waitingBytes += parcel.bytes.length + PARCEL_BYTES;
    other.#wake();
  }

  #wake(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    queueMicrotask(() => {
      this.#isDue = false;
      this.#deliverAll();
    });
  }

  #deliverAll(): void {
    if (this.#isStarted) {
      this.#waitingBytes = 0;
      for (const parcel of this.#waiting.splice(0)) this.#deliver(parcel);
    }
    if (this.#other || this.#waiting.length > 0) return;
    // A port that is on its way to somebody keeps the news until it is started there.
    if (this.#isStarted || this.#events.has('close')) this.#end();
  }

  #deliver(parcel: Parcel<HostPort>): void {
    if (this.#isClosed) closePortsOf([parcel]);
    else if (this.#carrier) this.#carrier.message(parcel);
    else {
      try {
        this.#events.emit('message', decodePortValue(parcel.bytes), parcel.ports);
      } catch (error) {
        console.error('[shell] a port brought a message that can’t be read:', error);
        closePortsOf([parcel]);
        this.#end();
      }
    }
  }

  #end(): void {
    if (this.#isClosed) return;
    this.close();
    this.#carrier?.closed();
    this.#events.emit('close');
  }
}

function closePortsOf(parcels: readonly Parcel<HostPort>[]): void {
  for (const { ports } of parcels) for (const port of ports) port.close();
}
