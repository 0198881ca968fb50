import { agentAutomationsInvokeValidators } from '../../agents/automation-validators.ts';
import { ownRow } from '../../contracts/own.ts';
import { isPluginAgentContributionId } from '../../agents/references.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { argumentList, optional, text, textLike } from '../argument-primitives/shapes.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { binding } from './binding.ts';

const AUTOMATIONS_PREFIX = 'agents.automations.';
/** Stands where the bridge will put the real principal. */
const PLACEHOLDER_PRINCIPAL = 'validation';

const AUTOMATION_CHANNELS = {
  list: 'agent-automations:list',
  history: 'agent-automations:history',
  enable: 'agent-automations:enable',
  disable: 'agent-automations:disable',
  wakeups: 'agent-automations:wakeups',
  scheduleWakeup: 'agent-automations:schedule-wakeup',
  cancelWakeup: 'agent-automations:cancel-wakeup',
  claim: 'agent-automations:claim',
  result: 'agent-automations:result',
};

export const isAgentOperationName = text(0, 128);

/** The lease of an admitted action, its dependency, the operation, the input. */
export const validateAgentsInvokeDependency = binding(
  argumentList(isIdentifier, isPluginAgentContributionId, isAgentOperationName, optional(isPluginWorkerRpcValue)),
);

const isAutomationFailure = argumentList(
  textLike(/^automation-invocation-[a-f0-9-]{36}$/, 64),
  textLike(/^automation_[a-z_]{1,96}$/, 128),
);

/** Serves every automation method, by the check of the host channel that the call goes on to. */
export function validateAgentsAutomations(method: string, args: unknown): args is readonly unknown[] {
  if (!method.startsWith(AUTOMATIONS_PREFIX) || !Array.isArray(args)) return false;
  const operation = method.slice(AUTOMATIONS_PREFIX.length);
  if (operation === 'fail') return isAutomationFailure(args);
  const validate = ownRow(agentAutomationsInvokeValidators, ownRow(AUTOMATION_CHANNELS, operation));
  return validate !== undefined && args.length <= 2 && validate([PLACEHOLDER_PRINCIPAL, ...args]);
}
