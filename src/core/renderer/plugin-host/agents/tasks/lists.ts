import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { refuseTaskIngress } from './contract.ts';
import { SNAPSHOT_TTL_MS, SNAPSHOTS_PER_PLUGIN } from './limits.ts';

/** The rest of a list that a plugin reads page by page. */
export interface AgentTaskListSnapshot {
  readonly consumer: string;
  readonly ids: readonly string[];
  offset: number;
  readonly expiresAt: number;
}

type Snapshots = Map<string, AgentTaskListSnapshot>;

/** Makes room for another snapshot of the plugin: the expired ones go, and then its oldest. */
export function pruneTaskIngressSnapshots(snapshots: Snapshots, at: number, pluginId: string, limit: number): void {
  for (const [cursor, { expiresAt }] of snapshots) if (expiresAt <= at) snapshots.delete(cursor);
  const own = [...snapshots].filter(([, { consumer }]) => consumer === pluginId);
  for (const [cursor] of own.slice(0, Math.max(0, own.length - limit + 1))) snapshots.delete(cursor);
}

/** Lists of tasks as they were when their first page was read. */
export class AgentTaskLists {
  readonly #snapshots: Snapshots = new Map();

  /** The ids of the first page, and the cursor of the next one. */
  begin(consumer: string, ids: readonly string[], size: number, now: number) {
    if (ids.length <= size) return { ids, cursor: null };
    pruneTaskIngressSnapshots(this.#snapshots, now, consumer, SNAPSHOTS_PER_PLUGIN);
    const cursor = mintPluginRefHandle();
    this.#snapshots.set(cursor, { consumer, ids, offset: size, expiresAt: now + SNAPSHOT_TTL_MS });
    return { ids: ids.slice(0, size), cursor };
  }

  next(consumer: string, cursor: string, size: number, now: number) {
    const snapshot = this.#snapshots.get(cursor);
    if (snapshot?.consumer !== consumer || snapshot.expiresAt <= now) {
      if (snapshot?.consumer === consumer) this.#snapshots.delete(cursor);
      return refuseTaskIngress('task_list_snapshot_stale');
    }
    const ids = snapshot.ids.slice(snapshot.offset, snapshot.offset + size);
    snapshot.offset += size;
    const isOver = snapshot.offset >= snapshot.ids.length;
    if (isOver) this.#snapshots.delete(cursor);
    return { ids, cursor: isOver ? null : cursor };
  }

  drop(consumer: string): void {
    for (const [cursor, snapshot] of this.#snapshots) {
      if (snapshot.consumer === consumer) this.#snapshots.delete(cursor);
    }
  }
}
