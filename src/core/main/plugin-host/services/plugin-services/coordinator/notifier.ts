/** Tells watchers of services what they see after a change: never two at once, and never what is out of date. */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import { PluginMainServiceError } from '#contracts/plugin-api/services/service-error.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import { assertMainServiceSession, type MainServiceSession, type ServiceSnapshot } from './session.ts';
import { type ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';

export interface MainServiceWatcher {
  readonly session: MainServiceSession;
  readonly lookup: ServiceLookup;
  /**
   * Called synchronously. An error that it throws is handled like a failed resolve.
   */
  readonly listener: (snapshot: ServiceSnapshot) => void;
}

export interface MainServiceNotifierPorts {
  /** Sees each snapshot before the watcher's listener does. */
  readonly project?: ((owner: PluginServiceOwner, snapshot: ServiceSnapshot) => void) | undefined;
}

export interface MainServiceNotifier {
  all(): void;
  services(names: ReadonlySet<string>): void;
  /** Serves a new watcher its first snapshot. */
  one(watcher: MainServiceWatcher): void;
  dispose(): void;
}

interface DeliveryRecord {
  /** Moves with every change, so that a running delivery sees that it is overtaken. */
  revision: number;
  /**
   * True while a delivery loop works for this watcher, which keeps a second loop from starting.
   */
  running: boolean;
}

type Resolve = (session: MainServiceSession, lookup: ServiceLookup) => Promise<ServiceSnapshot>;

/**
 * A change moves the revision of each watcher concerned and schedules one microtask. That starts a
 * delivery per watcher, which resolves a snapshot and hands it on only if the revision has not
 * moved meanwhile.
 */
export function createMainServiceNotifier(
  watchers: Set<MainServiceWatcher>,
  resolve: Resolve,
  ports: MainServiceNotifierPorts,
  report: (error: unknown) => void,
): MainServiceNotifier {
  // Weak, so a record goes when its watcher does and needs no removal of its own.
  const records = new WeakMap<MainServiceWatcher, DeliveryRecord>();
  const pending = new Set<MainServiceWatcher>();
  // Stands for all watchers at once and makes `pending` needless until the next round.
  let everyone = false;
  let scheduled = false;
  let disposed = false;

  const recordOf = (watcher: MainServiceWatcher): DeliveryRecord => {
    const record = records.get(watcher) ?? { revision: 0, running: false };
    records.set(watcher, record);
    return record;
  };

  function schedule(): void {
    // Changes made in the same turn share one round: three calls lead to one microtask.
    if (scheduled) return;
    scheduled = true;
    queueMicrotask(() => {
      scheduled = false;
      // Read when the round starts, so a round for everyone includes watchers added since it was
      // asked for. The copy keeps deliveries from disturbing the walk.
      const targets = [...(everyone ? watchers : pending)];
      everyone = false;
      pending.clear();
      for (const watcher of targets) void deliver(watcher).catch(report);
    });
  }

  function markStale(stale: Iterable<MainServiceWatcher>): void {
    for (const watcher of stale) {
      recordOf(watcher).revision += 1;
      if (!everyone) pending.add(watcher);
    }
    if (everyone || pending.size > 0) schedule();
  }

  async function deliver(watcher: MainServiceWatcher): Promise<void> {
    const { session, lookup, listener } = watcher;
    const record = recordOf(watcher);
    // A loop that runs already sees the moved revision.
    if (record.running || !watchers.has(watcher)) return;
    const isLive = (): boolean => !disposed && watchers.has(watcher) && session.lifetime.isActive();
    record.running = true;
    try {
      // Goes round until a pass ends with the revision it began with. Starting at -1 guarantees a
      // first pass. If it begins at 1 and a change moves the record to 2 during the resolve, the
      // result is dropped and a second pass runs for 2.
      for (let revision = -1; isLive() && revision !== record.revision;) {
        revision = record.revision;
        const isNewest = (): boolean => isLive() && revision === record.revision;
        try {
          const snapshot = await resolve(session, lookup);
          if (!isNewest()) continue;
          assertMainServiceSession(session);
          ports.project?.(session.owner, snapshot);
          // Asked again because `project` is foreign code and may itself have stopped the watcher
          // or caused a change.
          if (isNewest()) listener(snapshot);
        } catch (error) {
          // Revocation is the normal end of a session and is not reported; the watcher is just
          // dropped.
          if (error instanceof PluginMainServiceError && error.code === 'plugin_revoked') {
            watchers.delete(watcher);
            return;
          }
          // An error from an overtaken pass is left out, since another pass follows. A current one
          // is reported and not retried until the next change.
          if (isNewest()) report(error);
        }
      }
    } finally {
      // Nothing is awaited between the loop's last look at the revision and this line, so no
      // change can slip in unnoticed.
      record.running = false;
    }
  }

  return {
    all() {
      if (disposed) return;
      everyone = true;
      markStale(watchers);
    },
    services(names) {
      if (!everyone && !disposed) markStale([...watchers].filter((watcher) => isNamed(watcher, names)));
    },
    one(watcher) {
      if (!disposed) markStale([watcher]);
    },
    dispose() {
      // Deliveries that are waiting see this flag and stay silent. A microtask already queued
      // still runs but finds no targets.
      disposed = true;
      everyone = false;
      pending.clear();
    },
  };
}

/**
 * A lookup may use the requirement's local id or the service's name, while announcements carry
 * names only. The manifest row translates: a lookup `mail` whose row is named `acme.mail` is woken
 * by the latter. Without a row, no announcement by name reaches the watcher.
 */
function isNamed({ session, lookup }: MainServiceWatcher, names: ReadonlySet<string>): boolean {
  const canonical = canonicalPluginServiceName(lookup.id);
  const row = session.manifest.services?.requires?.find(
    ({ id, name }) => id === lookup.id || canonicalPluginServiceName(name) === canonical,
  );
  return row !== undefined && names.has(canonicalPluginServiceName(row.name));
}
