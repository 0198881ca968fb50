/*
 * Calls a host service for the plugin, and turns two kinds of refusal into a question to the
 * person. A missing permission leads to a call that asks for it; an ungranted credential leads to
 * an authorization and then one more attempt.
 */
import { askThroughHost, type BrokerHandlers } from '../contract.ts';

export const hostServices: BrokerHandlers = {
  async 'hostservice.call'(call, [localId, operationId, input, options]) {
    const { api, principal } = call;
    const attempt = () => api.pluginHostServiceCall(principal, localId, operationId, input, options);
    try {
      return await attempt();
    } catch (error) {
      const code = error instanceof Error && 'code' in error ? error.code : undefined;
      if (code === 'host_service_permission_required') {
        return await askThroughHost(call, 'dialog', () =>
          api.pluginHostServiceCallWithPermission(principal, localId, operationId, input),
        );
      }
      if (code !== 'host_service_credential_ungranted') throw error;
      const asking = call.host.actions.hold('dialog', call);
      // Where nobody has done anything, the plugin hears what it lacks, and not that it may not ask.
      if (!asking) throw error;
      // The hold only showed that asking is possible, so it is given back before the real
      // question.
      asking.release();
      const { outcome } = await askThroughHost(call, 'dialog', () =>
        api.pluginHostServiceAuthorizeCredential(principal, localId),
      );
      if (outcome !== 'authorized') throw error;
      // Outside the try block, so a second failure goes to the plugin without another question.
      return await attempt();
    }
  },
};
