import type { Page, PageGuard } from '#contracts/shared/shell/index.ts';

/** Leaving the workbench's own document is never possible; an outside address opens elsewhere after a question. */
export interface OutsideNavigation {
  /** Resolves to true when the person wants the address opened in the system's browser. */
  readonly askPerson: (url: string) => Promise<boolean>;
  readonly openExternal: (url: string) => Promise<void>;
}

const fileDocument = (address: string): string | null => {
  const url = URL.parse(address);
  if (url?.protocol !== 'file:') return null;
  url.search = '';
  url.hash = '';
  return url.href;
};

/** True for the application's own document, whatever its query and fragment. */
export function isAllowedAppNavigation(target: string, appUrl: string): boolean {
  const document = fileDocument(target);
  return document !== null && document === fileDocument(appUrl);
}

/** An address that a browser can open and that names no secrets: http or https, without a login. */
export function isExternalWebUrl(address: string): boolean {
  const url = URL.parse(address);
  return (url?.protocol === 'http:' || url?.protocol === 'https:') && url.username === '' && url.password === '';
}

/** Offers an outside address to the person. While a question is open, further addresses are dropped. */
export function createOutsideNavigation(ports: OutsideNavigation): (url: string) => void {
  let asking = false;
  const offer = async (url: string): Promise<void> => {
    asking = true;
    try {
      if (await ports.askPerson(url)) await ports.openExternal(url);
    } catch (error) {
      console.error('[navigation] cannot open external URL', error);
    } finally {
      asking = false;
    }
  };
  return (url) => {
    if (!asking && isExternalWebUrl(url)) void offer(url);
  };
}

/** Keeps a page on its own document and opens no window for it; `leave` hears where it wanted to go. */
export function installNavigationGuards(
  page: Page,
  appUrl: string,
  leave: (url: string) => void,
  keys: Omit<PageGuard, 'navigate' | 'popup'>,
): void {
  page.guard({
    ...keys,
    navigate(url) {
      const allowed = isAllowedAppNavigation(url, appUrl);
      if (!allowed) leave(url);
      return allowed;
    },
    popup: leave,
  });
}

/** The host part of an address for a question's title; the whole address when it has none. */
export function displayHost(address: string): string {
  return URL.parse(address)?.host || address;
}
