import { randomBytes } from 'node:crypto';
import { connect, type Socket } from 'node:net';
import { encodeTerminalControlFrame, TerminalControlFrameDecoder } from '../frames.ts';
import { MARKER_REPEAT_MS } from '../limits.ts';
import {
  BARRIER_KINDS,
  barrierMarker,
  type ChannelLeave,
  type CommandGrant,
  type ControlKind,
  type ControlPayloads,
  type ControlWelcome,
  TERMINAL_CONTROL_PROTOCOL,
} from '../protocol.ts';

export interface ControlClientOptions {
  readonly endpoint: string;
  readonly capability: string;
  readonly shell: string;
  readonly device: { print(text: string): Promise<void> };
}

/** A shell's end of the control channel: it keeps sequence and tokens. Ask it one thing at a time. */
export class ControlClient {
  /** Resolves when the channel has ended, for whatever reason. */
  readonly closed: Promise<void>;
  readonly #socket: Socket;
  readonly #device: ControlClientOptions['device'];
  readonly #answers: AsyncGenerator;
  #sessionId = '';
  #sequence = 0;

  /** Resolves when the host has answered the hello. */
  static async connect({ endpoint, capability, shell, device }: ControlClientOptions): Promise<ControlClient> {
    const client = new ControlClient(connect(endpoint), device);
    client.#write({
      protocols: [TERMINAL_CONTROL_PROTOCOL],
      shell,
      features: ['history-decision', 'location', 'input-snapshot'],
      capability,
    });
    client.#sessionId = ((await client.#answer()) as ControlWelcome).sessionId;
    return client;
  }

  private constructor(socket: Socket, device: ControlClientOptions['device']) {
    this.#socket = socket;
    this.#device = device;
    this.#answers = framesOf(socket);
    // An error closes the socket too.
    this.closed = new Promise((resolve) => void socket.on('error', () => {}).once('close', () => resolve()));
  }

  /** The id that the host grants the next command. */
  async openCommand(): Promise<string> {
    this.#write({ protocol: TERMINAL_CONTROL_PROTOCOL, sessionId: this.#sessionId, request: 'command.open' });
    return ((await this.#answer()) as CommandGrant).commandId;
  }

  /** For an event with a barrier, resolves when the host has met its marker. */
  async send<Kind extends ControlKind>(kind: Kind, payload: ControlPayloads[Kind]): Promise<void> {
    this.#sequence += 1;
    const envelope = {
      protocol: TERMINAL_CONTROL_PROTOCOL,
      sessionId: this.#sessionId,
      sequence: this.#sequence,
      kind,
      payload,
    };
    if (!BARRIER_KINDS.has(kind)) return this.#write(envelope);
    const barrier = randomBytes(16).toString('base64url');
    this.#write({ ...envelope, barrier });
    await this.#answer();
    const consumed = this.#answer();
    do await Promise.race([consumed, this.#device.print(barrierMarker(barrier))]);
    while (!(await settlesWithin(consumed, MARKER_REPEAT_MS)));
  }

  /** Has the host end the channel, and tell the person why. Never resolves: there is nothing more to do. */
  leave(reason: ChannelLeave['reason']): Promise<never> {
    this.#write({ protocol: TERMINAL_CONTROL_PROTOCOL, sessionId: this.#sessionId, request: 'channel.leave', reason });
    return new Promise(() => {});
  }

  /** Resolves when the terminal takes output. The host's time for a marker runs also after the person's Ctrl+S. */
  async untilOutputFlows(): Promise<void> {
    await this.#device.print('\0');
  }

  #write(message: object): void {
    this.#socket.write(encodeTerminalControlFrame(message));
  }

  /** The host answers in the order asked, and says nothing unasked. */
  async #answer(): Promise<unknown> {
    const next = await this.#answers.next();
    if (next.done) throw new Error('The host has closed the control channel');
    return next.value;
  }
}

async function* framesOf(socket: Socket): AsyncGenerator {
  const decoder = new TerminalControlFrameDecoder();
  for await (const chunk of socket) yield* decoder.push(chunk as Buffer);
}

async function settlesWithin(work: Promise<unknown>, timeMs: number): Promise<boolean> {
  const late = Promise.withResolvers<boolean>();
  const timer = setTimeout(late.resolve, timeMs, false);
  try {
    return await Promise.race([work.then(() => true), late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
