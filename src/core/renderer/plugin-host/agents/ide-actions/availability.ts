import { type CancelTimer, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { CoreIdeActionPorts, JsonRecord } from './contract.ts';
import { AVAILABILITY_RETRY_MS } from './limits.ts';
import { coreIdeActionContribution } from './subject.ts';

type Ports = Pick<CoreIdeActionPorts, 'hosts' | 'actions' | 'availabilityRevision' | 'availabilityChanged'> & {
  /** Asks the provider; rejects where there is none. */
  value(operation: 'actionAvailability', request: JsonRecord): Promise<JsonRecord>;
};

/**
 * Which of the workbench's commands an agent can serve: those that have an action, while there is one provider of tasks
 * and it says yes. What it said holds until it, the actions or the revision change.
 */
export class CoreIdeActionAvailability {
  readonly #ports: Ports;
  #available: ReadonlySet<string> = new Set();
  /** What `#available` was asked for, and what is being asked now. */
  #knownFor: string | undefined;
  #asking: string | undefined;
  #retry: CancelTimer | undefined;
  #disposed = false;

  constructor(ports: Ports) {
    this.#ports = ports;
  }

  supported(commandId: string): boolean {
    if (this.#disposed) return false;
    const row = coreIdeActionContribution(commandId, this.#ports.actions?.() ?? []);
    if (!row || !this.#ports.hosts()?.execution.identity()) return false;
    if (this.#knownFor !== this.#subject()) this.refresh();
    return this.#knownFor === this.#subject() && this.#available.has(row.canonicalId);
  }

  /** The last answer no longer counts. */
  invalidate(): void {
    this.#knownFor = undefined;
    this.#asking = undefined;
    this.refresh();
  }

  /** Asks unless the answer is known or on its way. */
  refresh(): void {
    const subject = this.#subject();
    if (this.#disposed || subject === this.#knownFor || subject === this.#asking) return;
    this.#asking = subject;
    void this.#ask().then((available) => {
      // Another one was asked for meanwhile, or the provider became another by answering.
      if (this.#disposed || this.#asking !== subject) return;
      this.#asking = undefined;
      if (subject !== this.#subject()) return this.refresh();
      if (!available) {
        this.#retry?.();
        this.#retry = systemClock.after(AVAILABILITY_RETRY_MS, () => this.refresh());
        return;
      }
      const had = [...this.#available].sort().join('\n');
      this.#knownFor = subject;
      this.#available = available;
      if (had !== [...available].sort().join('\n')) this.#ports.availabilityChanged?.();
    });
  }

  dispose(): void {
    this.#disposed = true;
    this.#retry?.();
    this.#available = new Set();
  }

  /** Null when the provider gave no answer. */
  async #ask(): Promise<ReadonlySet<string> | null> {
    const actionIds = this.#actionIds();
    if (actionIds.length === 0 || !this.#ports.hosts()?.execution.identity()) return new Set();
    try {
      const { available } = await this.#ports.value('actionAvailability', { actionIds });
      return new Set(Array.isArray(available) ? actionIds.filter((id) => available.includes(id)) : []);
    } catch {
      return null;
    }
  }

  #actionIds(): readonly string[] {
    const rows = this.#ports.actions?.() ?? [];
    return rows.flatMap(({ canonicalId, pluginId, actionDefinition }) =>
      pluginId === 'builtin' && actionDefinition ? [canonicalId] : [],
    );
  }

  #subject(): string {
    const { hosts, availabilityRevision } = this.#ports;
    return JSON.stringify([hosts()?.execution.identity() ?? null, availabilityRevision?.() ?? '', this.#actionIds()]);
  }
}
