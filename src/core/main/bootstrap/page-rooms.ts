import type { ControlRecord } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';

/** What the host runs for one life of a page ends with it. */
export interface PageRoom extends ControlRecord {
  readonly page: Page;
  readonly scope: DefaultResourceScope;
}

/** A page was closed, lost or loaded anew while the host worked for it. */
const pageGone = (): Error =>
  Object.assign(new Error('The window has gone'), { name: 'AbortError', code: 'ABORT_ERR' });

/** One room for each live page, made on first use and cleared when the page's document ends. */
export class PageRooms {
  readonly #rooms = new Map<Page, PageRoom>();

  resourcesFor(page: Page): PageRoom {
    const known = this.#rooms.get(page);
    if (known) return known;
    const scope = new DefaultResourceScope(`main:window:${page.id}`);
    const room: PageRoom = {
      page,
      scope,
      signal: scope.signal,
      assertCurrent() {
        if (scope.disposed || page.destroyed) throw pageGone();
      },
    };
    this.#rooms.set(page, room);
    return room;
  }

  /** Ends everything that the page's present document started. */
  async clear(page: Page): Promise<void> {
    const room = this.#rooms.get(page);
    this.#rooms.delete(page);
    await room?.scope.dispose(pageGone());
  }
}
