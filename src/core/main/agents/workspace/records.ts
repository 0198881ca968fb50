/**
 * The leases on the disk. Several hosts share them: whoever works with a lease holds it, and reads its record anew when
 * it takes it.
 */
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import type { LeaseState } from '#contracts/shared/ai-tasks/leases.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { atomicWriteTextFile } from '../../filesystem/durable/atomic-write.ts';
import { FileHolds } from '../../filesystem/durable/file-holds.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../filesystem/durable/limits.ts';
import { errorCode, isNotFound } from '../../filesystem/file-errors.ts';
import { isLeaseId, LeaseTransitionError } from './answers.ts';
import type { LeaseRecord } from './contract.ts';
import { AGENT_WORKSPACE_LEASE_LIMITS, LEASE_HOLD_WAIT_MS } from './limits.ts';
import { isAgentWorkspaceTransition } from './states.ts';

export const AGENT_WORKSPACE_LEASE_FORMAT = 'agent-workspace-lease@1';

/** Hears of each record before and after it is written, as "state:operation". Tests end the host there. */
export type DurableBoundary = (step: string, side: 'before' | 'after') => unknown;

export type LeasePatch = Partial<Omit<LeaseRecord, 'format' | 'leaseId' | 'revision' | 'updatedAt'>>;

export class LeaseRecords {
  readonly directory: string;
  readonly #now: () => string;
  readonly #observe: DurableBoundary | undefined;
  readonly #records = new Map<string, LeaseRecord>();
  /** Leases that the system would not let us read the last time. They are there all the same. */
  readonly #unread = new Set<string>();
  readonly #holds = new FileHolds({
    fileOf: (leaseId) => path.join(this.directory, `${leaseId}.hold`),
    onTaken: (leaseId) => this.#read(leaseId),
  });

  constructor(storeRoot: string, now: () => string, observe?: DurableBoundary) {
    this.directory = path.join(storeRoot, 'leases');
    this.#now = now;
    this.#observe = observe;
  }

  /** Reads what is stored but for the leases that are held here, which nobody else can have changed. */
  async refresh(): Promise<void> {
    await mkdir(this.directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    const ids = (await readdir(this.directory))
      .filter((name) => name.endsWith('.json'))
      .map((name) => name.slice(0, -'.json'.length))
      .filter(isLeaseId);
    const stored = new Set(ids);
    for (const id of this.#unread) if (!stored.has(id)) this.#unread.delete(id);
    for (const id of this.#records.keys()) if (!stored.has(id) && !this.#holds.has(id)) this.#records.delete(id);
    for (const id of ids) if (!this.#holds.has(id)) await this.#read(id);
  }

  get(leaseId: string): LeaseRecord | undefined {
    return this.#records.get(leaseId);
  }

  /** The lease, or any, is stored but could not be read. */
  isUnread(leaseId?: string): boolean {
    return leaseId === undefined ? this.#unread.size > 0 : this.#unread.has(leaseId);
  }

  all(): readonly LeaseRecord[] {
    return [...this.#records.values()];
  }

  fileOf(leaseId: string, kind: '' | '.snapshot' | '.apply' = ''): string {
    return path.join(this.directory, `${leaseId}${kind}.json`);
  }

  indexFileOf(leaseId: string): string {
    return path.join(this.directory, `${leaseId}.index`);
  }

  /**
   * Runs the work once all earlier work of the lease has settled. The lease stays held here for later calls. Answers
   * null, and runs nothing, while another process holds it.
   */
  serial<Result>(leaseId: string, work: () => Promise<Result>, waitMs = LEASE_HOLD_WAIT_MS): Promise<Result | null> {
    return this.#holds.serial(leaseId, work, waitMs);
  }

  /** Lets other processes have a lease. Harmless for one that isn't held. */
  letGo(leaseId: string): void {
    this.#holds.letGo(leaseId);
  }

  heldHere(): readonly string[] {
    return this.#holds.ids();
  }

  dispose(): void {
    this.#holds.dispose();
  }

  async #read(leaseId: string): Promise<void> {
    const stored = await this.#parse(leaseId);
    if (stored) this.#records.set(leaseId, stored);
    else this.#records.delete(leaseId);
  }

  async #parse(leaseId: string): Promise<LeaseRecord | null> {
    try {
      const text = await readFile(this.fileOf(leaseId), 'utf8');
      this.#unread.delete(leaseId);
      const record: unknown = JSON.parse(text);
      const isOurs =
        isRecord(record) && record['format'] === AGENT_WORKSPACE_LEASE_FORMAT && record['leaseId'] === leaseId;
      return isOurs ? (Object.freeze(record) as unknown as LeaseRecord) : null;
    } catch (error) {
      if (errorCode(error) !== undefined && !isNotFound(error)) this.#unread.add(leaseId);
      return null;
    }
  }

  /** The first record of a lease. */
  async create(facts: Omit<LeaseRecord, 'format' | 'revision' | 'updatedAt' | 'state'>): Promise<LeaseRecord> {
    return await this.#publish({
      format: AGENT_WORKSPACE_LEASE_FORMAT,
      ...facts,
      state: 'preparing',
      revision: 1,
      updatedAt: this.#now(),
    });
  }

  /** Throws a `LeaseTransitionError`, and writes nothing, for a state that may not follow. */
  async write(record: LeaseRecord, patch: LeasePatch): Promise<LeaseRecord> {
    const state: LeaseState = patch.state ?? record.state;
    if (state !== record.state && !isAgentWorkspaceTransition(record.state, state)) {
      throw new LeaseTransitionError(record.state, state);
    }
    const next = { ...record, ...patch, revision: record.revision + 1, updatedAt: this.#now() };
    const written = await this.#publish(next);
    if (written.state === 'closed') {
      await rm(this.fileOf(written.leaseId, '.snapshot'), { force: true });
      await this.#prune();
    }
    return written;
  }

  async #publish(record: LeaseRecord): Promise<LeaseRecord> {
    const step = `${record.state}:${record.intent?.operation ?? '-'}`;
    await this.#observe?.(step, 'before');
    await mkdir(this.directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    await atomicWriteTextFile(this.fileOf(record.leaseId), JSON.stringify(record), { mode: 0o600 });
    const frozen = Object.freeze(record);
    this.#records.set(record.leaseId, frozen);
    await this.#observe?.(step, 'after');
    return frozen;
  }

  async remove(leaseId: string): Promise<void> {
    this.#records.delete(leaseId);
    for (const kind of ['.snapshot', ''] as const) await rm(this.fileOf(leaseId, kind), { force: true });
  }

  async #prune(): Promise<void> {
    const closed = this.all()
      .filter(({ state }) => state === 'closed')
      .sort((left, right) => (left.updatedAt < right.updatedAt ? -1 : Number(left.updatedAt > right.updatedAt)));
    const surplus = Math.max(0, closed.length - AGENT_WORKSPACE_LEASE_LIMITS.retainedClosed);
    for (const { leaseId } of closed.slice(0, surplus)) await this.remove(leaseId);
  }
}
