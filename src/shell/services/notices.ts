import type { Notice, Shell } from '#contracts/shared/shell/index.ts';
import type { Protocol, ProtocolSession } from '../browser/protocol.ts';
import { openServicePage } from './service-page.ts';

const ORIGIN = 'https://notices.shell.invalid';
const CLICKED = 'noticeClicked';

/** The system's notices, shown by a hidden page of the shell's own. Only the browser's own context can show any. */
export function createNotices(browser: () => Protocol): Pick<Shell, 'notify' | 'setBadge'> {
  const open = new Map<number, Notice>();
  let page: Promise<ProtocolSession> | null = null;
  let lastId = 0;

  async function openPage(): Promise<ProtocolSession> {
    const session = await openServicePage(browser(), ORIGIN, ['notifications'], { isApart: false });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      const notice = name === CLICKED ? open.get(Number(payload)) : undefined;
      open.delete(Number(payload));
      notice?.click();
    });
    session.onEnd(() => {
      page = null;
      open.clear();
    });
    await session.ask('Runtime.enable');
    await session.ask('Runtime.addBinding', { name: CLICKED });
    await session.ask('Runtime.evaluate', { expression: 'globalThis.notices = new Map()' });
    return session;
  }

  async function run(expression: string): Promise<void> {
    try {
      page ??= openPage();
      const { exceptionDetails } = await (await page).ask('Runtime.evaluate', { expression });
      if (exceptionDetails) console.error('[shell] a notice was not shown:', exceptionDetails.text);
    } catch {
      // Without a browser there is nobody to tell.
      page = null;
    }
  }

  return {
    notify(notice) {
      const id = (lastId += 1);
      open.set(id, notice);
      const { title, body } = notice;
      void run(`{
        const notice = new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body, tag: `notice-${id}` })});
        notices.set(${id}, notice);
        notice.onclick = () => { notice.close(); notices.delete(${id}); ${CLICKED}('${id}'); };
      }`);
      return {
        close() {
          if (open.delete(id)) void run(`notices.get(${id})?.close(); notices.delete(${id});`);
        },
      };
    },
    setBadge(count) {
      const badgeLabel = count > 0 ? String(count) : '';
      try {
        // Only some systems have an icon to put it on.
        void browser()
          .browser.ask('Browser.setDockTile', { badgeLabel })
          .catch(() => null);
      } catch {
        // The browser is gone, and its icon with it.
      }
    },
  };
}
