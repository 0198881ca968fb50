/** The notices of the system that the application shows. Its hidden page for them is no page of the driver's. */
import type { Browser, CDPSession } from 'playwright-core';

const ADDRESS = 'https://notices.shell.invalid/';

async function evaluateIn(session: CDPSession, sessionId: string, expression: string): Promise<unknown> {
  const answered = new Promise<string>((resolve) => {
    session.once('Target.receivedMessageFromTarget', ({ message }) => resolve(message));
  });
  const message = { id: 1, method: 'Runtime.evaluate', params: { expression, returnByValue: true } };
  await session.send('Target.sendMessageToTarget', { sessionId, message: JSON.stringify(message) });
  return (JSON.parse(await answered) as { result: { result: { value?: unknown } } }).result.result.value;
}

/** Null while there is no such page. */
async function run(browser: Browser, expression: string): Promise<unknown> {
  const session = await browser.newBrowserCDPSession();
  try {
    const { targetInfos } = await session.send('Target.getTargets', { filter: [{}] });
    const target = targetInfos.find(({ url }) => url === ADDRESS);
    if (!target) return null;
    const { sessionId } = await session.send('Target.attachToTarget', { targetId: target.targetId });
    return await evaluateIn(session, sessionId, expression);
  } finally {
    await session.detach();
  }
}

/** Each as "title: body". */
export async function noticesIn(browser: Browser): Promise<readonly string[]> {
  const shown = 'Array.from(globalThis.notices?.values() ?? [], ({ title, body }) => `${title}: ${body}`)';
  return ((await run(browser, shown)) ?? []) as string[];
}

/** The person clicks the oldest one. */
export async function clickNotice(browser: Browser): Promise<void> {
  await run(browser, 'notices.values().next().value.onclick()');
}
