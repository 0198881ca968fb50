import type { BrokerCall, BrokerHandlers } from '../../contract.ts';

/** A call that the plugin gives up, or that overruns its deadline, ends in the host too. */
async function cancellable<Answer>(
  { api, effect, principal }: BrokerCall,
  callId: string,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const cancel = (): void => void api.agentIdeCancel(principal, callId).catch(() => undefined);
  effect?.signal.addEventListener('abort', cancel, { once: true });
  try {
    return await ask();
  } finally {
    effect?.signal.removeEventListener('abort', cancel);
  }
}

/** The IDE's tools for agents' tasks. The host looks at whose attempt it is. */
export const agentIde: BrokerHandlers = {
  'agents.ide.catalogue': ({ api, principal }, args) => api.agentIdeCatalogue(principal, ...args),
  'agents.ide.invoke': (call, [callId, request]) =>
    cancellable(call, callId, () => call.api.agentIdeInvoke(call.principal, callId, request)),
  'agents.ide.cancel': ({ api, principal }, args) => api.agentIdeCancel(principal, ...args),
  'agents.ide.verify': (call, [callId, request]) =>
    cancellable(call, callId, () => call.api.agentIdeVerify(call.principal, callId, request)),
};
