/*
 * Lets a plugin watch, decorate, read and change editors, mostly through the editor bridge.
 * Documents and selections travel as refs, which are resolved to a path with the revision at the
 * time of the call. Snapshots go out through the spool, from the plugin's own buffer if the ref
 * has one and otherwise from the workbench's editor. A selection ref carries the range and the
 * revisions it was taken at, and replacing text uses that stored range.
 */
import { pluginDocumentBufferSnapshot } from '#contracts/plugin-api/views/documents/reading.ts';
import {
  mintSelectionRef,
  readMarkdownSourceRange,
  resolveDocumentRef,
  resolveSelectionRef,
} from '../../../../api/documents/document-refs.ts';
import { publishEditorSnapshot, publishOwnBufferSnapshot } from '../../../../api/documents/generated-resources.ts';
import { documentRefsOf } from '../../../../api/documents/tab-documents.ts';
import { accepted } from '../../../../views/refusals.ts';
import { portOf, type BrokerCall, type BrokerHandlers } from '../../contract.ts';

const bridge = (call: BrokerCall) => portOf(call, 'editor');

function countsOf(call: BrokerCall, path: string) {
  // Two counters are kept apart, one for the text and one for the selection. Minting and resolving
  // a selection ref both read them here, so the pairs have the same shape.
  return { revision: bridge(call).revisionOf(path), selectionRevision: bridge(call).selectionRevisionOf(path) };
}

function pathOf(call: BrokerCall, ref: unknown, use: 'read' | 'write'): string {
  // The revision is passed as a lookup, because the path isn't known until the ref is resolved.
  return resolveDocumentRef(call.host.refs, ref, (path) => bridge(call).revisionOf(path), use);
}

/** What a plugin watches, draws, reads and changes in the workbench's editors. */
export const editor: BrokerHandlers = {
  'editor.watchCaret': (call, [on]) => bridge(call).watchCaret(on),
  'editor.watchHover': (call, [on]) => bridge(call).watchHover(on),
  'editor.hoverResult': (call, [requestId, answer]) => bridge(call).questions.hovers.settle(requestId, answer),
  'editor.watchCompletions': (call, [on, inline]) => bridge(call).watchCompletions(on, inline),
  'editor.completeResult': (call, [requestId, answer]) => bridge(call).questions.completions.settle(requestId, answer),
  'editor.watchPaste': (call, [spec]) => bridge(call).watchPaste(spec),
  'editor.replaceRangeAt': (call, [path, from, to, text]) => bridge(call).replaceRangeAt(path, from, to, text),

  'editor.registerGutter': (call, [spec]) => bridge(call).registerGutter(spec),
  'editor.unregisterGutter': (call, [id]) => bridge(call).gutters.unregister(id),
  'editor.setGutterMarkers': (call, [id, path, markers]) => bridge(call).gutters.get(id).publish(path, markers),
  'editor.registerDecorations': (call, [spec]) => bridge(call).registerDecorations(spec),
  'editor.unregisterDecorations': (call, [id]) => bridge(call).decorations.unregister(id),
  'editor.setDecorations': (call, [id, path, list, revision]) =>
    bridge(call).decorations.get(id).publish(path, list, revision),

  'editor.activeDocument'(call) {
    const { facts, documentRevision } = portOf(call, 'tabs');
    // An active tab of another kind doesn't count, so the answer is null while no file tab is
    // active.
    const location = facts().find(({ active, kind }) => active && kind === 'file')?.filePath;
    if (location === undefined) return null;
    const record = documentRefsOf([{ location }], call.host.refs, { documentRevision }).get(location);
    return record && { document: record.dto, path: location, documentRevision: record.payload.revision };
  },
  'editor.snapshot'(call, [ref]) {
    const ownBuffer = () => call.host.views?.facets.documents?.bufferOf(ref);
    const buffer = ownBuffer();
    // The read check on the ref applies to this branch; a ref with an own buffer is served from
    // the view host's documents.
    if (!buffer) return publishEditorSnapshot(pathOf(call, ref, 'read'), bridge(call), portOf(call, 'spool'));
    // The buffer is looked up again on each call but asked for the revision seen first, so text
    // and snapshot belong to that revision or the request is refused.
    const sealed = () => accepted(pluginDocumentBufferSnapshot(ownBuffer()!, buffer.revision)).snapshot;
    return publishOwnBufferSnapshot(sealed().text, buffer.revision, sealed, portOf(call, 'spool'));
  },
  /** A document has one selection, so taking it anew ends the ref taken before. */
  'editor.selection'(call, [ref]) {
    const { refs, internals } = call.host;
    // Taking a selection asks for write use, since the ref can later replace text.
    const path = pathOf(call, ref, 'write');
    // A path without a write target, or a target without a selection, gives null. The older refs
    // are still open then, because they are closed further down.
    const range = internals.writeTarget(path)?.selection();
    if (!range) return null;
    // Refs of this path alone are closed, before the new one is minted; the other way round, the
    // loop would close the new ref as well.
    for (const { kind, scope, handle } of refs.records.values())
      if (kind === 'SelectionRef' && scope === path) refs.close(kind, handle);
    return { ...range, selection: mintSelectionRef(refs, { path, ...range, ...countsOf(call, path) }).dto };
  },
  'editor.replaceSelection'(call, [ref, text]) {
    // The lookup gives the counts as they are now, while from and to come from the ref. The
    // editor's present selection doesn't move the place that is replaced.
    const { path, from, to } = resolveSelectionRef(call.host.refs, ref, (each) => countsOf(call, each));
    return bridge(call).replaceRangeAt(path, from, to, text);
  },
  'resource.readRange': ({ host }, [ref, from, to]) => readMarkdownSourceRange(host.refs, ref, from, to),

  'fs.writeText': ({ host, principal }, [path, content, options]) =>
    host.internals.writeFileText(path, content, options, principal),
  'problems.publish': (call, [path, diagnostics]) => portOf(call, 'problems').write(path, diagnostics),
};
