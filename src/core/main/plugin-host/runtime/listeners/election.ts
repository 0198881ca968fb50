/** Runs at most one incarnation of a listener that serves the whole application, and none while the last may live. */
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { codedError } from '../../services/contract.ts';
import { privateListenerDescriptorIssue } from './descriptor.ts';
import { CEILINGS } from './limits.ts';

export interface ListenerJournalEntry {
  readonly incarnation: number;
  readonly closeConfirmed: boolean;
  /** Only when read: a live owner in another process holds the key. */
  readonly elsewhere?: boolean;
}

/** One that all running instances share makes this an election among them. */
export interface ApplicationListenerJournal {
  read(key: string): ListenerJournalEntry | null | undefined | Promise<ListenerJournalEntry | null | undefined>;
  write(key: string, entry: ListenerJournalEntry): unknown;
}

export interface ElectionPorts {
  /** Settles when the owner process is ready. */
  start(key: string, incarnation: number): Promise<unknown>;
  /** Answers whether the close was proven. */
  stop(key: string, incarnation: number): Promise<boolean>;
  readonly journal?: ApplicationListenerJournal;
}

export interface ApplicationListenerLease {
  readonly key: string;
  readonly incarnation: number;
  readonly consumer: unknown;
  /** Whether this very request started the incarnation. */
  readonly started: boolean;
  release(): Promise<void>;
}

export type ElectionAnswer =
  | { readonly ok: true; readonly lease: ApplicationListenerLease }
  | { readonly ok: false; readonly code: string };

interface Singleton {
  readonly key: string;
  readonly consumers: Set<unknown>;
  incarnation: number;
  state: 'starting' | 'ready' | 'stopping' | 'stopped' | 'uncertain';
  starting?: Promise<void>;
  stopping?: Promise<void> | undefined;
}

const UNCERTAIN = 'listener_ownership_uncertain';
const ELSEWHERE = 'listener_owned_elsewhere';

export function memoryApplicationListenerJournal(): ApplicationListenerJournal {
  const entries = new Map<string, ListenerJournalEntry>();
  return { read: (key) => entries.get(key), write: (key, entry) => entries.set(key, { ...entry }) };
}

/** What a journal or a start throws to have `acquire` answer that code. */
export function applicationListenerRefusal(code: `listener_${string}`, message: string = code): Error {
  return codedError(code, message);
}

export function refusalCodeOf(error: unknown): string | null {
  const code = error instanceof Error && 'code' in error ? error.code : null;
  return typeof code === 'string' && code.startsWith('listener_') ? code : null;
}

export class ApplicationListenerElection {
  readonly #ports: ElectionPorts;
  readonly #journal: ApplicationListenerJournal;
  readonly #records = new Map<string, Singleton>();

  constructor(ports: ElectionPorts) {
    this.#ports = ports;
    this.#journal = ports.journal ?? memoryApplicationListenerJournal();
  }

  static key(catalogOperation: string, profileDigest: string): string {
    return `${catalogOperation}\0${profileDigest}`;
  }

