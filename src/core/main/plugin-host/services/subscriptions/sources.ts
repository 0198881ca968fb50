/*
 * Relays events from windows to subscriptions, with one open source for each session and kind.
 * Opening stores the source and sends the window a request; the window's events come back through
 * deliver, which finds the source by the same key, checks that the packet belongs to it and calls
 * its listener inside the session's run. Disposing sends a last request with revision 0.
 */
import type { PluginSubscriptionSourcePacket } from '#contracts/plugin-api/services/control.ts';
import type { PluginSubscriptionSourceRequest } from '#contracts/plugin-api/services/subscription-sources.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginDataPlaneSession } from '../../runtime/broker/contract.ts';
import type { OnSubscriptionEvent, PluginHostSubscriptionKind, PluginSubscriptionSource } from './subscriptions.ts';

type Session = Pick<PluginDataPlaneSession, 'page' | 'pluginId' | 'sessionId' | 'generation' | 'run'>;

interface OpenSource {
  readonly session: Session;
  readonly onEvent: OnSubscriptionEvent;
  readonly since: number;
  seq: number;
}

/** The events of each window, which knows of them first: its theme, its folders, its saves and its watched files. */
export class PluginSubscriptionSources {
  readonly #send: (page: Page, request: PluginSubscriptionSourceRequest) => void;
  readonly #open = new Map<string, OpenSource>();

  constructor(send: (page: Page, request: PluginSubscriptionSourceRequest) => void) {
    this.#send = send;
  }

  open(
    session: Session,
    kind: PluginHostSubscriptionKind,
    onEvent: OnSubscriptionEvent,
    revision: number,
  ): PluginSubscriptionSource {
    const { page, pluginId, sessionId, generation } = session;
    const key = keyOf(sessionId, kind);
    const source = { session, onEvent, since: revision, seq: 0 };
    const ask = (asked: number): void => {
      if (!page.destroyed) this.#send(page, { pluginId, sessionId, generation, kind, revision: asked });
    };
    // Stored before asking, so that a packet delivered while the request is still being sent finds
    // its source.
    this.#open.set(key, source);
    ask(revision);
    return {
      update: ask,
      dispose: () => {
        // A later open with the same key replaces the entry. The older handle must then neither
        // remove it nor send revision 0 for it.
        if (this.#open.get(key) !== source) return;
        this.#open.delete(key);
        ask(0);
      },
    };
  }

  /** What comes from another window or generation, or from an earlier source, is dropped. */
  deliver(page: Page, packet: PluginSubscriptionSourcePacket): void {
    const { sessionId, pluginId, generation, kind, revision, seq, event } = packet;
    const source = this.#open.get(keyOf(sessionId, kind));
    // With since at 4 and seq at 2, a packet of revision 3 is dropped, and so is a repeated seq 2,
    // while revision 4 with seq 3 passes. An update leaves since as it was.
    if (!source || revision < source.since || seq <= source.seq) return;
    const { session, onEvent } = source;
    if (session.page !== page || session.pluginId !== pluginId || session.generation !== generation) return;
    // Raised before the listener runs, so a packet isn't taken twice even if the listener throws.
    source.seq = seq;
    session.run(() => {
      switch (event.type) {
        case 'theme-changed':
          return onEvent(event.theme, event);
        case 'workspace-changed':
          return onEvent(event.folders, { initial: event.initial });
        case 'file-saved':
          return onEvent(event.path);
        case 'fs-changed':
          return onEvent(event, event);
      }
    });
  }
}

function keyOf(sessionId: string, kind: string): string {
  return `${sessionId}:${kind}`;
}
