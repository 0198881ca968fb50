import type { AgentTaskRef } from '#contracts/plugin-api/agents/refs.ts';
import type { DurableAgentTaskEntry } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import {
  changeAgentTaskRecordAcl,
  createAgentTaskRecordState,
  mutateAgentTaskRecordState,
  rebindAgentTaskRecordCreator,
  type AgentTaskAuthority,
  type AgentTaskAuthorityResult,
  type AgentTaskRecordMutation,
} from '#contracts/plugin-api/agents/tasks/authority.ts';
import type { AgentTaskAcl } from '#contracts/plugin-api/agents/tasks/access-list.ts';
import type { AgentTaskJournalActor } from '#contracts/plugin-api/agents/tasks/journal.ts';
import { nativeEntityLabel } from '#contracts/plugin-api/agents/native-entity-names.ts';
import { isAgentTaskTerminal } from '#contracts/plugin-api/agents/tasks/records.ts';
import {
  refuseTaskIngress,
  type AgentTaskConsumer,
  type AgentTaskDurableStore,
  type AgentTaskRecord,
  type AgentTaskRefPayload,
} from './contract.ts';

const TASK_ID = /^task-(\d+)(?:-[0-9a-f]+)?$/;

function stateOf(outcome: AgentTaskAuthorityResult): AgentTaskAuthority {
  return outcome.ok ? outcome.state : refuseTaskIngress(outcome.code);
}

export function mintAgentTaskRef(
  { refs }: Pick<AgentTaskConsumer, 'refs'>,
  taskId: string,
  aclGeneration: number,
): AgentTaskRef {
  return refs.mint<AgentTaskRefPayload, AgentTaskRef>('AgentTaskRef', (handle, revision) => ({
    dto: { handle, aclRevision: revision },
    payload: { taskId, aclGeneration },
  })).dto;
}

export function closeAgentTaskRef({ refs }: Pick<AgentTaskConsumer, 'refs'>, ref: AgentTaskRef | null): void {
  if (ref && !refs.disposed) refs.close('AgentTaskRef', ref);
}

/**
 * The agent tasks of a window's plugins, in step with those of its other windows. A change that the store doesn't take
 * has not happened.
 */
export class AgentTaskRecordRegistry {
  /** The access list of a task has changed in another window. */
  retire: (record: AgentTaskRecord) => void = () => undefined;
  /** Another window has deleted the task. */
  dropped: (record: AgentTaskRecord) => void = () => undefined;
  readonly #durable: AgentTaskDurableStore | null;
  readonly #records = new Map<string, AgentTaskRecord>();
  /** What the store was known to hold. A task that it has lost since was deleted elsewhere. */
  #stored: ReadonlySet<string> = new Set();
  #sequence = 0;

  constructor(durable: AgentTaskDurableStore | null) {
    this.#durable = durable;
    if (durable) this.adopt(durable.load());
  }

  get persistent(): boolean {
    return this.#durable !== null;
  }

  get size(): number {
    return this.#records.size;
  }

