import type { BrokerHandlers } from '../contract.ts';

/** How a plugin makes work, or a ref, outlive the call that it came from, and how it lets a snapshot go. */
export const scopes: BrokerHandlers = {
  // Whether it may detach is the calling dispatch's own policy.
  'scope.detach.open': ({ host, invocation }, [childId]) =>
    host.scopes.detach(invocation, childId, { detachable: true }),
  'scope.detach.close': ({ host, invocation }) => host.scopes.closeDetached(invocation),
  'resource.retain': ({ host }, [kind, ref]) => host.refs.retain(kind, ref),
  // A snapshot that the window made has a record here too, which would count against the plugin for good.
  'resource.close'({ host, api, principal }, [resource]) {
    host.refs.close('ResourceRef', resource);
    return api.closeResource(resource, principal);
  },
};
