/** How a plugin's views come and go, and what it registers with the window. None of these is a call of the lanes. */
import { isPluginViewIdentityKey } from '../../views/ids.ts';
import { PLUGIN_VIEW_LIMITS } from '../../views/operations/limits.ts';
import { isViewNodeId } from '../../views/operations/markup.ts';
import { isPluginTreeId, isPluginTreeNodeId } from '../../views/operations/widget-properties.ts';
import type { PluginViewParams } from '../../views/state.ts';
import {
  isBoolean,
  isErrorText,
  isIdentifier,
  isLocalizedTextValue,
  isPath,
  isRecord,
} from '../argument-primitives/primitives.ts';
import {
  distinct,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
} from '../argument-primitives/shapes.ts';
import type { Test } from '../argument-primitives/shapes.ts';
import {
  isPluginViewMountInstance,
  isViewStateValue,
  type PluginViewMountInstance,
} from '../argument-primitives/views.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { fromHost, fromWorker, message } from './row.ts';

/**
 * Bounds `key` and `code` of a key event as well as the keys whose propagation is stopped.
 */
export const MAX_VIEW_KEY_NAME_LENGTH = 32;
/**
 * The most languages in one `fence-register`, which must name at least one.
 */
const MAX_FENCE_LANGUAGES = 64;

const viewId = isIdentifier;
/**
 * Shared by the two tree questions, which add `nodeId` themselves: only the one for children may
 * pass null there.
 */
const treeQuestion = { requestId: isIdentifier, viewId, treeId: isPluginTreeId };
/**
 * Both notebook questions name the format and the file; one then adds the source text, the other
 * the model.
 */
const notebookQuestion = { requestId: isIdentifier, format: isIdentifier, path: isPath };
/**
 * The empty string passes too.
 */
const keyName = text(0, MAX_VIEW_KEY_NAME_LENGTH);
const isKeyEvent = oneOf('keydown', 'keyup');
/**
 * Also the range of `rows` in a raster, so a piece without rows is refused.
 */
const canvasSide = wholeNumber(1, PLUGIN_VIEW_LIMITS.canvasSize);

/**
 * Two tests are needed: `isRecord` judges the outermost value, and `isViewStateValue` what may
 * stand as view state.
 */
export function isViewParams(value: unknown): value is PluginViewParams {
  return isRecord(value) && isViewStateValue(value);
}

/**
 * Where members depend on each other, `having` adds a second test to the message. In `view-mount`
 * the shape only asks that `instance` is a record, and the casts merely give it a type; the real
 * check follows because it needs `viewId` too. In `document-keys` the list may be empty, and
 * `distinct` lets each event in once. A raster of width 10 and height 20 with `firstRow` 15 may
 * have 5 rows but not 6. Those 5 rows are 200 bytes, so `rgba` must have 67 groups of four
 * characters, 268 with the padding.
 */
export const viewLifecycle = {
  'view-mount': fromHost(
    having(
      message({
        viewId,
        mountId: isIdentifier,
        kind: oneOf('panel', 'tab', 'file', 'overlay', 'dialog'),
        /** The id of the panel, tab, overlay or dialog template; the path of a file. */
        key: isPath,
        handlerId: optional(isIdentifier),
        instance: isRecord as Test<object> as Test<PluginViewMountInstance>,
      }),
      (mount) => isPluginViewMountInstance(mount.instance, mount.viewId),
    ),
  ),
  /** Sent after the operations of the first drawing. */
  'view-mount-result': fromWorker(
    message({ viewId, mountId: optional(isIdentifier), ok: isBoolean, error: optional(isErrorText) }),
  ),
  'view-shown': fromHost(message({ viewId })),
  'view-disposed': fromHost(message({ viewId })),

  'panel-register': fromWorker(message({ panelId: isIdentifier })),
  'overlay-open': fromWorker(message({ localId: isIdentifier })),
  'overlay-close': fromWorker(message({ localId: isIdentifier })),
  'document-keys': fromWorker(
    message({
      events: distinct(listOf(isKeyEvent, 0, 2)),
      stopPropagationKeys: listOf(keyName, 0, PLUGIN_VIEW_LIMITS.listenerKeys),
    }),
  ),
  'document-key': fromHost(
    message({
      event: isKeyEvent,
      data: shape({
        key: keyName,
        code: keyName,
        ctrlKey: isBoolean,
        metaKey: isBoolean,
        shiftKey: isBoolean,
        altKey: isBoolean,
        repeat: isBoolean,
      }),
    }),
  ),
  'dialog-closed': fromHost(message({ outcome: oneOf('submit', 'cancel', 'dismissed'), result: isViewStateValue })),

  'tab-open': fromWorker(
    message({
      localId: isIdentifier,
      title: isLocalizedTextValue,
      templateId: optional(isIdentifier),
      params: optional(isViewParams),
      identityKey: optional(isPluginViewIdentityKey),
    }),
  ),
  'tab-close': fromWorker(message({ localId: isIdentifier })),
  'tab-activate': fromWorker(message({ localId: isIdentifier })),
  'file-handler-register': fromWorker(message({ handlerId: isIdentifier })),
  'file-set-dirty': fromWorker(message({ viewId, dirty: isBoolean })),
  /** The file was moved or renamed. It comes before the next request to save. */
  'file-path-changed': fromHost(message({ viewId, path: isPath })),
  'file-document-changed': fromHost(message({ viewId })),

  'tree-register': fromWorker(message({ treeId: isPluginTreeId })),
  'notebook-register': fromWorker(message({ format: isIdentifier })),
  /** These four are answered by broker calls. The node of a tree's top level is null. */
  'view-tree-children': fromHost(message({ ...treeQuestion, nodeId: nullable(isPluginTreeNodeId) })),
  'view-tree-reveal': fromHost(message({ ...treeQuestion, nodeId: isPluginTreeNodeId })),
  'notebook-deserialize': fromHost(
    message({ ...notebookQuestion, source: text(0, PLUGIN_WORKER_LIMITS.stringLength) }),
  ),
  'notebook-serialize': fromHost(message({ ...notebookQuestion, model: isPluginWorkerRpcValue })),

  'fence-register': fromWorker(message({ languages: listOf(text(1, 64), 1, MAX_FENCE_LANGUAGES) })),
  'document-register': fromWorker(message({})),
  /** Rows `firstRow` to `firstRow + rows` of a picture of `width` by `height`, as RGBA in base64. */
  'view-raster': fromWorker(
    having(
      message({
        viewId,
        nodeId: isViewNodeId,
        width: canvasSide,
        height: canvasSide,
        firstRow: wholeNumber(),
        rows: canvasSide,
        rgba: text(1, PLUGIN_WORKER_LIMITS.stringLength),
      }),
      ({ width, height, firstRow, rows, rgba }) =>
        firstRow + rows <= height &&
        width * height <= PLUGIN_VIEW_LIMITS.rasterPixels &&
        rgba.length === Math.ceil((width * rows * 4) / 3) * 4,
    ),
  ),
};
