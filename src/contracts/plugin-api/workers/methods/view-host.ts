import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isViewNodeId } from '../../views/operations/markup.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { argumentList, oneOf, optional } from '../argument-primitives/shapes.ts';
import { isViewParams } from '../messages/view-lifecycle.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { method } from './row.ts';

export const viewHost = {
  'view.measure': method({ args: argumentList(isIdentifier, isViewNodeId) }),
  /** Null for a node that is no editor. */
  'view.editorText': method({ args: argumentList(isIdentifier, isViewNodeId) }),
  /** Empty unless the selection starts in the view. */
  'view.selectionText': method({ args: argumentList(isIdentifier) }),
  /** Answers the dialog's ref at once. How it ended comes as "dialog-closed". */
  'view.openDialog': method({
    refs: ['ActionContext', 'DialogRef'],
    args: argumentList(isIdentifier, optional(isViewParams)),
  }),
  'view.closeDialog': method({
    refs: ['DialogRef'],
    args: argumentList(isPluginOpaqueRef, oneOf('submit', 'cancel'), optional(isPluginWorkerRpcValue)),
  }),
};
