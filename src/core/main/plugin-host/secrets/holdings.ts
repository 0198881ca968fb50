import type { CancelTimer, Clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginSecretHolder } from './contract.ts';

interface Holding<Value> extends PluginSecretHolder {
  readonly value: Value;
  readonly timer: CancelTimer | undefined;
}

/** What plugins hold by handle. To any other plugin or window a handle is as unknown as one that never was. */
export class SecretHoldings<Value> {
  readonly #rows = new Map<string, Holding<Value>>();
  readonly #onDropped: ((value: Value) => void) | undefined;

  constructor(onDropped?: (value: Value) => void) {
    this.#onDropped = onDropped;
  }

  add({ ownerId, pluginId }: PluginSecretHolder, handle: string, value: Value, life?: { clock: Clock; ms: number }) {
    const timer = life?.clock.after(life.ms, () => this.#drop(handle), { background: true });
    this.#rows.set(handle, { ownerId, pluginId, value, timer });
  }

  find({ ownerId, pluginId }: PluginSecretHolder, handle: string): Value | undefined {
    const row = this.#rows.get(handle);
    return row?.ownerId === ownerId && row.pluginId === pluginId ? row.value : undefined;
  }

  /** Oldest first. What is not named is not asked for. */
  entries({ ownerId, pluginId }: Partial<PluginSecretHolder> = {}): (readonly [handle: string, value: Value])[] {
    return [...this.#rows]
      .filter(([, row]) => row.ownerId === (ownerId ?? row.ownerId) && row.pluginId === (pluginId ?? row.pluginId))
      .map(([handle, { value }]) => [handle, value]);
  }

  /** Drops the holder's oldest until one more fits. */
  makeRoom(holder: PluginSecretHolder, ceiling: number): void {
    const held = this.entries({ ownerId: holder.ownerId, pluginId: holder.pluginId });
    for (const [handle] of held.slice(0, Math.max(0, held.length + 1 - ceiling))) this.#drop(handle);
  }

  remove(holder: PluginSecretHolder, handle: string): void {
    if (this.find(holder, handle) !== undefined) this.#drop(handle);
  }

  /** All of a window, or of one plugin in it. */
  forget(ownerId: string, pluginId?: string): void {
    for (const [handle] of this.entries(pluginId === undefined ? { ownerId } : { ownerId, pluginId }))
      this.#drop(handle);
  }

  #drop(handle: string): void {
    const row = this.#rows.get(handle);
    if (!row) return;
    this.#rows.delete(handle);
    row.timer?.();
    this.#onDropped?.(row.value);
  }
}
