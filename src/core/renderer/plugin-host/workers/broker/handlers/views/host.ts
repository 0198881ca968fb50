/*
 * Answers a plugin's questions about its drawn views and opens or closes its dialog. A question
 * waits until the operations queued for its view are applied and then reads from the view that
 * this wait returns, so it sees what the plugin drew before asking. The dialog calls go straight
 * to the view host's dialog.
 */
import type { WorkerViewHost } from '../../../../views/host/worker-view-host.ts';
import { spendActionSlot, type BrokerCall, type BrokerHandlers } from '../../contract.ts';

function viewsOf({ host }: BrokerCall): WorkerViewHost {
  if (!host.views) throw new Error('view_host_unavailable: this broker has no view owner');
  return host.views;
}

/** A plugin's dialog, and its questions about what it has drawn. Each question waits for the operations before it. */
export const viewHost: BrokerHandlers = {
  'view.measure': async (call, [viewId, nodeId]) => (await viewsOf(call).whenApplied(viewId)).measure(nodeId),
  async 'view.editorText'(call, [viewId, nodeId]) {
    // A node without an editor gives null, which differs from an editor with no text.
    return (await viewsOf(call).whenApplied(viewId)).editorView(nodeId)?.state.doc.toString() ?? null;
  },
  async 'view.selectionText'(call, [viewId]) {
    const views = viewsOf(call);
    // A view that isn't live or isn't owned here gets an empty answer at once, without the wait.
    return views.ownsLiveView(viewId) ? (await views.whenApplied(viewId)).selectionText() : '';
  },
  'view.openDialog': (call, [templateId, params = {}]) =>
    viewsOf(call).dialog.open(templateId, params, () => spendActionSlot(call.host, 'dialog', call.invocation)),
  'view.closeDialog': (call, [ref, outcome, result = null]) => viewsOf(call).dialog.close(ref, outcome, result),
};
