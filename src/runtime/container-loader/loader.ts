/*
 * Routes the messages of one container to its sessions and opens new ones. An opening waits in a
 * map of its own while its source is verified, and moves to the sessions once that has succeeded.
 * Ports that arrive with a message either go to a new session or are closed. The reply to an
 * opening is that the session has opened, or that it has ended with a code.
 */
import {
  isPluginContainerMainToLoader,
  type PluginContainerLoaderToMain,
} from '#contracts/plugin-api/workers/container-messages.ts';
import { PLUGIN_CONTAINER_CODES, type PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import { pluginRealmOrigin } from '#contracts/plugin-api/workers/runtime-graph.ts';
import type { LoaderPrimitives } from './contract.ts';
import { admittedSource, closePorts } from './resources.ts';
import { LoaderSession, type SessionOpening } from './session.ts';

/** Holds the sessions that the host opens in one container. No plugin code runs here: that is for workers alone. */
export class PluginContainerLoader {
  readonly #primitives: LoaderPrimitives;
  readonly #send: (message: PluginContainerLoaderToMain) => void;
  readonly #sessions = new Map<string, LoaderSession>();
  /** How to abort each opening that still waits for its source's verification. */
  readonly #opening = new Map<string, () => void>();

  /** Throws in a page that is no container. */
  constructor(primitives: LoaderPrimitives, send: (message: PluginContainerLoaderToMain) => void) {
    pluginRealmOrigin(primitives.origin);
    this.#primitives = primitives;
    this.#send = send;
  }

  get size(): number {
    return this.#sessions.size;
  }

  /** One message of the bootstrap port. */
  async receive(message: unknown, ports: readonly MessagePort[] = []): Promise<void> {
    if (!isPluginContainerMainToLoader(message)) return closePorts(ports);
    if (message.type === 'session-open') return this.#open(message, ports);
    // Only an opening has a use for ports; those of other messages would otherwise stay open.
    closePorts(ports);
    const session = this.#sessions.get(message.sessionId);
    if (message.type === 'compute-source') return session?.compute.answer(message);
    // What remains is a message that ends the session. An opening still under way is aborted, and
    // neither case sends a reply.
    this.#opening.get(message.sessionId)?.();
    session?.end();
  }

  async #open(opening: SessionOpening, ports: readonly MessagePort[]): Promise<void> {
    const { sessionId } = opening;
    // An answer would be taken for the first session of that id.
    if (this.#sessions.has(sessionId) || this.#opening.has(sessionId)) return closePorts(ports);
    const abort = (): void => {
      this.#opening.delete(sessionId);
      closePorts(ports);
    };
    const refuse = (code: PluginContainerCode): void => {
      abort();
      this.#send({ type: 'session-ended', sessionId, code });
    };
    const [data, control] = ports;
    // There must be exactly two ports, data first and control second.
    if (!data || !control || ports.length > 2) return refuse(PLUGIN_CONTAINER_CODES.frameRefused);

    this.#opening.set(sessionId, abort);
    const primitives = this.#primitives;
    // A failure of the verification itself counts as a refused source.
    const source = await admittedSource(opening, primitives, opening.builtinStd).catch(() => null);
    // After an abort the id is gone from the map, or belongs to a newer opening with its own abort
    // function.
    if (this.#opening.get(sessionId) !== abort) return;
    if (source === null) return refuse(PLUGIN_CONTAINER_CODES.sourceRefused);
    try {
      const ended = (): void => void this.#sessions.delete(sessionId);
      const session = new LoaderSession(opening, data, control, { primitives, send: this.#send, ended });
      this.#opening.delete(sessionId);
      // Stored before the start, so that the catch can end a session whose start throws.
      this.#sessions.set(sessionId, session);
      session.start();
      this.#send({ type: 'session-opened', sessionId });
    } catch {
      // Ended without a code, this sends nothing, so the refusal below is the one message about
      // the failure.
      this.#sessions.get(sessionId)?.end();
      refuse(PLUGIN_CONTAINER_CODES.unavailable);
    }
  }
}
