/*
 * Hands a plugin's tree and notebook results, and its tree invalidations, to the provider facet of
 * the host's views, with an omitted chain or node list passed on as null.
 */
import type { ViewProviders } from '../../../../views/providers/view-providers.ts';
import type { BrokerCall, BrokerHandlers } from '../../contract.ts';

function providersOf({ host }: BrokerCall): ViewProviders {
  // Both the views and their provider facet may be absent. Either way the call throws, so an
  // answer is not silently lost.
  const providers = host.views?.facets.providers;
  if (!providers) throw new Error('reply_channel_unavailable: this broker has no view owner');
  return providers;
}

/** A plugin's answers to the questions of its trees and notebooks. */
export const viewProviders: BrokerHandlers = {
  'view.treeChildren': (call, answer) => providersOf(call).trees.viewTreeChildrenResult(...answer),
  'view.treeReveal': (call, [requestId, chain = null]) =>
    providersOf(call).trees.viewTreeRevealResult(requestId, chain),
  'view.treeInvalidate': (call, [treeId, nodeIds = null]) =>
    providersOf(call).trees.viewTreeInvalidate(treeId, nodeIds),
  'notebook.deserialize': (call, answer) => providersOf(call).notebooks.notebookDeserializeResult(...answer),
  'notebook.serialize': (call, answer) => providersOf(call).notebooks.notebookSerializeResult(...answer),
};
