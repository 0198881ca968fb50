/** A view's publications and events, and the questions that a view host asks over the lanes. */
import { isCompletionOption } from '../argument-primitives/completions.ts';
import { isBoolean, isIdentifier, isPluginViewPath } from '../argument-primitives/primitives.ts';
import { having, listOf, optional, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { answer, fromHost, fromWorker, message, result, SMALL_TERMINAL_BYTES, VALUE_TERMINAL_BYTES } from './row.ts';
import { viewContent } from './view-content.ts';

/**
 * Inclusive: 120000 passes and 120001 is refused.
 */
const MAX_VIEW_EVENT_DEADLINE_MS = 120_000;
const MAX_VIEW_EVENT_NAME_LENGTH = 32;

/**
 * Read once, as the module loads, so a replacement of `viewContent` must be in place before the
 * import. The new names let `viewId` and `nodeId` stand as shorthand members below.
 */
const { isViewId: viewId, isMountId, isViewNodeId: nodeId, isPluginViewOpBatch, isPluginViewEventData } = viewContent;
const view = { viewId, mountId: optional(isMountId) };
const requestId = isIdentifier;
const anyText = text(0, PLUGIN_WORKER_LIMITS.stringLength);

/** A publication in several messages has one `batchId` in each, and `batchEnd` true in the last. */
export const isPluginViewOpsMessage = having(
  message({ ...view, batchId: optional(isIdentifier), batchEnd: optional(isBoolean), ops: isPluginViewOpBatch }),
  ({ batchId, batchEnd }) => (batchId === undefined) === (batchEnd === undefined),
);

/**
 * A deadline of 0 is refused, since the range starts at 1. An event name may be empty, but one of
 * 33 characters is too long.
 */
export const isPluginViewEventMessage = message({
  requestId,
  ...view,
  nodeId,
  event: text(0, MAX_VIEW_EVENT_NAME_LENGTH),
  data: isPluginViewEventData,
  deadlineMs: wholeNumber(1, MAX_VIEW_EVENT_DEADLINE_MS),
});

/**
 * Makes the options of a request with a single terminal and no cancel message. An explicit 0 for
 * the room stays 0, as the default replaces only undefined. `as const` keeps the list a tuple,
 * which `terminals` needs in order to be known as non-empty.
 */
function answeredBy(terminal: string, terminalBytes = VALUE_TERMINAL_BYTES) {
  return { call: { terminals: [terminal], terminalBytes } } as const;
}

/**
 * A terminal is named here by a plain string, so the compiler doesn't notice when a reply's row is
 * renamed and its request isn't. Saving reserves the small room because its reply holds at most an
 * error text, while completions, markup and drawings get the larger one.
 * `view-publication-applied` must carry a `batchId`, so it can only speak of a publication that
 * had one.
 */
export const viewCalls = {
  'view-ops': fromWorker(isPluginViewOpsMessage),
  'view-publication-applied': fromHost(message({ ...view, batchId: isIdentifier })),
  // Acknowledged on the control lane, so its terminal takes no room.
  'view-event': fromHost(isPluginViewEventMessage, answeredBy('view-event-result', 0)),

  'editor-complete': fromHost(
    message({ requestId, viewId, nodeId, text: anyText, pos: wholeNumber(), explicit: isBoolean }),
    answeredBy('editor-complete-result'),
  ),
  'editor-complete-result': fromWorker(
    message({
      requestId,
      from: wholeNumber(),
      options: listOf(isCompletionOption, 0, PLUGIN_WORKER_LIMITS.arrayLength),
    }),
  ),

  'document-render': fromHost(
    message({ requestId, path: isPluginViewPath, source: anyText }),
    answeredBy('document-result'),
  ),
  'document-result': fromWorker(answer({ markup: anyText })),
  'fence-render': fromHost(message({ requestId, language: anyText, source: anyText }), answeredBy('fence-result')),
  'fence-result': fromWorker(answer({ drawing: isPluginWorkerRpcValue })),

  'file-save-request': fromHost(message({ requestId, viewId }), answeredBy('file-save-result', SMALL_TERMINAL_BYTES)),
  'file-save-result': fromWorker(result({})),
};
