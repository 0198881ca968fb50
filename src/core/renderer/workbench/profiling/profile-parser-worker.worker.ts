/*
 * Answers a request with either the parsed profile or the reason for its refusal. A heap's nodes
 * are taken out of the document and sent beside it in packed form, so the receiver has to put them
 * back; other profiles are prepared for presentation here, off the window's thread.
 */
import type { ProfileParseAnswer, ProfileParseRequest } from '#core/shared/developer/insights/profile-document.ts';
import { parseProfile } from '#core/shared/developer/insights/profile-parser/parse-profile.ts';
import { prepareProfilePresentation } from '#core/shared/developer/insights/profile-presentation.ts';
import { type PackedHeapNodes, packHeapNodes } from './packed-heap.ts';

const scope = self as unknown as {
  onmessage: (event: { readonly data: ProfileParseRequest }) => void;
  postMessage(answer: ProfileParseAnswer & { readonly heapNodes?: PackedHeapNodes }): void;
};

scope.onmessage = async ({ data }) => {
  let fallback = 'Invalid profile';
  try {
    const document = await parseProfile(data.path, new Uint8Array(data.bytes));
    // Parsing is over, so an error without a message now comes from the steps that follow it.
    fallback = 'Profile aggregation refused';
    if (document.kind === 'heap')
      scope.postMessage({ ok: true, document: { ...document, nodes: [] }, heapNodes: packHeapNodes(document.nodes) });
    else scope.postMessage({ ok: true, document: prepareProfilePresentation(document) });
  } catch (error) {
    scope.postMessage({ ok: false, reason: (error instanceof Error && error.message) || fallback });
  }
};
