/** The models and efforts that a turn may name: the profile's, until the tool has told its own. */
import type { AgentModelCatalogue } from '#contracts/shared/ai-tasks/session-models.ts';
import type { SessionProtocolOptions, TurnSelection } from './contract.ts';
import { validateTurnSelection } from './publishing/turn-input.ts';

export interface DeclaredSelection {
  /** Tells the session, which from now on holds its turns against this catalogue. */
  report(catalogue: AgentModelCatalogue | null): void;
  check(selection: TurnSelection): void;
}

export function declaredSelection(options: SessionProtocolOptions): DeclaredSelection {
  let models = options.models;
  let efforts = options.efforts;
  return {
    report(catalogue) {
      if (!catalogue) return;
      models = ['default', ...catalogue.models.map(({ id }) => id)];
      efforts = catalogue.models.flatMap((model) => model.efforts);
      options.modelCatalogue(catalogue);
    },
    check: (selection) => validateTurnSelection(selection, { models, efforts }),
  };
}
