/*
 * Keeps the consent entries in one JSON file and changes them through a shared journal. Text from
 * the disk must pass `isDocument` and is then frozen as a whole, so a step can't alter the list it
 * gets and has to answer with a new one. Whatever fails along the way, be it reading, checking,
 * the step itself or writing, reaches the caller as `{ ok: false }`.
 */
import path from 'node:path';
import { PLUGIN_CONFIG_AUTOMATION_OUTCOMES } from '#contracts/plugin-api/configuration/automation.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { isIdentifier } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  distinct,
  listOf,
  oneOf,
  shape,
  type Tested,
  wholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { SharedJournal } from '../../../filesystem/durable/shared-journal.ts';
import { isConfigAutomationPins } from './consent-subject.ts';
import { MAX_CONSENT_BYTES, MAX_PLUGIN_CONFIG_AUTOMATION_CONSENTS } from './limits.ts';

export const PLUGIN_CONFIG_AUTOMATION_CONSENT_FILENAME = 'plugin-config-automation-consents.json';

/**
 * Both written and required when reading, so raising it makes files of the earlier number
 * unacceptable to `isDocument`.
 */
const VERSION = 1;

const isEntry = shape({
  installationId: isIdentifier,
  automationId: isIdentifier,
  packageDigest: isPluginContractDigest,
  catalogPlanDigest: isPluginContractDigest,
  pins: isConfigAutomationPins,
  decision: oneOf('on', 'off'),
  lastOutcome: oneOf(...PLUGIN_CONFIG_AUTOMATION_OUTCOMES),
  /** Raised by every write of the entry. */
  revision: wholeNumber(1),
});
export type ConfigAutomationConsentEntry = Tested<typeof isEntry>;
export type ConfigAutomationConsentEntries = readonly ConfigAutomationConsentEntry[];

/**
 * The separator keeps the pair `a` and `bc` apart from `ab` and `c`, which would both give `abc`
 * without it.
 */
export const consentKey = (entry: Pick<ConfigAutomationConsentEntry, 'installationId' | 'automationId'>): string =>
  `${entry.installationId}\0${entry.automationId}`;

/**
 * One bad entry, a repeated key or one entry too many refuses the whole document. An empty list is
 * fine.
 */
const isDocument = shape({
  schemaVersion: oneOf(VERSION),
  entries: distinct(listOf(isEntry, 0, MAX_PLUGIN_CONFIG_AUTOMATION_CONSENTS), consentKey),
});

export type ConsentAnswer<Answer> = { readonly ok: true; readonly value: Answer } | { readonly ok: false };

/** What persons have decided of automations, for all processes of the profile. */
export class PluginConfigAutomationConsentStore {
  readonly #journal: SharedJournal<ConfigAutomationConsentEntries>;

  constructor(directory: string) {
    this.#journal = new SharedJournal<ConfigAutomationConsentEntries>({
      file: path.join(directory, PLUGIN_CONFIG_AUTOMATION_CONSENT_FILENAME),
      maxBytes: MAX_CONSENT_BYTES,
      mode: 0o600,
      empty: [],
      schema: {
        version: VERSION,
        parse(text) {
          // Malformed text throws here, while well-formed JSON of the wrong shape gives null
          // below.
          const document: unknown = JSON.parse(text);
          return isDocument(document) ? freezeTree(document.entries) : null;
        },
      },
      serialize: (entries) => `${JSON.stringify({ schemaVersion: VERSION, entries }, null, 2)}\n`,
    });
  }

  /** Nobody else changes the entries during the step. `entries` in its answer takes the place of all of them. */
  transaction<Answer>(
    step: (entries: ConfigAutomationConsentEntries) => {
      readonly value: Answer;
      readonly entries?: ConfigAutomationConsentEntries | undefined;
    },
  ): ConsentAnswer<Answer> {
    try {
      // The step's value leaves through this variable, because the journal's callback hands back
      // only entries.
      let value: Answer;
      this.#journal.change((current) => {
        const decided = step(current);
        ({ value } = decided);
        // Leaving `entries` out keeps the current list. An empty list isn't nullish, so it does
        // replace the current one.
        return decided.entries ?? current;
      });
      // The assertion relies on `change` having run the step before it returns.
      return { ok: true, value: value! };
    } catch {
      return { ok: false };
    }
  }
}
