import { t } from '#contracts/shared/i18n/translation.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import type { ApplicationWindow } from './application-window.ts';

/** A page lost again this soon would be lost for ever. */
const REPEATED_LOSS_MS = 60_000;

const PING_MS = 5_000;
/** Unanswered pings after which the person is asked: a page may well be busy for some seconds. */
const PINGS_TO_ASK = 3;

/** By then a start is over. What it leaves behind, some 15 MB, the browser would keep for as long as the page rests. */
const STARTED_MS = 8_000;

export interface PageCarePorts {
  readonly messageBox: Shell['messageBox'];
  /** Ends the application in order, as one that failed. */
  readonly giveUp: () => void;
  readonly now?: () => number;
}

/** Loads a window's page anew when its process is lost, asks what to do with one that hangs, and tidies up after the start. */
export function careForPage(window: ApplicationWindow, ports: PageCarePorts): void {
  recover(window, ports);
  watch(window, ports);
}

function recover(window: ApplicationWindow, { messageBox, giveUp, now = Date.now }: PageCarePorts): void {
  let last = Number.NEGATIVE_INFINITY;

  async function end(): Promise<void> {
    await messageBox({
      type: 'warning',
      title: t('browser.lostTitle'),
      message: t('browser.lost'),
      buttons: [t('browser.close')],
      defaultId: 0,
      cancelId: 0,
    });
    giveUp();
  }

  window.page.onGone(() => {
    const isRepeated = now() - last < REPEATED_LOSS_MS;
    last = now();
    // Whoever holds something for the old document releases it first, or closes the window.
    setImmediate(() => {
      if (window.destroyed || window.isClosing) return;
      if (isRepeated) void end();
      else window.page.reload();
    });
  });
}

function watch(window: ApplicationWindow, { messageBox }: PageCarePorts): void {
  let unanswered = 0;
  let lastTick = 0;
  let asking: AbortController | null = null;
  let tidiesAt = performance.now() + STARTED_MS;

  async function tidy(): Promise<void> {
    const at = tidiesAt;
    tidiesAt = Number.POSITIVE_INFINITY;
    if (!(await window.page.tidy()) && tidiesAt === Number.POSITIVE_INFINITY) tidiesAt = at;
  }

  async function ask(): Promise<void> {
    asking = new AbortController();
    const answer = await messageBox({
      type: 'warning',
      title: t('browser.hangsTitle'),
      message: t('browser.hangsTitle'),
      detail: t('browser.hangs'),
      buttons: [t('browser.wait'), t('browser.close')],
      defaultId: 0,
      cancelId: 0,
      signal: asking.signal,
      typedFor: window,
    });
    asking = null;
    unanswered = 0;
    if (answer === 1) window.abandon();
  }

  window.page.on('reloaded', () => {
    tidiesAt = performance.now() + STARTED_MS;
  });
  window.page.onPong(() => {
    unanswered = 0;
    asking?.abort();
  });
  const timer = setInterval(() => {
    // After a sleep of the machine nobody has had the time to answer.
    const slept = performance.now() - lastTick > 2 * PING_MS;
    lastTick = performance.now();
    if (slept) unanswered = 0;
    if (asking || !window.page.ping()) return;
    if (++unanswered > PINGS_TO_ASK) void ask();
    else if (lastTick >= tidiesAt) void tidy();
  }, PING_MS).unref();
  window.on('closed', () => clearInterval(timer));
}
