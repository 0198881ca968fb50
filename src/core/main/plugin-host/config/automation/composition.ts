/*
 * Builds the four owners that config automations work through, and keeps one answer about them for
 * as long as the composition lives. The first `getOwners` call reads the directory, fills in
 * defaults for options left out and stores either the owners or a refusal. `status` goes through
 * the same call, so it too can be the one that sets the composing off. The connected flag is kept
 * apart from that answer and changes only what `status` reports.
 */
import path from 'node:path';
import { PluginConfigAutomationBudget, createPluginConfigAutomationBudgetStore } from './budget.ts';
import { PluginConfigAutomationConsentStore } from './consent-store.ts';
import { PluginConfigAutomationConsent, type PluginConfigAutomationConsentOptions } from './consent.ts';
import { PluginConfigAutomationElection, type PluginConfigAutomationElectionOptions } from './election.ts';
import { PluginConfigAutomationPending, type PluginConfigAutomationPendingOptions } from './pending.ts';

/** What automations share with those of all other processes of the profile. */
export interface PluginConfigAutomationOwners {
  readonly election: PluginConfigAutomationElection;
  readonly pending: PluginConfigAutomationPending;
  readonly budget: PluginConfigAutomationBudget;
  readonly consent: PluginConfigAutomationConsent;
}

export type ConfigAutomationOwnersAnswer =
  | { readonly ok: true; readonly owners: PluginConfigAutomationOwners }
  | { readonly ok: false };

export interface PluginConfigAutomationCompositionOptions {
  /**
   * Read at the first use of the owners, not in the constructor, so the path may still be
   * unsettled when the composition is made.
   */
  readonly userDataDirectory: () => string;
  readonly instanceId?: string;
  readonly createIncarnationId?: () => string;
  readonly consent?: PluginConfigAutomationConsentOptions;
  readonly createElection?: (options: PluginConfigAutomationElectionOptions) => PluginConfigAutomationElection;
  readonly createPending?: (options: PluginConfigAutomationPendingOptions) => PluginConfigAutomationPending;
  readonly createBudget?: (directory: string) => PluginConfigAutomationBudget;
  readonly createConsent?: (directory: string) => PluginConfigAutomationConsent;
}

export interface ConfigAutomationCompositionStatus {
  readonly state: 'standby' | 'unavailable';
  readonly consent: 'durable' | 'unavailable';
  /** Whether somebody carries automations out. */
  readonly execution: 'connected' | 'not-connected';
}

const UNAVAILABLE = Object.freeze({ ok: false } as const);

/** Makes the owners at their first use, and only once: a failure stays too. */
export class PluginConfigAutomationComposition {
  readonly #options: PluginConfigAutomationCompositionOptions;
  /**
   * Undefined until the first use. Both answers are objects, so once either is here `??=` composes
   * no more.
   */
  #answer: ConfigAutomationOwnersAnswer | undefined;
  #isConnected = false;

  constructor(options: PluginConfigAutomationCompositionOptions) {
    this.#options = options;
  }

  getOwners(): ConfigAutomationOwnersAnswer {
    try {
      this.#answer ??= this.#compose();
    } catch {
      // Storing the refusal is what makes it final. Otherwise the field would stay undefined, and
      // the next call would make new owners, with another incarnation id.
      this.#answer = UNAVAILABLE;
    }
    return this.#answer;
  }

  /**
   * `state` and `consent` come from the same answer and can't disagree. A connected execution
   * doesn't alter `state`, which stays "standby".
   */
  status(): ConfigAutomationCompositionStatus {
    const { ok } = this.getOwners();
    return Object.freeze({
      state: ok ? 'standby' : 'unavailable',
      consent: ok ? 'durable' : 'unavailable',
      execution: this.#isConnected ? 'connected' : 'not-connected',
    });
  }

  /**
   * One way: nothing here takes the connection back.
   */
  markExecutionConnected(): void {
    this.#isConnected = true;
  }

  #compose(): ConfigAutomationOwnersAnswer {
    // Process 4120 gets the instance id `process:4120`. The system may give that number to a later
    // process, so the random incarnation id tells the two apart.
    const {
      userDataDirectory,
      instanceId = `process:${process.pid}`,
      createIncarnationId = () => crypto.randomUUID(),
      consent,
      createElection = (options) => new PluginConfigAutomationElection(options),
      createPending = (options) => new PluginConfigAutomationPending(options),
      createBudget = (folder) => new PluginConfigAutomationBudget(createPluginConfigAutomationBudgetStore(folder)),
      createConsent = (folder) =>
        new PluginConfigAutomationConsent(new PluginConfigAutomationConsentStore(folder), consent),
    } = this.#options;
    const directory = userDataDirectory();
    // A relative path would depend on the working directory, and two processes could end up with
    // different files. This returns before any owner is made.
    if (!path.isAbsolute(directory)) return UNAVAILABLE;
    // If one factory throws, `getOwners` answers with a refusal, so a caller never gets a partial
    // set.
    const owners = Object.freeze({
      election: createElection({ directory, instanceId, incarnationId: createIncarnationId() }),
      pending: createPending({ directory }),
      budget: createBudget(directory),
      consent: createConsent(directory),
    });
    return Object.freeze({ ok: true, owners });
  }
}
