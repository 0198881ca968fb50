import { BROKER_TERMINAL_BYTES } from '#contracts/plugin-api/workers/broker-results.ts';
import { PluginLaneFlightQueue } from '#contracts/plugin-api/workers/lanes/flight-queue.ts';
import {
  pluginLaneBrokerCallCapacity,
  pluginLaneTargetBytes,
  type PluginLaneWindowLimits,
} from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';

/** Both ends derive the same limits from a grant. The slots take at most half of it. */
export function pluginLaneWindowLimits(grantBytes: number): PluginLaneWindowLimits {
  const reserveSlots = pluginLaneBrokerCallCapacity(grantBytes);
  return Object.freeze({ bytes: grantBytes, reserveSlots, reserveBytes: BROKER_TERMINAL_BYTES });
}

interface Slot {
  readonly bytes: number;
  charged: boolean;
}

interface Flight {
  /** What it takes of the free credit. */
  readonly drawn: number;
  /** The call whose slot it fills. */
  readonly terminal: string | null;
  readonly upstreamCredit?: false;
}

/**
 * The books of one direction of a data lane, which sender and receiver keep alike. The room for all terminal slots is
 * set aside for good, so that a call that the sender hasn't heard of yet never takes the room of a message under way.
 * A terminal larger than its slot draws the rest from the free credit.
 */
export class PluginLaneWindow {
  readonly limits: PluginLaneWindowLimits;
  readonly #slots = new Map<string, Slot>();
  readonly #flight = new PluginLaneFlightQueue<Flight>();
  readonly #setAside: number;
  #target: number;
  #drawn = 0;

  constructor(limits: PluginLaneWindowLimits) {
    this.limits = limits;
    this.#setAside = limits.reserveSlots * limits.reserveBytes;
    this.#target = limits.bytes;
  }

  get reserved(): number {
    return this.#slots.size;
  }

  /** The messages that wait for their credit. */
  get inFlight(): number {
    return this.#flight.size;
  }

  get usedBytes(): number {
    let bytes = this.#drawn;
    for (const slot of this.#slots.values()) bytes += slot.bytes;
    return bytes;
  }

  /** Whether the message can ever be sent. One that can't must be refused: it would hold up all behind it. */
  carries(bytes: number, terminal: string | null = null): boolean {
    return this.#draw(bytes, terminal) <= this.limits.bytes - this.#setAside;
  }

  fits(bytes: number, terminal: string | null = null): boolean {
    if (this.#flight.size >= PLUGIN_LANE_LIMITS.dataMessages) return false;
    const draw = this.#draw(bytes, terminal);
    if (draw === 0) return true;
    // A message above the target goes alone.
    return this.#drawn + draw <= (this.#drawn === 0 ? this.limits.bytes : this.#target) - this.#setAside;
  }

  charge(bytes: number, terminal: string | null = null): boolean {
    if (!this.fits(bytes, terminal)) return false;
    const drawn = this.#draw(bytes, terminal);
    const slot = this.#openSlot(terminal);
    if (slot) slot.charged = true;
    this.#drawn += drawn;
    this.#flight.push({ drawn, terminal: slot ? terminal : null });
    return true;
  }

  /** The receiver has consumed the oldest messages. False, with nothing changed, for a count that isn't in flight. */
  settle(count: unknown): boolean {
    const owed = this.#flight.settle(count, ({ drawn, terminal }) => {
      this.#drawn -= drawn;
      if (terminal !== null) this.#slots.delete(terminal);
    });
    return owed !== null;
  }

  fitsReserve(bytes: number): boolean {
    return this.#slots.size < this.limits.reserveSlots && bytes <= this.limits.reserveBytes;
  }

  reserve(key: string, bytes: number): boolean {
    if (this.#slots.has(key) || !this.fitsReserve(bytes)) return false;
    this.#slots.set(key, { bytes, charged: false });
    return true;
  }

  hasReserve(key: string): boolean {
    return this.#slots.has(key);
  }

  /** Whether the call has a slot whose terminal is still to be sent. */
  holds(key: string): boolean {
    return this.#openSlot(key) !== undefined;
  }

  /** A slot whose terminal is in flight stays until that is credited. */
  release(key: string): boolean {
    return this.holds(key) && this.#slots.delete(key);
  }

  /** Forgets the slot of a call that was never sent. */
  drop(key: string): void {
    this.release(key);
  }

  /** For a sender only: a receiver must take all that the grant allows. */
  setTargetBytes(bytes: number): void {
    this.#target = pluginLaneTargetBytes(this.limits, bytes);
  }

  clear(): void {
    this.#slots.clear();
    this.#flight.clear();
    this.#drawn = 0;
  }

  #openSlot(key: string | null): Slot | undefined {
    const slot = key === null ? undefined : this.#slots.get(key);
    return slot?.charged === false ? slot : undefined;
  }

  #draw(bytes: number, terminal: string | null): number {
    return Math.max(0, bytes - (this.#openSlot(terminal)?.bytes ?? 0));
  }
}

/** A window of which only the slots are used: one for each view event that is not acknowledged yet. */
export function createViewReceiptWindow(): PluginLaneWindow {
  return new PluginLaneWindow(pluginLaneWindowLimits(PLUGIN_LANE_LIMITS.dataBytes));
}
