import type { PluginServiceOffers } from '#core/shared/plugin-api/activation/provider-choice.ts';
import type { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';

/** What a window knows of services while the host runs them: the person's choices, and nothing that runs. */
export class PluginServiceMetadataProjection {
  readonly selections: PluginServiceSelectionJournal;

  constructor(selections: PluginServiceSelectionJournal) {
    this.selections = selections;
  }

  /** None: the host plans the activation, and knows its providers. */
  availableContracts(): PluginServiceOffers {
    return new Map();
  }

  clear(): void {
    this.selections.clear();
  }
}
