import { askThroughHost, type BrokerHandlers } from '../contract.ts';

export const hostServices: BrokerHandlers = {
  async 'hostservice.call'(call, [localId, operationId, input, options]) {
    const { api, principal } = call;
    try {
      return await api.pluginHostServiceCall(principal, localId, operationId, input, options);
    } catch (error) {
      const isAsking = error instanceof Error && 'code' in error && error.code === 'host_service_permission_required';
      if (!isAsking) throw error;
      return await askThroughHost(call, 'dialog', () =>
        api.pluginHostServiceCallWithPermission(principal, localId, operationId, input),
      );
    }
  },
};