  async acquire(key: string, consumer: unknown, descriptor: unknown): Promise<ElectionAnswer> {
    const isElectable = membersOf(descriptor)['ownerScope'] === 'application-service';
    if (!isElectable || privateListenerDescriptorIssue(descriptor) !== null) {
      return { ok: false, code: 'listener_descriptor_invalid' };
    }
    while (this.#records.get(key)?.stopping) await this.#records.get(key)?.stopping;
    const known = this.#records.get(key);
    if (known?.state === 'uncertain') return { ok: false, code: UNCERTAIN };
    const started = !known || known.state === 'stopped';
    const live = [...this.#records.values()].filter(({ state }) => state !== 'stopped');
    if (started && live.length >= CEILINGS.live.applicationSingletons) return { ok: false, code: 'listener_capacity' };
    const record = started ? this.#begin(key, known?.incarnation ?? 0) : known;
    try {
      await record.starting;
    } catch (error) {
      const code = record.state === 'uncertain' ? UNCERTAIN : refusalCodeOf(error);
      return { ok: false, code: code ?? 'listener_capacity' };
    }
    if (record.state !== 'ready') return { ok: false, code: UNCERTAIN };
    record.consumers.add(consumer);
    let released: Promise<void> | undefined;
    const release = (): Promise<void> => (released ??= this.#release(record, consumer));
    return { ok: true, lease: Object.freeze({ key, incarnation: record.incarnation, consumer, started, release }) };
  }

  /** A call that names any other incarnation must not reach the owner. */
  admits(key: string, incarnation: number): boolean {
    const record = this.#records.get(key);
    return record?.state === 'ready' && record.incarnation === incarnation;
  }

  async ownerExited(key: string, incarnation: number): Promise<void> {
    const record = this.#records.get(key);
    if (record?.incarnation === incarnation && record.state !== 'stopped') await this.#fence(record);
  }

  /** For whoever has proved the old socket gone. */
  async acknowledgeUncertain(key: string): Promise<boolean> {
    const record = this.#records.get(key);
    if (record?.state !== 'uncertain') return false;
    await this.#journal.write(key, { incarnation: record.incarnation, closeConfirmed: true });
    record.state = 'stopped';
    record.consumers.clear();
    return true;
  }

  snapshot(key: string): { state: Singleton['state'] | 'absent'; consumers: number; incarnation: number } {
    const { state = 'absent', consumers, incarnation = 0 } = this.#records.get(key) ?? {};
    return { state, consumers: consumers?.size ?? 0, incarnation };
  }

  /** Each incarnation has a record of its own, so a lease of an earlier one touches nothing. */
  #begin(key: string, incarnation: number): Singleton {
    const record: Singleton = { key, incarnation, state: 'starting', consumers: new Set() };
    this.#records.set(key, record);
    record.starting = this.#claim(record).then(() => this.#start(record));
    return record;
  }

  async #claim(record: Singleton): Promise<void> {
    const { key } = record;
    try {
      const entry = await this.#journal.read(key);
      if (entry?.elsewhere) throw applicationListenerRefusal(ELSEWHERE);
      // Also when this claim fails: an acknowledgement must not write a lower number back.
      record.incarnation = Math.max(entry?.incarnation ?? 0, record.incarnation);
      if (entry && !entry.closeConfirmed) throw applicationListenerRefusal(UNCERTAIN);
      await this.#journal.write(key, { incarnation: record.incarnation + 1, closeConfirmed: false });
      record.incarnation += 1;
    } catch (error) {
      const isElsewhere = refusalCodeOf(error) === ELSEWHERE;
      record.state = isElsewhere ? 'stopped' : 'uncertain';
      throw applicationListenerRefusal(isElsewhere ? ELSEWHERE : UNCERTAIN);
    }
  }

  async #start(record: Singleton): Promise<void> {
    try {
      await this.#ports.start(record.key, record.incarnation);
      if (record.state === 'starting') record.state = 'ready';
    } catch (error) {
      await (record.state === 'starting' ? this.#fence(record) : record.stopping);
      throw error;
    }
  }

  async #release(record: Singleton, consumer: unknown): Promise<void> {
    record.consumers.delete(consumer);
    if (record.consumers.size === 0 && record.state === 'ready') await this.#fence(record);
  }

  #fence(record: Singleton): Promise<void> {
    if (record.stopping) return record.stopping;
    record.state = 'stopping';
    record.stopping = this.#isProvenClosed(record).then((isClosed) => {
      record.consumers.clear();
      record.state = isClosed ? 'stopped' : 'uncertain';
      record.stopping = undefined;
    });
    return record.stopping;
  }

  async #isProvenClosed({ key, incarnation }: Singleton): Promise<boolean> {
    try {
      if (!(await this.#ports.stop(key, incarnation))) return false;
      await this.#journal.write(key, { incarnation, closeConfirmed: true });
      return true;
    } catch {
      // The key then stays uncertain, which every later request is told.
      return false;
    }
  }
}
