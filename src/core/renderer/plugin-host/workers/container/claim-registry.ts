import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  PLUGIN_CONTAINER_SESSION_PORTS,
  PLUGIN_CONTAINER_WINDOW_MESSAGE,
} from '#contracts/plugin-api/workers/container-session.ts';
import { isPluginContainerClaim, isPluginContainerId } from '#contracts/plugin-api/workers/container.ts';

type Waiter = (ports: readonly MessagePort[], sessionId: string) => void;

export interface PluginPortWindow {
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
}

/** Receives the ports that the host hands to this window, and closes those that nobody has asked for. */
export class ClaimRegistry {
  readonly #window: PluginPortWindow;
  readonly #waiters = new Map<string, Waiter>();
  #isListening = false;

  constructor(window: PluginPortWindow) {
    this.#window = window;
  }

  /** A claim is answered at most once. Answers how to stop waiting. */
  wait(claim: string, waiter: Waiter): () => void {
    // For the life of the page: ports may still come for a claim that was given up.
    if (!this.#isListening) this.#window.addEventListener('message', (event) => this.#receive(event));
    this.#isListening = true;
    this.#waiters.set(claim, waiter);
    return () => {
      if (this.#waiters.get(claim) === waiter) this.#waiters.delete(claim);
    };
  }

  #receive({ data, source, ports }: MessageEvent<unknown>): void {
    if (!isRecord(data) || data['type'] !== PLUGIN_CONTAINER_WINDOW_MESSAGE) return;
    const { claim, sessionId } = data;
    // A frame of this page can post to it too.
    const isSound =
      source === this.#window &&
      isPluginContainerClaim(claim) &&
      isPluginContainerId(sessionId) &&
      ports.length === PLUGIN_CONTAINER_SESSION_PORTS.workbench;
    const waiter = isSound && this.#waiters.get(claim);
    if (!waiter) {
      for (const port of ports) port.close();
      return;
    }
    this.#waiters.delete(claim);
    waiter(ports, sessionId);
  }
}
