/*
 * Forwards to a registry that can be set, swapped or removed while listeners stay subscribed to
 * the slot. `fill` moves the slot's own subscription and then notifies them.
 */
import type { AssistantPurpose, AssistantSelection, TerminalAssistants } from './contract.ts';

/** Stands for the window's registry of assistants, which may come after its terminals. Empty, it selects none. */
export class TerminalAssistantSlot implements TerminalAssistants {
  readonly #listeners = new Set<() => void>();
  #registry: TerminalAssistants | undefined;
  #unsubscribe: (() => void) | undefined;

  fill(registry: TerminalAssistants | undefined): void {
    // Goes through a copy, so listeners that subscribe or leave during the round do not alter it.
    const changed = (): void => new Set(this.#listeners).forEach((listener) => listener());
    this.#unsubscribe?.();
    this.#registry = registry;
    this.#unsubscribe = registry?.onDidChange(changed);
    changed();
  }

  select(purpose: AssistantPurpose, cwd: string): AssistantSelection | undefined {
    return this.#registry?.select(purpose, cwd);
  }

  onDidChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }
}
