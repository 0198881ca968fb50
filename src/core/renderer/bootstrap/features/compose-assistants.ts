import type { IdeAssistants } from '../../model/assistants/contract.ts';
import type { WindowFeature } from './contract.ts';

export interface Assistants extends WindowFeature {
  /** For the window's other features. No command is supported while no plugin runs agents' tasks. */
  readonly assistants: IdeAssistants;
}

/** What the workbench asks of agents: about a stop, a profile, a test or the selected text. */
export function composeAssistants(): Assistants {
  const unavailable = (): Promise<never> => Promise.reject(new Error('task_execution_unavailable'));
  return {
    assistants: {
      supported: () => false,
      launch: unavailable,
      approve: async () => false,
      onAvailabilityChanged: () => () => undefined,
      reviewAssistantEdit: unavailable,
      openTask: unavailable,
    },
  };
}