  values(): AgentTaskRecord[] {
    return [...this.#records.values()];
  }

  get(id: string): AgentTaskRecord | undefined {
    return this.#records.get(id);
  }

  /** Whoever calls it has made room. */
  create(
    consumer: AgentTaskConsumer,
    kind: string,
    title: string,
    createdKey: string | null,
    origin: 'host-created' | 'neutral-ingress',
    at: number,
    createdDigest: string | null = null,
  ): AgentTaskRecord {
    const suffix = crypto.getRandomValues(new Uint8Array(4)).toHex();
    const id = `task-${++this.#sequence}-${suffix}`;
    const authority = stateOf(createAgentTaskRecordState(consumer.pluginId, id, consumer.installationId, at, origin));
    const record: AgentTaskRecord = {
      id,
      consumer: consumer.pluginId,
      ref: mintAgentTaskRef(consumer, id, authority.record.acl.generation),
      retiredRef: null,
      kind,
      title,
      createdKey,
      createdDigest: createdKey === null ? null : createdDigest,
      contextEntries: 0,
      authority,
      contextKeys: [],
    };
    this.#records.set(id, record);
    this.#persistOr(() => {
      this.#records.delete(id);
      closeAgentTaskRef(consumer, record.ref);
    });
    return record;
  }

  remove(record: AgentTaskRecord): void {
    const before = [...this.#records];
    if (!this.#records.delete(record.id)) return;
    this.#persistOr(() => {
      // At its old place, so that the list reads as before.
      this.#records.clear();
      for (const [id, other] of before) this.#records.set(id, other);
    }, [record.id]);
  }

  commit(record: AgentTaskRecord, mutation: AgentTaskRecordMutation, contextDelta = 0): void {
    const { authority, contextEntries } = record;
    record.authority = stateOf(mutateAgentTaskRecordState(authority, mutation));
    record.contextEntries += contextDelta;
    this.#persistOr(() => Object.assign(record, { authority, contextEntries }));
  }

  /** False when the list is the same. Whoever changes it also retires the creator's ref. */
  changeAcl(record: AgentTaskRecord, acl: AgentTaskAcl, at: number, actor: AgentTaskJournalActor): boolean {
    const { authority } = record;
    const next = stateOf(changeAgentTaskRecordAcl(authority, acl, at, actor));
    if (next === authority) return false;
    record.authority = next;
    this.#persistOr(() => (record.authority = authority));
    return true;
  }

  /** Stores a change of the record's keys, which is no revision. */
  touch(record: AgentTaskRecord): void {
    if (this.#records.get(record.id) === record) this.persist();
  }

  /** The plugin has gone from this window, and its task stays. */
  detach(record: AgentTaskRecord, consumer: AgentTaskConsumer): void {
    closeAgentTaskRef(consumer, record.ref);
    closeAgentTaskRef(consumer, record.retiredRef);
    record.ref = null;
    record.retiredRef = null;
  }

  /** Gives a plugin its tasks back, also when it was installed anew. All of them, or none. */
  restore(consumer: AgentTaskConsumer): void {
    const restored: { readonly record: AgentTaskRecord; readonly authority: AgentTaskAuthority }[] = [];
    try {
      for (const record of this.#records.values()) {
        if (record.consumer !== consumer.pluginId || record.ref) continue;
        restored.push({ record, authority: record.authority });
        record.authority = stateOf(rebindAgentTaskRecordCreator(record.authority, consumer.installationId));
        record.ref = mintAgentTaskRef(consumer, record.id, record.authority.record.acl.generation);
      }
      if (restored.length > 0) this.persist();
    } catch (error) {
      for (const { record, authority } of restored) {
        closeAgentTaskRef(consumer, record.ref);
        record.ref = null;
        record.authority = authority;
      }
      refuseTaskIngress('task_store_unavailable', error);
    }
  }

  persist(removed: readonly string[] = []): void {
    if (!this.#durable) return;
    this.#durable.save(this.values().map(entryOf), removed);
    this.#stored = new Set(this.#records.keys());
  }

  /**
   * Takes over what is further along than this window's own copy, and lets go of what was stored and is no longer.
   * Answers the tasks that are new or changed.
   */
  adopt(entries: readonly DurableAgentTaskEntry[]): AgentTaskRecord[] {
    const changed: AgentTaskRecord[] = [];
    const present = new Set(entries.map(({ id }) => id));
    for (const id of this.#stored) {
      const record = present.has(id) ? undefined : this.#records.get(id);
      if (!record) continue;
      this.#records.delete(id);
      this.dropped(record);
    }
    for (const entry of entries) {
      const known = this.#records.get(entry.id);
      if (!known || isFurtherAlong(entry.authority, known.authority)) {
        const record = known ?? recordOf(entry);
        if (known) this.#advance(known, entry);
        else this.#records.set(entry.id, record);
        changed.push(record);
      }
      this.#sequence = Math.max(this.#sequence, Number(TASK_ID.exec(entry.id)?.[1] ?? 0));
    }
    this.#stored = present;
    return changed;
  }

  /** For another project, once every plugin has stopped and the last writes have gone out. */
  replaceProject(entries: readonly DurableAgentTaskEntry[]): void {
    this.#records.clear();
    this.#stored = new Set();
    this.#sequence = 0;
    this.adopt(entries);
  }

  #advance(record: AgentTaskRecord, { authority, contextEntries, title, keys }: DurableAgentTaskEntry): void {
    if (authority.record.acl.generation !== record.authority.record.acl.generation) this.retire(record);
    record.authority = authority;
    record.contextEntries = contextEntries;
    if (title !== undefined) record.title = nativeEntityLabel(title);
    record.contextKeys = copiesOf(keys);
  }

  #persistOr(undo: () => void, removed?: readonly string[]): void {
    try {
      this.persist(removed);
    } catch (error) {
      undo();
      refuseTaskIngress('task_store_unavailable', error);
    }
  }
}

export function isFurtherAlong(candidate: AgentTaskAuthority, than: AgentTaskAuthority): boolean {
  const ahead = candidate.record.revision - than.record.revision;
  return ahead > 0 || (ahead === 0 && candidate.journal.length > than.journal.length);
}

/** Those that make room for others, the one first that ended first. */
export function endedTasks<Task extends Pick<AgentTaskRecord, 'authority'>>(tasks: readonly Task[]): Task[] {
  return tasks
    .filter(({ authority }) => isAgentTaskTerminal(authority.record.state))
    .toSorted((first, second) => first.authority.record.updatedAt - second.authority.record.updatedAt);
}

const copiesOf = (keys: DurableAgentTaskEntry['keys']): AgentTaskRecord['contextKeys'] =>
  (keys?.contexts ?? []).map((row) => ({ ...row }));

function recordOf({
  id,
  consumer,
  kind,
  contextEntries,
  authority,
  title,
  keys,
}: DurableAgentTaskEntry): AgentTaskRecord {
  return {
    id,
    consumer,
    ref: null,
    retiredRef: null,
    kind,
    title: nativeEntityLabel(title ?? `Restored ${kind} task`),
    createdKey: keys?.created ?? null,
    createdDigest: keys?.createdDigest ?? null,
    contextEntries,
    authority,
    contextKeys: copiesOf(keys),
  };
}

/** In the order in which the document's reader rebuilds it: two windows must write the same list as the same text. */
function entryOf(record: AgentTaskRecord): DurableAgentTaskEntry {
  const { id, consumer, kind, contextEntries, authority, title, createdKey, createdDigest, contextKeys } = record;
  return {
    id,
    consumer,
    kind,
    contextEntries,
    authority,
    title,
    keys: {
      created: createdKey,
      ...(createdDigest !== null && { createdDigest }),
      contexts: contextKeys.map((row) => ({ ...row })),
    },
  };
}
