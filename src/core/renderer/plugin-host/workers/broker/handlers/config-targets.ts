/*
 * Lets a plugin inspect and change its configuration targets through the host API. Applying,
 * configuring and opening go through a host dialog, while inspections and the lookup of a mutation
 * go straight to the API. Three of the answers are tested against the ids that were asked for
 * before the plugin gets them.
 */
import {
  isPluginConfigAutomationConfigureResult,
  isPluginConfigAutomationInspection,
} from '#contracts/plugin-api/configuration/automation.ts';
import { isPluginConfigTargetMutationResult } from '#contracts/plugin-api/configuration/mutation-result.ts';
import { askThroughHost, type BrokerHandlers } from '../contract.ts';

/** A plugin learns nothing from an answer of another form. */
function checked<Answer>(answer: Answer, isSound: boolean): Answer {
  // The caller has already run the test; a false result replaces the whole answer with one error
  // code.
  if (!isSound) throw new Error('config_target_answer_invalid');
  return answer;
}

export const configTargets: BrokerHandlers = {
  'configTargets.inspect': ({ api, principal }, [localIds]) => api.pluginConfigTargetInspect(principal, localIds),
  'configTargets.getMutation': ({ api, principal }, [key]) => api.pluginConfigTargetGetMutation(principal, key),
  async 'configTargets.applyMany'(call, [requests, options]) {
    const result = await askThroughHost(call, 'dialog', () =>
      call.api.pluginConfigTargetApplyMany(call.principal, requests, options),
    );
    // The ids keep the order of the requests, and duplicates stay: requests for 'a' and 'b' are
    // tested against ['a', 'b'].
    const localIds = requests.map(({ localId }) => localId);
    return checked(result, isPluginConfigTargetMutationResult(result, localIds));
  },
  async 'configTargets.inspectAutomations'({ api, principal }, [localIds]) {
    const inspection = await api.pluginConfigTargetInspectAutomations(principal, localIds);
    return checked(inspection, isPluginConfigAutomationInspection(inspection, localIds));
  },
  async 'configTargets.configureAutomation'(call, [localId]) {
    const result = await askThroughHost(call, 'dialog', () =>
      call.api.pluginConfigTargetConfigureAutomation(call.principal, localId),
    );
    // Tested against the one id asked for, after the dialog has ended.
    return checked(result, isPluginConfigAutomationConfigureResult(result, localId));
  },
  'configTargets.openRecovery': (call) =>
    askThroughHost(call, 'dialog', () => call.api.pluginConfigTargetOpenRecovery(call.principal)),
  'configTargets.open': (call, [localId]) =>
    askThroughHost(call, 'dialog', () => call.api.pluginConfigTargetOpen(call.principal, localId)),
};
