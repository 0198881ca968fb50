import { isPluginRefHandle, mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { refuseTaskIngress } from './contract.ts';
import { AGENT_TASK_START_LIMITS as LIMITS } from './limits.ts';

/** The form alone. */
export const isAgentTaskStartGrant = isPluginRefHandle;

interface StartGrant {
  /** Whose click paid. */
  readonly consumer: string;
  /** The provider that may start its work with it. */
  readonly owner: string;
  readonly expiresAt: number;
}

/** What a person's click on a start control pays for: one start of one provider's work, soon. */
export class AgentTaskStartGrants {
  readonly #now: () => number;
  readonly #grants = new Map<string, StartGrant>();

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  get size(): number {
    this.#sweep();
    return this.#grants.size;
  }

  issue(consumer: string, owner: string): string {
    if (this.size >= LIMITS.perWindow) refuseTaskIngress('agent_start_capacity_exceeded');
    const grant = mintPluginRefHandle();
    this.#grants.set(grant, { consumer, owner, expiresAt: this.#now() + LIMITS.grantTtlMs });
    return grant;
  }

  /** Once, by its owner. Anybody else leaves it as it is. */
  redeem(owner: string, grant: unknown): boolean {
    const held = isAgentTaskStartGrant(grant) ? this.#grants.get(grant) : undefined;
    if (held?.owner !== owner) return false;
    this.#grants.delete(grant as string);
    return held.expiresAt > this.#now();
  }

  /** The start that it was issued for was refused. */
  revoke(grant: string): void {
    this.#grants.delete(grant);
  }

  dropPlugin(pluginId: string): void {
    for (const [grant, { consumer, owner }] of this.#grants) {
      if (consumer === pluginId || owner === pluginId) this.#grants.delete(grant);
    }
  }

  #sweep(): void {
    const now = this.#now();
    for (const [grant, { expiresAt }] of this.#grants) if (expiresAt <= now) this.#grants.delete(grant);
  }
}
