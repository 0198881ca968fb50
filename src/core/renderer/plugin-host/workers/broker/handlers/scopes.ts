import type { BrokerHandlers } from '../contract.ts';

/** How a plugin makes work, or a ref, outlive the call that it came from. */
export const scopes: BrokerHandlers = {
  // Whether it may detach is the calling dispatch's own policy.
  'scope.detach.open': ({ host, invocation }, [childId]) =>
    host.scopes.detach(invocation, childId, { detachable: true }),
  'scope.detach.close': ({ host, invocation }) => host.scopes.closeDetached(invocation),
  'resource.retain': ({ host }, [kind, ref]) => host.refs.retain(kind, ref),
};
