import { spendActionSlot, type BrokerHandlers } from '../contract.ts';

export const hostServices: BrokerHandlers = {
  async 'hostservice.call'({ host, api, principal, invocation }, [localId, operationId, input, options]) {
    try {
      return await api.pluginHostServiceCall(principal, localId, operationId, input, options);
    } catch (error) {
      const isAsking = error instanceof Error && 'code' in error && error.code === 'host_service_permission_required';
      if (!isAsking) throw error;
      // The host asks the person, who must have done something in the plugin for it.
      spendActionSlot(host, 'dialog', invocation);
      return await host.actions.whileHostAsks(invocation, () =>
        api.pluginHostServiceCallWithPermission(principal, localId, operationId, input),
      );
    }
  },
};
