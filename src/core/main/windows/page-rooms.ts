import type { Page } from '#contracts/shared/shell/index.ts';
import { DefaultResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import type { PageRoom } from './page-room.ts';

/** A page was closed, lost or loaded anew while the host worked for it. */
const pageGone = (): Error =>
  Object.assign(new Error('The window has gone'), { name: 'AbortError', code: 'ABORT_ERR' });

/** Aborts and forgets the streams, requests and jobs of the plugins that `isMeant` picks. */
export function abortRoomWork(room: PageRoom, isMeant: (pluginId: string | undefined) => boolean): void {
  for (const [id, { pluginId, controller }] of room.streams) {
    if (!isMeant(pluginId)) continue;
    controller.abort();
    room.streams.delete(id);
  }
  for (const [id, { pluginId, controller }] of room.requests) {
    if (!isMeant(pluginId)) continue;
    room.requests.delete(id);
    controller.abort('cancelled');
  }
  for (const [controller, { pluginId }] of room.execJobs) {
    if (!isMeant(pluginId)) continue;
    room.execJobs.delete(controller);
    controller.abort();
  }
}

function createRoom(page: Page): PageRoom {
  const scope = new DefaultResourceScope(`main:window:${page.id}`);
  const room: PageRoom = {
    sender: page,
    lifecycleId: page.documentId,
    get disposed() {
      return scope.disposed;
    },
    scope,
    streams: new Map(),
    requests: new Map(),
    execJobs: new Map(),
    lsp: null,
    signal: scope.signal,
    assertCurrent() {
      if (scope.disposed || page.destroyed) throw pageGone();
    },
  };
  scope.signal.addEventListener('abort', () => abortRoomWork(room, () => true), { once: true });
  scope.own(() => room.lsp?.dispose());
  return room;
}

/** One room for each live page, made on first use and cleared when the page's document ends. */
export class PageRooms {
  readonly #rooms = new Map<Page, PageRoom>();

  /** For starting work. A destroyed page gets a room that is disposed already, since nobody would clear it. */
  resourcesFor(page: Page): PageRoom {
    const known = this.#rooms.get(page);
    if (known) return known;
    const room = createRoom(page);
    if (page.destroyed) void room.scope.dispose(pageGone());
    else this.#rooms.set(page, room);
    return room;
  }

  /** For ending or looking at work: it never makes a room. */
  resourcesOf(page: Page): PageRoom | undefined {
    return this.#rooms.get(page);
  }

  /** The rooms of all windows that have one. */
  owners(): readonly PageRoom[] {
    return [...this.#rooms.values()];
  }

  /** Ends everything that the page's present document started. */
  async clear(page: Page): Promise<void> {
    const room = this.#rooms.get(page);
    this.#rooms.delete(page);
    await room?.scope.dispose(pageGone());
  }
}
