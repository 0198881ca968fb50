import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { INVALID_LEASE } from '../../agents/workspace/answers.ts';
import { mintRef, RefTable } from '../../plugin-host/resources/ref-table.ts';

interface LeaseHolder {
  /** The window's owner id. */
  readonly ownerId: string;
  readonly pluginId: string;
  readonly installationId: string;
}

interface HeldLeaseRecord extends PluginRef {
  readonly leaseId: string;
  readonly pluginId: string;
  readonly installationId: string;
}

/** The refs by which plugins name the leases of their agents, each for one window. */
export class AgentLeaseRefs {
  readonly #held = new RefTable<HeldLeaseRecord>();

  /** The same ref again for a lease that the plugin holds in the window already. */
  publish({ ownerId, pluginId, installationId }: LeaseHolder, leaseId: string): PluginRef {
    const [held] = this.#held.of(
      ownerId,
      (record) => record.leaseId === leaseId && record.installationId === installationId,
    );
    return this.#held.add(ownerId, held ?? { ...mintRef(), leaseId, pluginId, installationId });
  }

  /** Throws for a ref of another window or plugin like for one that never was. */
  leaseOf({ ownerId, installationId }: LeaseHolder, ref: unknown): string {
    const record = this.#held.find(ownerId, ref);
    if (record?.installationId !== installationId)
      throw Object.assign(new Error(INVALID_LEASE), { code: INVALID_LEASE });
    return record.leaseId;
  }

  release({ ownerId, installationId }: LeaseHolder, ref: unknown): void {
    const record = this.#held.find(ownerId, ref);
    if (record?.installationId === installationId) this.#held.remove(ownerId, record);
  }

  /** Those of one plugin in a window, or of all. */
  forget(ownerId: string, pluginId?: string): void {
    const gone = this.#held.of(ownerId, (record) => pluginId === undefined || record.pluginId === pluginId);
    for (const record of gone) this.#held.remove(ownerId, record);
  }
}
