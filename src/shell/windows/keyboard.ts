import { setTimeout as pause } from 'node:timers/promises';
import type { ProtocolSession } from '../browser/protocol.ts';

const ATTEMPTS = 16;
const PAUSE_MS = 120;

/**
 * Which of the application's windows is to have the keyboard: the one for which it was asked last. Two that
 * both tried again until they had it would take it from each other, and chance would say who keeps it.
 */
export class Keyboard {
  #owner: ProtocolSession | null = null;
  #requests = 0;

  /** Brings a window to the front with the keyboard in its page. Answers whether the page has it. */
  async give(session: ProtocolSession): Promise<boolean> {
    this.#owner = session;
    const mine = ++this.#requests;
    for (let attempt = 0; attempt < ATTEMPTS && mine === this.#requests; attempt++) {
      session.tell('Page.bringToFront');
      await pause(PAUSE_MS, null, { ref: false });
      const answer = await session.ask('Runtime.evaluate', { expression: 'document.hasFocus()' }).catch(() => null);
      // Without an answer the page is gone.
      if (answer?.['result'].value !== false) return answer !== null && mine === this.#requests;
    }
    return false;
  }

  /**
   * For a window whose document was replaced: the browser may have left the keyboard with the first, empty one,
   * and then forgets to hand it on. Does nothing when another window was given the keyboard meanwhile.
   */
  async handOn(session: ProtocolSession): Promise<void> {
    if (this.#owner === session) await this.give(session);
  }
}
