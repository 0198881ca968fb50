/** Which application on this machine runs the gateway. Every one of the profile reads and changes the same record. */
import path from 'node:path';
import { isRecord, isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { recordOf, shape, text, oneOf } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { SharedJournal } from '../../../../filesystem/durable/shared-journal.ts';
import {
  applicationListenerRefusal,
  type ApplicationListenerJournal,
  type ListenerJournalEntry,
} from '../../../runtime/listeners/election.ts';
import { loopbackListenerAccepts } from '../../../runtime/listeners/supervisor.ts';
import { isGatewayToken } from '../credentials/token-record.ts';
import { MAX_JOURNAL_BYTES, MAX_JOURNAL_KEYS, PORT_PROBE_MS } from '../limits.ts';

/** Texts by their election key. */
export interface GatewayJournalStore {
  read(key: string): string | null;
  /** Takes turns with every other application. A throw in `decide` leaves the text as it is. */
  change(key: string, decide: (text: string | null) => string): void;
}

const isDocument = shape({
  schemaVersion: oneOf(1),
  records: recordOf((key) => key.length <= 512, text(0, 4096), MAX_JOURNAL_KEYS),
});

export function gatewayJournalStore(userDataDirectory: string): GatewayJournalStore {
  const journal = new SharedJournal<Readonly<Record<string, string>>>({
    file: path.join(userDataDirectory, 'machine-gateway.json'),
    maxBytes: MAX_JOURNAL_BYTES,
    // It holds the token by which the other applications reach the gateway.
    mode: 0o600,
    empty: {},
    schema: {
      version: 1,
      parse(content) {
        const document: unknown = JSON.parse(content);
        return isDocument(document) ? document.records : null;
      },
    },
    serialize: (records) => JSON.stringify({ schemaVersion: 1, records }),
  });
  return {
    read: (key) => journal.read()[key] ?? null,
    change(key, decide) {
      journal.change((records) => {
        const { [key]: known = null, ...others } = records;
        const kept = Object.entries(others).slice(-(MAX_JOURNAL_KEYS - 1));
        return Object.fromEntries([...kept, [key, decide(known)]]);
      });
    },
  };
}

interface GatewayRecord extends Omit<ListenerJournalEntry, 'elsewhere'> {
  /** The instance's id and its version, parted by a blank. */
  readonly owner: string;
  readonly renewedAt: number;
  readonly peer?: string;
}

function recordOfText(content: string | null): GatewayRecord | null {
  let record: unknown;
  try {
    record = JSON.parse(content ?? '');
  } catch {
    return null;
  }
  if (!isRecord(record)) return null;
  const { incarnation, closeConfirmed, owner, renewedAt, peer } = record;
  if (!isWholeNumber(incarnation) || typeof closeConfirmed !== 'boolean' || typeof owner !== 'string') return null;
  if (typeof renewedAt !== 'number' || !Number.isFinite(renewedAt)) return null;
  return { incarnation, closeConfirmed, owner, renewedAt, ...(isGatewayToken(peer) && { peer }) };
}

export interface GatewayOwner {
  readonly instanceId: string;
  readonly generation: number;
  readonly version: string;
}

export interface GatewayJournalPorts {
  readonly store: GatewayJournalStore;
  readonly instanceId: string;
  /** Null while it isn't known. */
  readonly port: () => number | null;
  readonly leaseMs: number;
  readonly version: string;
  readonly now?: () => number;
  readonly accepts?: typeof loopbackListenerAccepts;
}

export class MachineGatewayJournal implements ApplicationListenerJournal {
  readonly #ports: GatewayJournalPorts;
  readonly #now: () => number;

  constructor(ports: GatewayJournalPorts) {
    this.#ports = ports;
    this.#now = ports.now ?? Date.now;
  }

  /**
   * A dead owner never says that it has closed. Its record then grows old, and the port refuses: no child of its own
   * outlives it for so long.
   */
  async read(key: string): Promise<ListenerJournalEntry | null> {
    const record = this.#record(key);
    if (!record) return null;
    const { incarnation, closeConfirmed } = record;
    if (closeConfirmed) return { incarnation, closeConfirmed };
    if (this.#isElsewhere(record)) return { incarnation, closeConfirmed, elsewhere: true };
    const isOld = this.#now() - record.renewedAt > this.#ports.leaseMs;
    return { incarnation, closeConfirmed: isOld && !(await this.#isPortTaken()) };
  }

  write(key: string, { incarnation, closeConfirmed }: ListenerJournalEntry): void {
    this.#change(key, (record) => {
      // Another one has followed since: there is nothing left to say of this one.
      if (record && closeConfirmed && record.incarnation > incarnation) return record;
      if (record && !record.closeConfirmed && this.#isElsewhere(record)) {
        throw applicationListenerRefusal('listener_owned_elsewhere');
      }
      return { incarnation, closeConfirmed, owner: this.#own(), renewedAt: this.#now() };
    });
  }

  renew(key: string, incarnation: number): void {
    this.#changeOwn(key, incarnation, (record) => ({ ...record, renewedAt: this.#now() }));
  }

  /** Also a renewal: until now the start may have taken all of the lease. */
  publishPeer(key: string, incarnation: number, peer: string): void {
    this.#changeOwn(key, incarnation, (record) => ({ ...record, peer, renewedAt: this.#now() }));
  }

  /** The other application that runs the gateway. */
  elsewhere(key: string): GatewayOwner | null {
    const record = this.#record(key);
    if (!record || record.closeConfirmed || !this.#isElsewhere(record)) return null;
    const [instanceId = '', version = ''] = record.owner.split(' ');
    return { instanceId, generation: record.incarnation, version };
  }

  elsewherePeer(key: string): (Pick<GatewayOwner, 'instanceId' | 'generation'> & { readonly token: string }) | null {
    const owner = this.elsewhere(key);
    const token = this.#record(key)?.peer;
    return owner && token !== undefined ? { instanceId: owner.instanceId, generation: owner.generation, token } : null;
  }

  #own(): string {
    return `${this.#ports.instanceId} ${this.#ports.version}`;
  }

  #isElsewhere({ owner, renewedAt }: GatewayRecord): boolean {
    return !owner.startsWith(`${this.#ports.instanceId} `) && this.#now() - renewedAt <= this.#ports.leaseMs;
  }

  async #isPortTaken(): Promise<boolean> {
    const port = this.#ports.port();
    const accepts = this.#ports.accepts ?? loopbackListenerAccepts;
    return port !== null && (await accepts({ host: '127.0.0.1', port }, PORT_PROBE_MS));
  }

  #record(key: string): GatewayRecord | null {
    return recordOfText(this.#ports.store.read(key));
  }

  #change(key: string, decide: (record: GatewayRecord | null) => GatewayRecord): void {
    this.#ports.store.change(key, (content) => JSON.stringify(decide(recordOfText(content))));
  }

  #changeOwn(key: string, incarnation: number, change: (record: GatewayRecord) => GatewayRecord): void {
    this.#change(key, (record) => {
      if (record?.incarnation !== incarnation || record.owner !== this.#own()) {
        throw applicationListenerRefusal('listener_owned_elsewhere');
      }
      return change(record);
    });
  }
}
