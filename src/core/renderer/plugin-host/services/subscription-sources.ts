/*
 * Turns the host's demands for events into subscriptions in the window and sends what they deliver
 * back as numbered packets. A demand names a session, a kind and a revision; a positive revision
 * opens or renews a source and 0 ends it. One map holds the open sources, and the worker's scope
 * closes them as well, so a source does not outlive its worker. Each demand that is followed also
 * sends the present state, for the kinds that have one.
 */
import type { PluginSubscriptionSourcePacket } from '#contracts/plugin-api/services/control.ts';
import type { PluginSubscriptionSourceRequest } from '#contracts/plugin-api/services/subscription-sources.ts';
import type { PluginEventKind } from '#contracts/plugin-api/workers/events.ts';
import {
  MAX_FS_CHANGED_PATHS,
  PLUGIN_WORKER_PROTOCOL_VERSION as protocol,
} from '#contracts/plugin-api/workers/limits.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FolderChanges } from '#contracts/shared/files/file-records.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { ThemeType } from '#core/shared/themes/theme.ts';
import type { PluginEventEnvelope } from '../activation/event-router.ts';
import type { PluginWorkerRecord } from '../feature.ts';
import type { PluginSessionIdentity } from '../workers/container/secret-ingress.ts';

export interface PluginSubscriptionSourcePorts {
  readonly api: Pick<HostApi, 'onPluginSubscriptionSource' | 'pluginSubscriptionSourceEvent'>;
  /** The worker of exactly that session. */
  readonly current: (session: PluginSessionIdentity & { readonly pluginId: string }) => PluginWorkerRecord | undefined;
  readonly subscribe: (
    pluginId: string,
    kind: PluginEventKind,
    callback: (event: PluginEventEnvelope) => void,
  ) => Subscription;
  readonly theme: () => ThemeType;
  readonly folders: () => readonly string[];
  readonly reportFailure: (error: unknown) => void;
}

type Kind = PluginSubscriptionSourceRequest['kind'];
type SourceEvent = PluginSubscriptionSourcePacket['event'];

const EVENT_KINDS: Readonly<Record<Kind, PluginEventKind>> = {
  theme: 'theme',
  folders: 'folders',
  fileSave: 'fileSave',
  fs: 'fsChanged',
};

interface Source {
  revision: number;
  seq: number;
  readonly subscription: Subscription;
}

/** Sends the host those events of the window for which it asks. */
export function bindPluginHostSubscriptions(ports: PluginSubscriptionSourcePorts): Subscription {
  // Keyed by session id and kind, so a session has at most one source for a kind.
  const sources = new Map<string, Source>();

  // Without an event it describes the present state, marked `initial`. Saved files and file
  // changes have no such state and give null.
  function eventOf(kind: Kind, event?: PluginEventEnvelope): SourceEvent | null {
    const sequence = event && { epoch: event.partitionEpoch, seq: event.seq };
    const initial = event ? {} : ({ initial: true } as const);
    switch (kind) {
      case 'theme':
        return { protocol, type: 'theme-changed', theme: ports.theme(), ...sequence, ...initial };
      case 'folders':
        return { protocol, type: 'workspace-changed', folders: [...ports.folders()], ...initial };
      case 'fileSave':
        // For a save, the event's partition is the path of the file.
        return event ? { protocol, type: 'file-saved', path: event.partition } : null;
      case 'fs': {
        if (!event) return null;
        const changes = event.payload as FolderChanges;
        // `bulk` tells the host that the paths may not be the whole story: events were dropped, or
        // the list is cut below. A list of exactly `MAX_FS_CHANGED_PATHS` is still complete.
        const bulk = changes.bulk || event.dropped > 0 || changes.paths.length > MAX_FS_CHANGED_PATHS;
        const paths = changes.paths.slice(0, MAX_FS_CHANGED_PATHS);
        return { protocol, type: 'fs-changed', paths, bulk, ...sequence };
      }
    }
  }

  function end(key: string, source: Source): void {
    source.subscription.dispose();
    // A source that ended earlier is still owned by the worker's scope, so this may run again when
    // a newer one has the same key. The comparison keeps the newer one in the map.
    if (sources.get(key) === source) sources.delete(key);
  }

  function follow(request: PluginSubscriptionSourceRequest): void {
    const { pluginId, sessionId, generation, kind, revision } = request;
    const key = `${sessionId}:${kind}`;
    const known = sources.get(key);
    const worker = ports.current(request);
    // A worker that has gone ends the source just as revision 0 does.
    if (known && (revision === 0 || !worker)) end(key, known);
    if (revision === 0 || !worker) return;
    const send = (event: SourceEvent | null): void => {
      if (!event) return;
      // Counts packets sent and not events received. It goes on through new revisions, so a
      // renewed demand does not start again at 1.
      source.seq += 1;
      // Revision and number are read from the shared source, so the callback of the first
      // subscription also sends under the latest revision.
      const packet = { pluginId, sessionId, generation, kind, revision: source.revision, seq: source.seq, event };
      ports.api.pluginSubscriptionSourceEvent(packet);
    };
    const subscribe = (): Source => {
      // The callback must not run before `subscribe` returns, because `send` reads `source`, which
      // is assigned only afterwards.
      const subscription = ports.subscribe(pluginId, EVENT_KINDS[kind], (event) => send(eventOf(kind, event)));
      const opened = { revision, seq: 0, subscription };
      sources.set(key, opened);
      worker.scope.own(() => end(key, opened));
      return opened;
    };
    const source = known ?? subscribe();
    // Has to come before the present state is sent, or that packet would carry the old revision.
    source.revision = revision;
    // The state as it is now, for what has just been subscribed.
    send(eventOf(kind));
  }

  const unsubscribe = ports.api.onPluginSubscriptionSource((request) => {
    try {
      follow(request);
    } catch (error) {
      ports.reportFailure(error);
    }
  });
  return {
    dispose() {
      unsubscribe();
      // `end` deletes from the map during the loop, which a Map allows.
      for (const [key, source] of sources) end(key, source);
    },
  };
}
