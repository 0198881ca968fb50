import { spendActionSlot, type BrokerHandlers } from '../../contract.ts';

/** How long the host may hold the answer back while there is no call. */
const WAIT_MS = 30_000;

/** The gateway by which outside agents call the tools of this window. */
export const agentGateway: BrokerHandlers = {
  'agents.gateway.acquire': ({ api, principal }) => api.agentGatewayAcquire(principal),
  'agents.gateway.release': ({ api, principal }) => api.agentGatewayRelease(principal),
  'agents.gateway.next': ({ api, principal }, [revision = 0, timeoutMs = WAIT_MS]) =>
    api.agentGatewayNext(principal, revision, timeoutMs),
  'agents.gateway.publishTools': ({ api, principal }, args) => api.agentGatewayPublishTools(principal, ...args),
  'agents.gateway.result': ({ api, principal }, args) => api.agentGatewayResult(principal, ...args),
  'agents.gateway.rotate'({ api, principal, host, invocation }) {
    spendActionSlot(host, 'dialog', invocation);
    return api.agentGatewayRotate(principal);
  },
  'agents.gateway.copyToken'({ api, principal, host, invocation }, args) {
    spendActionSlot(host, 'clipboard', invocation);
    return api.agentGatewayCopyToken(principal, ...args);
  },
};
