import { setTimeout as pause } from 'node:timers/promises';
import { isRunning } from '../browser/metrics.ts';
import { refuseAll } from '../browser/permissions.ts';
import type { Protocol, ProtocolSession } from '../browser/protocol.ts';

/** Nothing listens there: whatever passes every other guard ends at this proxy, and no name is ever looked up. */
const DEAD_PROXY = 'http://0.0.0.0:1';

/** The browser gives a page that doesn't answer half a second. A process that needs much longer was stopped. */
const CLOSING_MS = 1_500;
const LOOK_MS = 20;

/** A hidden page as the browser knows it. */
export interface HiddenTarget {
  readonly browser: ProtocolSession;
  /** A context for each page keeps two pages of one origin out of one process. */
  readonly context: string;
  /** Names the page, and its main frame as well. */
  readonly id: string;
  readonly session: ProtocolSession;
}

/** Opens an empty hidden page whose only road to the network leads to the host's port. */
export async function openHiddenTarget(protocol: Protocol, hostPort: number): Promise<HiddenTarget> {
  const { browser } = protocol;
  const { browserContextId } = await browser.ask('Target.createBrowserContext', {
    proxyServer: DEAD_PROXY,
    proxyBypassList: `<-loopback>;127.0.0.1:${hostPort}`,
  });
  try {
    refuseAll(browser, browserContextId);
    const { targetId } = await browser.ask('Target.createTarget', {
      url: 'about:blank',
      hidden: true,
      browserContextId,
    });
    const { sessionId } = await browser.ask('Target.attachToTarget', { targetId, flatten: true });
    return { browser, context: browserContextId, id: targetId, session: protocol.session(sessionId) };
  } catch (error) {
    browser.tell('Target.disposeBrowserContext', { browserContextId });
    throw error;
  }
}

/** Closes the page without asking it, and answers when its process and its context are gone. */
export async function closeHiddenTarget(target: HiddenTarget, processId: number | null): Promise<void> {
  const { browser, context, id, session } = target;
  // These fail only when there is nothing left to end.
  const ask = (method: string, parameters: Record<string, string>): Promise<unknown> =>
    browser.ask(method, parameters).catch(() => null);
  const detached = new Promise<void>((resolve) => session.onEnd(resolve));
  // Disposing of the context alone would leave the process running.
  void ask('Target.closeTarget', { targetId: id });
  if (processId === null) await Promise.race([detached, pause(CLOSING_MS, null, { ref: false })]);
  else await outwait(processId);
  await ask('Target.disposeBrowserContext', { browserContextId: context });
}

async function outwait(processId: number): Promise<void> {
  const deadline = performance.now() + CLOSING_MS;
  while (isRunning(processId)) {
    if (performance.now() > deadline) killProcess(processId);
    await pause(LOOK_MS);
  }
}

export function killProcess(processId: number): void {
  try {
    process.kill(processId, 'SIGKILL');
  } catch {
    // It has ended by itself meanwhile.
  }
}
