import type { PluginContainerBudgetProfile, PluginContainerDomainBudget } from '../pages/budget-profile.ts';
import {
  PLUGIN_CONTAINER_WATCHDOG_CODES as CODES,
  type PluginContainerFigures,
  type PluginContainerVerdict,
} from './contract.ts';

/**
 * Holds one container's figures against its budget. Hard memory ends it at once. A soft excess that lasts sheds its
 * background work until it has been calm for as long. Hard processor time that lasts ends it. Processor time for which
 * somebody asked is no excess, and a compute worker may take it for days.
 */
export class PluginContainerJudge {
  shedding = false;
  readonly #profile: PluginContainerBudgetProfile;
  readonly #budget: PluginContainerDomainBudget;
  /** Since when each condition has held without a break. */
  readonly #since = new Map<string, number>();

  constructor(profile: PluginContainerBudgetProfile, budget: PluginContainerDomainBudget) {
    this.#profile = profile;
    this.#budget = budget;
  }

  judge(figures: PluginContainerFigures, isAsked: boolean, now: number): PluginContainerVerdict | null {
    const { cpuSoftPercent, cpuHardPercent, memorySoftMiB, memoryHardMiB } = this.#budget;
    const cpu = { signal: 'cpu', value: isAsked ? 0 : Math.round(figures.cpuPercent ?? 0) } as const;
    const memory = { signal: 'memory', value: Math.floor(figures.memoryMiB ?? 0) } as const;
    if (memory.value >= memoryHardMiB) {
      const message = `The plugin container uses ${memory.value} MiB of memory; its limit is ${memoryHardMiB} MiB`;
      return { ...memory, threshold: memoryHardMiB, code: CODES.memoryExceeded, message, fatal: true };
    }
    if (this.#lasts('spinning', cpu.value >= cpuHardPercent, now)) {
      const message = `The plugin container kept using ${cpu.value}% of a processor with no call in flight`;
      return { ...cpu, threshold: cpuHardPercent, code: CODES.cpuExceeded, message, fatal: true };
    }
    const signals = [
      { ...cpu, threshold: cpuSoftPercent },
      { ...memory, threshold: memorySoftMiB },
      { signal: 'lag', value: figures.lagMs ?? 0, threshold: this.#profile.responsiveness.lagSoftMs } as const,
    ];
    const [lasting] = signals.filter(({ signal, value, threshold }) => this.#lasts(signal, value >= threshold, now));
    const isBelow = signals.every(({ value, threshold }) => value < threshold);
    const isCalm = this.#lasts('calm', isBelow, now);
    if (lasting && !this.shedding) {
      this.shedding = true;
      const message = `The plugin container stays above its ${lasting.signal} budget; its background work is held back`;
      return { ...lasting, code: CODES.shedding, message };
    }
    if (!isCalm || !this.shedding) return null;
    this.shedding = false;
    return { code: CODES.calm, message: 'The plugin container is within its budget again' };
  }

  forget(): void {
    this.#since.clear();
  }

  #lasts(condition: string, holds: boolean, now: number): boolean {
    if (!holds) {
      this.#since.delete(condition);
      return false;
    }
    const since = this.#since.get(condition) ?? now;
    this.#since.set(condition, since);
    return now - since >= this.#profile.softWindowMs;
  }
}
