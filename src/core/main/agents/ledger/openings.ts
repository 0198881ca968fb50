import type { LegacyLedgerImports } from './import/runner.ts';
import type { AgentSessionLedgerBridge } from './bridge/bridge.ts';
import type { AgentLedgerStore } from './store.ts';

export interface LedgerOpeningPorts {
  readonly ledgers: Pick<AgentLedgerStore, 'place'>;
  readonly bridge: Pick<AgentSessionLedgerBridge, 'interruptAbandoned'>;
  readonly imports: Pick<LegacyLedgerImports, 'run'>;
  /** Whether the program with this id still runs. */
  readonly isAlive: (instanceId: string) => boolean;
  readonly failed: (error: unknown) => void;
}

/** Puts each ledger in order before its owner first reads it: an old one is imported, and dead sessions are ended. */
export class LedgerOpenings {
  readonly #ports: LedgerOpeningPorts;
  readonly #opened = new Map<string, Promise<void>>();

  constructor(ports: LedgerOpeningPorts) {
    this.#ports = ports;
  }

  /** Never fails: a ledger that can't be put in order is read as it stands. */
  open(owner: string): Promise<void> {
    const { project, key } = this.#ports.ledgers.place(owner);
    const known = this.#opened.get(key);
    if (known) return known;
    const opening = this.#open(owner, project).catch((error: unknown) => {
      this.#opened.delete(key);
      this.#ports.failed(error);
    });
    this.#opened.set(key, opening);
    return opening;
  }

  async #open(ownerId: string, projectKey: string): Promise<void> {
    const { bridge, imports, isAlive } = this.#ports;
    await imports.run(ownerId);
    await bridge.interruptAbandoned({ ownerId, projectKey }, isAlive);
  }
}
