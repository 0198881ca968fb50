/*
 * Passes a plugin's calls about its tabs, drawn files and own buffers to the matching facet of the
 * `views` port. Closing a tab also runs inside `whileHostAsks`.
 */
import type { ViewHostFacets } from '../../../../views/host/contract.ts';
import { portOf, type BrokerCall, type BrokerHandlers } from '../../contract.ts';

function facetOf<Name extends keyof ViewHostFacets>(call: BrokerCall, name: Name): NonNullable<ViewHostFacets[Name]> {
  const facet = portOf(call, 'views').facets[name];
  // A facet may be missing in a window, and the error then names the method that the plugin
  // called.
  if (!facet) throw new Error(`Host method ${call.method} is not served in this window`);
  return facet;
}

/** A plugin's tabs, their own documents, and the files that it draws. */
export const viewTabs: BrokerHandlers = {
  'view.updateTab': (call, values) => facetOf(call, 'tabs').updateViewInstance(...values),
  'view.commitRestore': (call, values) => facetOf(call, 'tabs').commitRestore(...values),
  'view.closeTab': (call, [viewId]) =>
    call.host.actions.whileHostAsks(call.invocation, async () => facetOf(call, 'tabs').closeViewInstance(viewId)),
  'view.fileEditor': (call, values) => facetOf(call, 'files').fileEditorOperation(...values),

  'editor.initializeOwnBuffer': (call, [ref, , input]) => facetOf(call, 'documents').initialize(ref, input),
  'editor.readOwnBuffer': (call, [ref, range]) => facetOf(call, 'documents').read(ref, range),
  'editor.applyEdits'(call, [ref, textOrRevision, edits]) {
    const documents = facetOf(call, 'documents');
    // The type of the second argument picks the operation: `[ref, 'abc']` replaces the text and
    // ignores any edits, while a value that is no string is taken as the revision for the edits.
    return typeof textOrRevision === 'string'
      ? documents.replaceText(ref, textOrRevision)
      : documents.applyEdits(ref, textOrRevision, edits);
  },
};
