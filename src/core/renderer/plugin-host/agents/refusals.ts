import { AgentRequirementRefusedError } from './requirements/contract.ts';
import { AgentTaskRefusedError } from './tasks/contract.ts';

/** Runs a step for a plugin, which learns the code of a refusal and nothing more. */
export function bounded<Value>(step: () => Value): Value {
  try {
    return step();
  } catch (error) {
    if (error instanceof AgentTaskRefusedError || error instanceof AgentRequirementRefusedError) {
      throw new Error(error.code, { cause: error });
    }
    throw error;
  }
}
