/*
 * Declares the broker rows for PDF documents, for the nodes of a plugin's views, and for the
 * answers that a plugin gives about trees and notebooks. The PDF rows take finished checks from
 * PDF_DOCUMENT_ARGUMENTS, while the others build theirs from one check for each place.
 */
import { isPluginWorkerPath } from '../argument-primitives/files.ts';
import { isFileEditorOperation } from '../argument-primitives/file-editor.ts';
import { PDF_DOCUMENT_ARGUMENTS as ARGUMENTS } from '../argument-primitives/pdf.ts';
import { isErrorText, isIdentifier, isNumber } from '../argument-primitives/primitives.ts';
import { argumentList, listOf, nullable, optional, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { isImageLimits, isRasterizeOptions } from '../argument-primitives/views.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcList, isPluginWorkerRpcValue } from '../values.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { method } from './row.ts';

/** The decoder may have to start, and to open the document again. */
const pdf = { capability: 'files', deadlineMs: 120_000 } as const;

/** A view, and a node of it. */
const NODE = [isIdentifier, wholeNumber()] as const;
/**
 * An empty list passes, an empty id doesn't. Wrapped in `optional`, as both users have it, the
 * argument may be missing, null or a list.
 */
const treeNodes = nullable(listOf(text(1, PLUGIN_WORKER_LIMITS.idLength), 0, PLUGIN_WORKER_LIMITS.arrayLength));
/**
 * It comes last, behind the content, whose place must still be filled when there is an error:
 * treeChildren and notebook.serialize accept null there.
 */
const failure = optional(isErrorText);

/**
 * The name stands twice in a row, as the method and as the key of its check, and both must agree,
 * or the call is held to another method's arguments. In `documents.pdf.print` the deadline follows
 * the spread and so replaces the 120 seconds.
 */
export const documents = {
  'documents.pdf.open': method({ ...pdf, args: ARGUMENTS['documents.pdf.open'] }),
  'documents.pdf.page': method({ ...pdf, args: ARGUMENTS['documents.pdf.page'] }),
  'documents.pdf.text': method({ ...pdf, args: ARGUMENTS['documents.pdf.text'] }),
  'documents.pdf.links': method({ ...pdf, args: ARGUMENTS['documents.pdf.links'] }),
  'documents.pdf.outline': method({ ...pdf, args: ARGUMENTS['documents.pdf.outline'] }),
  'documents.pdf.meta': method({ ...pdf, args: ARGUMENTS['documents.pdf.meta'] }),
  'documents.pdf.render': method({ ...pdf, args: ARGUMENTS['documents.pdf.render'] }),
  'documents.pdf.print': method({ ...pdf, args: ARGUMENTS['documents.pdf.print'], deadlineMs: DIALOG_DEADLINE_MS }),
  'documents.pdf.close': method({ ...pdf, args: ARGUMENTS['documents.pdf.close'] }),
};

/**
 * Spreading NODE fills the first two places, so view.samplePixel takes four arguments: view, node
 * and two numbers. Only view.loadImage takes a path, and only it names a capability.
 */
export const views = {
  'view.rasterize': method({ args: argumentList(...NODE, isRasterizeOptions) }),
  'view.loadImage': method({ capability: 'files', args: argumentList(...NODE, isPluginWorkerPath, isImageLimits) }),
  'view.samplePixel': method({ args: argumentList(...NODE, isNumber, isNumber) }),
  'view.copyImage': method({ args: argumentList(...NODE), refs: ['ActionContext'] }),
  /** It reaches only the file that the person opened in this view. */
  'view.fileEditor': method({ args: argumentList(isIdentifier, isFileEditorOperation) }),

  /** The answers to the window's questions, each behind the question's id. The view that asked judges the content. */
  'view.treeChildren': method({ args: argumentList(isIdentifier, nullable(isPluginWorkerRpcList), failure) }),
  'view.treeReveal': method({ args: argumentList(isIdentifier, optional(treeNodes)) }),
  'view.treeInvalidate': method({ args: argumentList(isIdentifier, optional(treeNodes)) }),
  'notebook.deserialize': method({ args: argumentList(isIdentifier, isPluginWorkerRpcValue, failure) }),
  'notebook.serialize': method({
    args: argumentList(isIdentifier, nullable(text(0, PLUGIN_WORKER_LIMITS.stringLength)), failure),
  }),
};
