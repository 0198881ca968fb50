/*
 * Declares the broker rows for the workbench's editors, for buffers of the plugin's own, and for
 * problems. Arguments that can be judged one by one go through argumentList; other rows use a
 * check of the whole list, some of them wrapped by `bound` under the method's own name, which must
 * match the row's key. Refs link the calls: editor.activeDocument takes nothing and yields a
 * DocumentRef, editor.selection turns such a ref into a SelectionRef, and editor.replaceSelection
 * takes that one.
 */
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { bound } from '../argument-bindings/binding.ts';
import {
  validateEditorApplyEdits,
  validateEditorCompleteResult,
  validateEditorHoverResult,
  validateEditorInitializeOwnBuffer,
  validateEditorWatchCompletions,
} from '../argument-bindings/workbench.ts';
import {
  isDecoration,
  isDecorationSpecArgs,
  isDocumentReadRange,
  isDocumentRevision,
  isGutterMarker,
  isGutterSpecArgs,
  isOffset,
  isPasteWatchArgs,
} from '../argument-primitives/editor.ts';
import { isBoolean, isIdentifier, isPath } from '../argument-primitives/primitives.ts';
import { isPublishProblemsArgs } from '../argument-primitives/problems.ts';
import { argumentList, listOf, optional, text } from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { method } from './row.ts';

/**
 * Upper limits for the rows below: arrayLength for lists of markers and decorations, stringLength
 * for replacement text. The lower limit beside them is 0, so an empty list or text is a valid
 * argument.
 */
const { arrayLength, stringLength } = PLUGIN_WORKER_LIMITS;

/** The workbench's editors show the project's files, and each of these tells the plugin of them. */
const workbench = { capability: 'files-workspace' } as const;
/** A buffer of the plugin's own holds only what the plugin put there. */
const ownBuffer = { refs: ['DocumentRef'] } as const;

/**
 * The rows without `workbench` are the three for own buffers, and they name no capability.
 * editor.initializeOwnBuffer writes its refs out in full because its content may come from a
 * resource, which `ownBuffer` doesn't cover. isPluginOpaqueRef is the same check for a document
 * and a selection, so `refs` is where a row states which kinds it deals in; keep the two in step
 * when an argument changes. Only the problems rows are detachable.
 */
export const editor = {
  'editor.watchCaret': method({ ...workbench, args: argumentList(isBoolean) }),
  'editor.watchHover': method({ ...workbench, args: argumentList(isBoolean) }),
  'editor.hoverResult': method({ ...workbench, args: bound('editor.hoverResult', validateEditorHoverResult) }),
  'editor.watchCompletions': method({
    ...workbench,
    args: bound('editor.watchCompletions', validateEditorWatchCompletions),
  }),
  'editor.completeResult': method({ ...workbench, args: bound('editor.completeResult', validateEditorCompleteResult) }),
  'editor.watchPaste': method({ ...workbench, args: isPasteWatchArgs }),
  'editor.replaceRangeAt': method({
    ...workbench,
    args: argumentList(isPath, isOffset, isOffset, text(0, stringLength)),
  }),

  'editor.registerGutter': method({ ...workbench, args: isGutterSpecArgs }),
  'editor.unregisterGutter': method({ ...workbench, args: argumentList(isIdentifier) }),
  'editor.setGutterMarkers': method({
    ...workbench,
    args: argumentList(isIdentifier, isPath, listOf(isGutterMarker, 0, arrayLength)),
  }),
  'editor.registerDecorations': method({ ...workbench, args: isDecorationSpecArgs }),
  'editor.unregisterDecorations': method({ ...workbench, args: argumentList(isIdentifier) }),
  /** The set, the file, its decorations, and the revision of the text that they were made for. */
  'editor.setDecorations': method({
    ...workbench,
    args: argumentList(isIdentifier, isPath, listOf(isDecoration, 0, arrayLength), optional(isDocumentRevision)),
  }),

  'editor.initializeOwnBuffer': method({
    args: bound('editor.initializeOwnBuffer', validateEditorInitializeOwnBuffer),
    refs: ['DocumentRef', 'ResourceRef'],
  }),
  'editor.readOwnBuffer': method({
    ...ownBuffer,
    args: argumentList(isPluginOpaqueRef, optional(isDocumentReadRange)),
  }),
  'editor.applyEdits': method({ ...ownBuffer, args: bound('editor.applyEdits', validateEditorApplyEdits) }),

  /** The active file's ref, path and revision. */
  'editor.activeDocument': method({ ...workbench, args: argumentList(), refs: ['DocumentRef'] }),
  /** A document's text as a resource. */
  'editor.snapshot': method({
    ...workbench,
    args: argumentList(isPluginOpaqueRef),
    refs: ['DocumentRef', 'ResourceRef'],
  }),
  'editor.selection': method({
    ...workbench,
    args: argumentList(isPluginOpaqueRef),
    refs: ['DocumentRef', 'SelectionRef'],
  }),
  'editor.replaceSelection': method({
    ...workbench,
    args: argumentList(isPluginOpaqueRef, text(0, stringLength)),
    refs: ['SelectionRef'],
  }),

  'problems.publish': method({ ...workbench, args: isPublishProblemsArgs, detachable: true }),
  'problems.all': method({ ...workbench, args: argumentList(), detachable: true }),
  'problems.for': method({ ...workbench, args: argumentList(isPath), detachable: true }),
};
