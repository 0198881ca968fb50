import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { forgetClosedServiceRefChild } from '#core/shared/plugin-api/services/holdings/children.ts';

export function mintRef(): PluginRef {
  return { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };
}

/** All that a plugin gets of a record. */
export function refOf({ handle, revision }: PluginRef): PluginRef {
  return Object.freeze({ handle, revision });
}

/** Records by window and handle. A window without records takes no room. */
export class RefTable<Held extends PluginRef> {
  readonly #windows = new Map<string, Map<string, Held>>();

  add(ownerId: string, record: Held): PluginRef {
    const records = this.#windows.get(ownerId) ?? new Map<string, Held>();
    this.#windows.set(ownerId, records.set(record.handle, record));
    return refOf(record);
  }

  /** Takes any value: one that is no ref, or has another revision, names nothing. */
  find(ownerId: string, ref: unknown): Held | undefined {
    const { handle, revision } = membersOf(ref);
    const record = typeof handle === 'string' ? this.#windows.get(ownerId)?.get(handle) : undefined;
    return record?.revision === revision ? record : undefined;
  }

  holds(ownerId: string, record: Held): boolean {
    return this.#windows.get(ownerId)?.get(record.handle) === record;
  }

  /** False when that very record is not held. */
  remove(ownerId: string, record: Held): boolean {
    const records = this.#windows.get(ownerId);
    if (records?.get(record.handle) !== record) return false;
    records.delete(record.handle);
    if (records.size === 0) this.#windows.delete(ownerId);
    // A child that a service handed over gives its place back.
    forgetClosedServiceRefChild(record);
    return true;
  }

  /** A copy, so records may be removed while it is walked. */
  of(ownerId: string, wanted: (record: Held) => boolean = () => true): Held[] {
    return [...(this.#windows.get(ownerId)?.values() ?? [])].filter(wanted);
  }

  all(): [ownerId: string, record: Held][] {
    return [...this.#windows.keys()].flatMap((ownerId) =>
      this.of(ownerId).map((record): [string, Held] => [ownerId, record]),
    );
  }
}
