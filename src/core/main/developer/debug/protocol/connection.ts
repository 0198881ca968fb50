import { t } from '#contracts/shared/i18n/translation.ts';
import { failuresIn } from '#core/shared/lifecycle/settle-all.ts';
import type { ProtocolJsonPool } from '../../../language-services/protocol/json-pool.ts';
import { ProtocolJsonReceiver } from '../../../language-services/protocol/json-receiver.ts';
import { DapMessageParser } from './message-parser.ts';
import { DapRequests } from './requests.ts';
import type { DapTransport } from './transport.ts';
import { recordIn, type DapRecord } from './untrusted.ts';

export type ProtocolRuntime = Pick<ProtocolJsonPool, 'retain'>;

export interface DapConnectionPorts {
  event(name: string, body: DapRecord): void;
  /** A request of the adapter's own. Answers whether it is granted. */
  request(command: string, args: DapRecord): boolean;
  /** The connection is of no further use. Never called after `close`. */
  lost(error: Error): void;
}

/** One conversation with an adapter over one transport: messages in, in their order, and requests out. */
export class DapConnection {
  readonly requests: DapRequests;
  readonly #transport: DapTransport;
  readonly #receiver: ProtocolJsonReceiver<unknown>;
  readonly #ports: DapConnectionPorts;
  readonly #initialized = Promise.withResolvers<void>();
  #closing: Promise<PromiseSettledResult<void>[]> | undefined;

  constructor(runtime: ProtocolRuntime, transport: DapTransport, requestMs: number, ports: DapConnectionPorts) {
    this.#transport = transport;
    this.#ports = ports;
    this.requests = new DapRequests(requestMs, {
      current: () => !this.isClosed,
      write: (bytes) => transport.write(bytes),
    });
    this.#receiver = new ProtocolJsonReceiver(runtime, new DapMessageParser(), {
      message: (message) => this.#receive(recordIn(message)),
      // A parser's own words would quote what the adapter sent.
      fail: (cause) => this.#lose(new Error(t('debug.adapterUnreadable'), { cause })),
      pause: () => transport.pause(),
      resume: () => (this.isClosed ? undefined : transport.resume()),
      deadlineAt: () => this.requests.deadlineAt(),
    });
  }

  /** A transport that is closed already is reported from within this call. */
  listen(): void {
    const lose = (cause?: Error): void => this.#lose(new Error(t('debug.adapterEnded'), { cause }));
    this.#transport.onData((chunk) => this.#receiver.push(chunk));
    this.#transport.onError(lose);
    this.#transport.onClose(() => lose());
  }

  get isClosed(): boolean {
    return this.#closing !== undefined;
  }

  /** Resolves with the "initialized" event, or when none can come any more. */
  get initialized(): Promise<void> {
    return this.#initialized.promise;
  }

  /** Answers what failed in closing. */
  async close(): Promise<unknown[]> {
    if (!this.#closing) {
      this.#closing = Promise.allSettled([this.#transport.close(), this.#receiver.close()]);
      this.requests.close();
      this.#initialized.resolve();
    }
    return failuresIn(await this.#closing);
  }

  #lose(error: Error): void {
    if (!this.isClosed) this.#ports.lost(error);
  }

  #receive(message: DapRecord): void {
    if (this.isClosed) return;
    const { type, event, command } = message;
    if (type === 'response') {
      this.requests.receive(message);
    } else if (type === 'request') {
      this.requests.respond(message, this.#ports.request(String(command), recordIn(message.arguments)));
    } else if (type === 'event' && typeof event === 'string') {
      if (event === 'initialized') this.#initialized.resolve();
      this.#ports.event(event, recordIn(message.body));
    }
  }
}
