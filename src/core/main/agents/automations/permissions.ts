import type { AutomationSessionIdentity } from '#contracts/plugin-api/agents/automations/records.ts';
import type { AutomationPermissionReceipt, AutomationStore } from './store.ts';

/** A task is woken by its latest attempt, so old ones may go. */
const MAX_RECEIPTS = 1024;

function identityOf(session: AutomationSessionIdentity): AutomationSessionIdentity {
  const { ownerId, projectKey, taskId, attemptId, generation } = session;
  return { ownerId, projectKey, taskId, attemptId, generation };
}

function keyOf(session: AutomationSessionIdentity): string {
  return JSON.stringify(Object.values(identityOf(session)));
}

/** Which tools each session of an automation may use. Stored, because a wake-up inherits them after a restart. */
export class AutomationPermissions {
  readonly #store: AutomationStore;
  /** Asked for every tool that a session wants to use. */
  readonly #bound = new Map<string, AutomationPermissionReceipt>();

  constructor(store: AutomationStore) {
    this.#store = store;
  }

  read(session: AutomationSessionIdentity): AutomationPermissionReceipt | null {
    const key = keyOf(session);
    const bound = this.#bound.get(key) ?? this.#store.snapshot().receipts.find((each) => keyOf(each.session) === key);
    if (bound) this.#bound.set(key, bound);
    return bound ?? null;
  }

  bind(binding: AutomationSessionIdentity, tools: readonly string[], digest: string): void {
    const session = identityOf(binding);
    const key = keyOf(session);
    const receipt = { session, tools: [...tools], digest };
    this.#store.change((state) => ({
      ...state,
      receipts: [...state.receipts.filter((each) => keyOf(each.session) !== key), receipt].slice(-MAX_RECEIPTS),
    }));
    this.#bound.set(key, receipt);
  }
}
