/**
 * Who may download and install a package version, among all processes that share a store. A lease is a directory:
 * creating it claims it, heartbeat files keep it, and renaming it away takes it from a holder that has fallen silent.
 */
import { hash, randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rename, stat, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { errorCode, isNotFound } from '../../filesystem/file-errors.ts';
import {
  type Cancellable,
  catalogInvalid,
  lspPackageError,
  positiveInteger,
  tellQuietly,
  throwIfAborted,
} from './contract.ts';
import {
  LEASE_HEARTBEAT_MS,
  LEASE_POLL_MS,
  LEASE_STALE_MS,
  LEASE_WAIT_MS,
  LOCKED_READ_LIMIT_MS,
  LOCKED_READ_PAUSE_MS,
  MAX_LEASE_OWNER_BYTES,
} from './limits.ts';
import { removeEntries, removeTree } from './paths.ts';

/**
 * Times are in milliseconds. Clock, ids and waiting can be replaced, for instance to run without
 * real delays.
 */
export interface LeaseSettings {
  readonly heartbeatMs?: number;
  readonly staleMs?: number;
  readonly pollMs?: number;
  readonly maxWaitMs?: number;
  readonly now?: () => number;
  readonly createId?: () => string;
  readonly wait?: (milliseconds: number, signal?: AbortSignal) => Promise<void>;
}

export interface LeaseScope {
  readonly packageId: string;
  readonly version: string;
  readonly target: string;
}

/**
 * The nonce tells this claim from an earlier or later one for the same package, version and
 * target.
 */
interface LeaseOwner extends LeaseScope {
  readonly nonce: string;
  readonly acquiredAt: number;
}

export interface AcquisitionLease {
  readonly nonce: string;
  /** A dead holder came before, whose leftovers are this one's to remove. */
  readonly recoveredStale: boolean;
  /**
   * Rejects once the lease belongs to somebody else, as does assertOwned.
   */
  heartbeat(): Promise<void>;
  assertOwned(): Promise<void>;
  release(): Promise<void>;
}

export interface LeaseWait {
  readonly scope: LeaseScope;
  readonly waitedMs: number;
  readonly ownerNonce?: string;
}

const LEASE_SCHEMA_VERSION = 1;
const OWNER_FILE = 'owner.json';
const SCOPE_MEMBERS = ['packageId', 'version', 'target'] as const;
/**
 * What must agree for a lease to count as one's own. The time of acquisition is not compared.
 */
const IDENTITY_MEMBERS = [...SCOPE_MEMBERS, 'nonce'] as const;

const ignore = (): void => {};
/**
 * Windows reports these codes while another process has a file open or is deleting it, so they may
 * pass.
 */
const isLocked = (error: unknown): boolean => ['EBUSY', 'EPERM', 'EACCES'].includes(errorCode(error) ?? '');
const heartbeatPrefix = ({ nonce }: LeaseOwner): string => `heartbeat.${nonce}.`;
/**
 * The separator keeps the parts distinct: "a" with "bc" and "ab" with "c" would otherwise give the
 * same text. The digest also makes a flat file name of an id with slashes.
 */
const scopeDigest = (scope: LeaseScope): string => hash('sha256', SCOPE_MEMBERS.map((key) => scope[key]).join('\0'));

function nullWhenOutOfReach(error: unknown): null {
  if (isNotFound(error) || isLocked(error)) return null;
  throw error;
}

/**
 * Refuses to overwrite, so a record that another process has put there is never replaced
 * unnoticed.
 */
function writeLine(file: string, record: object): Promise<void> {
  return writeFile(file, `${JSON.stringify(record)}\n`, { flag: 'wx' });
}

function isOwner(value: unknown): value is LeaseOwner {
  if (!isPlainRecord(value) || value['schemaVersion'] !== LEASE_SCHEMA_VERSION) return false;
  return IDENTITY_MEMBERS.every((key) => typeof value[key] === 'string') && Number.isSafeInteger(value['acquiredAt']);
}

/**
 * The timer rejects with its own error when the signal fires; this replaces it by the store's
 * usual abort error.
 */
export async function defaultWait(milliseconds: number, signal?: AbortSignal): Promise<void> {
  await pause(milliseconds, undefined, { signal }).catch(() => throwIfAborted(signal));
}

export class PackageAcquisitionLeaseStore {
  readonly #directory: string;
  readonly #settings: Required<LeaseSettings>;

  constructor({ storeRoot, ...given }: LeaseSettings & { readonly storeRoot: string }) {
    this.#directory = join(resolve(storeRoot), '.acquisition-leases');
    this.#settings = {
      heartbeatMs: positiveInteger(given.heartbeatMs ?? LEASE_HEARTBEAT_MS, 'lease heartbeat'),
      staleMs: positiveInteger(given.staleMs ?? LEASE_STALE_MS, 'lease stale timeout'),
      pollMs: positiveInteger(given.pollMs ?? LEASE_POLL_MS, 'lease poll interval'),
      maxWaitMs: positiveInteger(given.maxWaitMs ?? LEASE_WAIT_MS, 'lease wait timeout'),
      now: given.now ?? Date.now,
      createId: given.createId ?? randomUUID,
      wait: given.wait ?? defaultWait,
    };
    // A holder may miss one beat without seeming dead. With a heartbeat of 10,000 ms, the stale
    // timeout must be at least 20,001 ms.
    if (this.#settings.staleMs <= 2 * this.#settings.heartbeatMs)
      throw catalogInvalid('lease stale timeout must exceed two heartbeats');
  }

  leasePath(scope: LeaseScope): string {
    return join(this.#directory, `${scopeDigest(scope)}.lease`);
  }

  async acquire(
    { packageId, version, target }: LeaseScope,
    { signal, onWait }: Cancellable & { readonly onWait?: (notice: LeaseWait) => void } = {},
  ): Promise<AcquisitionLease> {
    const { now, maxWaitMs, pollMs, wait } = this.#settings;
    // A frozen copy, because it is also handed to the listener, who must not be able to change
    // what is being claimed.
    const scope = Object.freeze({ packageId, version, target });
    const startedAt = now();
    let recoveredStale = false;
    await mkdir(this.#directory, { recursive: true });
    // A directory that stays out of reach must end in the time-out too, so a second takeover in a row waits first.
    for (let isRetry = false; ;) {
      throwIfAborted(signal);
      const lease = await this.tryAcquire(scope, recoveredStale);
      if (lease) return lease;
      // After a takeover that led to no claim, this gives false without trying another, so the
      // loop goes through the timeout check and the wait below.
      isRetry = !isRetry && (await this.takeOverIfStale(scope));
      // Stays set through later rounds, so the lease that is finally won still reports it.
      recoveredStale ||= isRetry;
      if (isRetry) continue;
      // The clock may be set back while waiting, which would otherwise give a negative time.
      const waitedMs = Math.max(0, now() - startedAt);
      if (waitedMs >= maxWaitMs) {
        const message = `Timed out waiting for package acquisition: ${packageId}@${version} (${target})`;
        throw lspPackageError('VORN_LSP_ACQUISITION_TIMEOUT', message);
      }
      const owner = await this.readOwner(this.leasePath(scope));
      tellQuietly(onWait, Object.freeze({ scope, waitedMs, ...(owner && { ownerNonce: owner.nonce }) }));
      // The last sleep is shortened to the time that is left: with a limit of 10,000 ms, 9,900
      // waited and a poll interval of 250, it lasts 100 ms.
      await wait(Math.min(pollMs, maxWaitMs - waitedMs), signal);
    }
  }

  async tryAcquire(scope: LeaseScope, recoveredStale: boolean): Promise<AcquisitionLease | null> {
    const leasePath = this.leasePath(scope);
    try {
      // Not recursive on purpose: it fails if the directory exists, so exactly one of several
      // processes gets the claim.
      await mkdir(leasePath);
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return null;
      throw error;
    }
    try {
      const { createId, now } = this.#settings;
      const owner = { schemaVersion: LEASE_SCHEMA_VERSION, ...scope, nonce: createId(), acquiredAt: now() };
      await writeLine(join(leasePath, OWNER_FILE), owner);
      await this.writeHeartbeat(leasePath, owner);
      return this.#hold(leasePath, owner, recoveredStale);
    } catch (error) {
      // A claim that could not be completed is given back at once, or others would have to wait
      // until it looks stale. The first error matters more than a failed removal.
      await removeTree(leasePath).catch(ignore);
      throw error;
    }
  }

  /** Answers whether to claim again at once. */
  async takeOverIfStale(scope: LeaseScope): Promise<boolean> {
    const leasePath = this.leasePath(scope);
    const isAlive = (activeAt: number): boolean => this.#settings.now() - activeAt <= this.#settings.staleMs;
    const activeAt = await this.#lastActivity(leasePath);
    // The lease has gone or can't be reached, so claiming again will show which.
    if (activeAt === null) return true;
    if (isAlive(activeAt)) return false;
    // A unique name, so that two processes which find the same stale lease never move it to the
    // same place.
    const removed = join(this.#directory, `.stale-${scopeDigest(scope)}-${this.#settings.createId()}`);
    try {
      await rename(leasePath, removed);
    } catch (error) {
      // These codes mean that the directory has gone or a name is taken, so a new claim is worth
      // trying. After any other error the caller waits.
      return ['ENOENT', 'EEXIST', 'ENOTEMPTY'].includes(errorCode(error) ?? '');
    }
    // A quicker heir may have claimed in between: then it is a living lease that was moved, and it goes back.
    const isHeirs = isAlive((await this.#lastActivity(removed)) ?? activeAt);
    // If the place has been claimed again meanwhile, the move back fails and the moved directory
    // is removed below.
    if (isHeirs) await rename(removed, leasePath).catch(ignore);
    await removeTree(removed).catch(ignore);
    return !isHeirs;
  }

  async readOwner(leasePath: string): Promise<LeaseOwner | null> {
    const file = join(leasePath, OWNER_FILE);
    // Retries for at most a quarter of the stale timeout, so that a locked file doesn't use up the
    // time in which a lease counts as alive. With 8,000 ms that is 2,000 ms at the longest. The
    // monotonic clock is unaffected by changes of the system time.
    const deadline = performance.now() + Math.min(LOCKED_READ_LIMIT_MS, Math.floor(this.#settings.staleMs / 4));
    for (;;) {
      try {
        // Checked before reading, so that an oversized file is never loaded. It counts as having
        // no owner.
        if ((await stat(file)).size > MAX_LEASE_OWNER_BYTES) return null;
        const owner: unknown = JSON.parse(await readFile(file, 'utf8'));
        return isOwner(owner) ? owner : null;
      } catch (error) {
        if (error instanceof SyntaxError) return null;
        if (!isLocked(error) || performance.now() >= deadline) return nullWhenOutOfReach(error);
        await pause(LOCKED_READ_PAUSE_MS);
      }
    }
  }

  /**
   * The time is taken from the file names, so no file has to be opened that might be locked or
   * half written. For nonce "n", "heartbeat.n.1500.x.json" gives 1500. Names without a leading
   * number are dropped, and files of another nonce don't count.
   */
  async latestHeartbeat(leasePath: string, owner: LeaseOwner | null): Promise<number | null> {
    if (owner === null) return null;
    const prefix = heartbeatPrefix(owner);
    const times = ((await readdir(leasePath).catch(nullWhenOutOfReach)) ?? [])
      .filter((name) => name.startsWith(prefix) && name.endsWith('.json'))
      .map((name) => Number(/^\d+(?=\.)/.exec(name.slice(prefix.length))?.[0]))
      .filter((time) => Number.isSafeInteger(time));
    return times.length === 0 ? null : Math.max(...times);
  }

  async writeHeartbeat(leasePath: string, owner: LeaseOwner): Promise<void> {
    const heartbeatAt = this.#settings.now();
    const prefix = heartbeatPrefix(owner);
    const newest = `${prefix}${heartbeatAt}.${this.#settings.createId()}.json`;
    await writeLine(join(leasePath, newest), { nonce: owner.nonce, heartbeatAt });
    // Older beats go only after the new one is written, so there is no moment without a heartbeat
    // file. Leftovers do no harm, since the latest time wins.
    await removeEntries(leasePath, (name) => name.startsWith(prefix) && name !== newest).catch(ignore);
  }

  async assertOwner(leasePath: string, expected: LeaseOwner): Promise<void> {
    const owner = await this.readOwner(leasePath);
    // An owner file that is missing or unreadable fails this too, as no member then agrees.
    if (!IDENTITY_MEMBERS.every((key) => owner?.[key] === expected[key]))
      throw lspPackageError('VORN_LSP_ACQUISITION_LOST', 'Package acquisition lease ownership was lost');
  }

  /** Null for a directory that is gone or locked. */
  async #lastActivity(leasePath: string): Promise<number | null> {
    const owner = await this.readOwner(leasePath);
    // Before the first heartbeat the time of acquisition counts, and before the owner file exists
    // the directory's own time, so a lease that is just being created doesn't look abandoned.
    if (owner) return (await this.latestHeartbeat(leasePath, owner)) ?? owner.acquiredAt;
    return await stat(leasePath).then(({ mtimeMs }) => Math.floor(mtimeMs), nullWhenOutOfReach);
  }

  #hold(leasePath: string, owner: LeaseOwner, recoveredStale: boolean): AcquisitionLease {
    let isReleased = false;
    let beating = Promise.resolve();
    const assertOwned = (): Promise<void> => this.assertOwner(leasePath, owner);
    const heartbeat = (): Promise<void> => {
      // Beats are chained, so that two never write and clean up at the same time.
      const beat = beating.then(async () => {
        // A beat that was queued before the release must not write into a directory that is about
        // to be removed.
        if (isReleased) return;
        await assertOwned();
        await this.writeHeartbeat(leasePath, owner);
      });
      // The chain goes on after a failed beat, while whoever called heartbeat still sees the
      // failure. This handler also keeps a failed beat of the timer from becoming an unhandled
      // rejection.
      beating = beat.catch(ignore);
      return beat;
    };
    // The timer alone doesn't keep the process running.
    const timer = setInterval(() => void heartbeat(), this.#settings.heartbeatMs).unref();
    const release = async (): Promise<void> => {
      if (isReleased) return;
      // Set before the first await, so a second call returns at once and queued beats do nothing.
      isReleased = true;
      clearInterval(timer);
      // A beat may be in the middle of writing, and has to finish before the directory is removed.
      await beating;
      // After a takeover the path may hold another process's lease, which must not be removed. The
      // release rejects instead.
      await assertOwned();
      await removeTree(leasePath);
    };
    return Object.freeze({ nonce: owner.nonce, recoveredStale, heartbeat, assertOwned, release });
  }
}
