/*
 * Runs the exchange between a requirement host and a presenter supplied by the caller: it reads a
 * state, presents it, then either reads another page or records the choice. The choice carries the
 * revision of the state last shown, so the host can refuse it when the selection has moved
 * meanwhile.
 */
import { refuseRequirement, type AgentChooserState } from './contract.ts';
import type { AgentRequirementHost } from './host.ts';
import { MAX_PAGE_TURNS } from './limits.ts';

export type AgentChooserAnswer =
  | { readonly kind: 'page'; readonly page: number }
  | { readonly kind: 'choose'; readonly chosen: readonly string[] }
  | null;

export interface AgentChooserOutcome {
  readonly requirementId: string;
  readonly changed: boolean;
  readonly selectionRevision: number;
}

/** Has the person choose who serves a requirement. `present` shows one page, and answers null when it is dismissed. */
export async function chooseAgentRequirementProviders(
  host: Pick<AgentRequirementHost, 'chooserState' | 'choose' | 'settled'>,
  pluginId: string,
  requirementId: string,
  present: (state: AgentChooserState) => Promise<AgentChooserAnswer>,
): Promise<AgentChooserOutcome> {
  let state = host.chooserState(pluginId, requirementId);
  // The bound is inclusive: 1000 allowed turns mean up to 1001 presentations before the refusal.
  for (let turns = 0; turns <= MAX_PAGE_TURNS; turns += 1) {
    const answer = await present(state);
    if (answer === null) {
      // Read anew, because the selection may have moved while the page was open.
      const { selectionRevision } = host.chooserState(pluginId, requirementId);
      return Object.freeze({ requirementId, changed: false, selectionRevision });
    }
    if (answer.kind === 'choose') {
      const choice = host.choose(pluginId, requirementId, answer.chosen, state.selectionRevision);
      // The outcome is held back until the journal has settled, so the caller doesn't hear of a
      // choice still being written.
      await host.settled(pluginId, requirementId);
      return Object.freeze({ requirementId, ...choice });
    }
    state = host.chooserState(pluginId, requirementId, answer.page);
  }
  return refuseRequirement('agent_requirement_chooser_failed');
}
