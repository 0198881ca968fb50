/** What a worker hears of the workbench's editors and title bar. It answers the two questions by broker calls. */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isBoolean, isIdentifier, isNumber, isPluginViewPath } from '../argument-primitives/primitives.ts';
import {
  either,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
} from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_EDITOR_LIMITS, PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcRecord } from '../values.ts';
import { fromHost, message, typedMessage } from './row.ts';

/**
 * The document has its own length limit, apart from the general string limit that `anyText` uses
 * below.
 */
const { documentLength, pasteFiles } = PLUGIN_WORKER_EDITOR_LIMITS;
const documentText = text(0, documentLength);
const offset = wholeNumber(0, documentLength);
/**
 * Counts from 1. As an edit's revision must be its base plus one, the earliest edit leads from 1
 * to 2.
 */
const revision = wholeNumber(1);

/** The followed document, whole or as the edit that leads from the revision before. `truncated`: it was cut. */
export const isPluginEditorDocumentUpdate = either(
  having(
    typedMessage('editor-doc', {
      truncated: isBoolean,
      subscriptionRevision: optional(revision),
      revision: optional(revision),
      text: documentText,
    }),
    (whole) => (whole.subscriptionRevision === undefined) === (whole.revision === undefined),
  ),
  having(
    typedMessage('editor-doc', {
      truncated: isBoolean,
      subscriptionRevision: revision,
      revision,
      baseRevision: revision,
      from: offset,
      to: offset,
      insert: documentText,
    }),
    (edit) => edit.revision === edit.baseRevision + 1 && edit.from <= edit.to,
  ),
);

const anyText = text(0, PLUGIN_WORKER_LIMITS.stringLength);
const path = isPluginViewPath;
/** Both count from 0. */
const cursor = shape({ line: wholeNumber(), col: wholeNumber() });
/**
 * A plain record and not a shape, so that it can be spread: hover sends it as it is, completion
 * adds `text` and `explicit`. The worker's answer comes as a separate broker call, so `requestId`
 * has to travel with the question.
 */
const question = { requestId: isIdentifier, path, pos: wholeNumber() };
/** In window coordinates. */
const pointer = { x: isNumber, y: isNumber };
/**
 * `line` counts from 1 here but from 0 in `cursor`: the first line of a file is 1 in a gutter
 * message and 0 in a caret message.
 */
const gutterLine = { gutterId: isIdentifier, path, line: wholeNumber(1) };
/**
 * Shared by the hover and click messages of a decoration; hover adds the pointer and whether it is
 * open.
 */
const label = { setId: isIdentifier, path, from: wholeNumber(), data: optional(isPluginWorkerRpcRecord) };

/**
 * Carries no content, only a size in `bytes` and a `ref` that stands for the file. `refKind` has a
 * single permitted value.
 */
const isPastedFile = shape({
  displayName: anyText,
  mime: anyText,
  bytes: wholeNumber(),
  ref: isPluginOpaqueRef,
  refKind: oneOf('ResourceRef'),
});

/**
 * Each number is tested by itself; that `width` equals `right` minus `left` is not checked.
 */
const isAnchor = shape({
  left: isNumber,
  top: isNumber,
  right: isNumber,
  bottom: isNumber,
  width: isNumber,
  height: isNumber,
});

/**
 * Keyed by message type. All rows run from host to worker and none declares a `call`, so no reply
 * message is tied to them. `editor-active` accepts null for path, language and cursor, whereas
 * `editor-caret` needs both of its fields. A `gutter-action` is told apart by `action`: "click"
 * must bring `x` and `y`, "key" must bring `key`. An `editor-paste` may list no files at all, and
 * at most `pasteFiles`.
 */
export const editor = {
  'editor-doc': fromHost(isPluginEditorDocumentUpdate),
  'editor-active': fromHost(message({ path: nullable(path), language: nullable(anyText), cursor: nullable(cursor) })),
  'editor-caret': fromHost(message({ path, cursor })),
  'editor-hover-workbench': fromHost(message(question)),
  'editor-complete-workbench': fromHost(message({ ...question, text: anyText, explicit: isBoolean })),
  'editor-completion-action': fromHost(message({ action: anyText })),
  'editor-paste': fromHost(message({ path, files: listOf(isPastedFile, 0, pasteFiles) })),
  'gutter-action': fromHost(
    either(
      message({ ...gutterLine, action: oneOf('click'), ...pointer }),
      message({ ...gutterLine, action: oneOf('key'), key: anyText }),
    ),
  ),
  'gutter-view': fromHost(message({ gutterId: isIdentifier, path, open: isBoolean })),
  'decoration-hover': fromHost(message({ ...label, ...pointer, open: isBoolean })),
  'decoration-click': fromHost(message(label)),
  'titlebar-click': fromHost(message({ itemId: isIdentifier, anchor: isAnchor })),
};
