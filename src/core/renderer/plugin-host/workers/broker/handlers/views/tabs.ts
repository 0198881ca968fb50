/*
 * Lists, activates, closes and reconciles tabs for a plugin by combining the host's refs with the
 * `tabs` port. Closing and reconciling run inside `whileHostAsks`; the other calls go straight
 * through.
 */
import { listTabDocuments, reconcileTabDocuments } from '../../../../api/documents/tab-documents.ts';
import { closeTabRef, listTabRefs, resolveOwnView } from '../../../../api/documents/tab-refs.ts';
import { portOf, type BrokerHandlers } from '../../contract.ts';

/** A plugin's own views, and the files that are open inside one of its roots. */
export const tabs: BrokerHandlers = {
  'tabs.list': (call) => listTabRefs(call.host.refs, call.host.pluginId, portOf(call, 'tabs').facts()),
  'tabs.activate'(call, [ref]) {
    const port = portOf(call, 'tabs');
    const { record, open } = resolveOwnView(call.host.refs, ref, port.facts());
    // The tab id comes from the resolved record and not from the plugin's argument. A view that
    // isn't open ends here, without a call to the port.
    return open && port.activateWorkbenchTab(record.payload.tabId);
  },
  'tabs.close': (call, [ref]) =>
    call.host.actions.whileHostAsks(call.invocation, () => closeTabRef(call.host.refs, portOf(call, 'tabs'), ref)),
  'tabs.listDocuments': (call, [root, cursor]) => listTabDocuments(call.host.refs, portOf(call, 'tabs'), root, cursor),
  'tabs.reconcileDocuments': (call, [root, revision, spec]) =>
    call.host.actions.whileHostAsks(call.invocation, () =>
      reconcileTabDocuments(portOf(call, 'tabs'), portOf(call, 'tabs'), root, revision, spec),
    ),
};
