import { setTimeout as pause } from 'node:timers/promises';
import type { ProtocolSession } from '../browser/protocol.ts';

const ATTEMPTS = 16;
const PAUSE_MS = 120;

/**
 * Brings a new window to the front with the keyboard in its page. The browser may have left the keyboard
 * with the first, empty document, and then forgets to hand it on.
 */
export async function takeKeyboard(session: ProtocolSession): Promise<void> {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    session.tell('Page.bringToFront');
    await pause(PAUSE_MS, null, { ref: false });
    const answer = await session.ask('Runtime.evaluate', { expression: 'document.hasFocus()' }).catch(() => null);
    // Without an answer the page is gone.
    if (answer?.['result'].value !== false) return;
  }
}
