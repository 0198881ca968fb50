import { isIdentifier } from '../argument-primitives/primitives.ts';
import { argumentList } from '../argument-primitives/shapes.ts';
import { isViewRevision, isViewStateValue } from '../argument-primitives/views.ts';
import { isViewParams } from '../messages/view-lifecycle.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { method } from './row.ts';

/** Each names the view of a declared tab. A write answers `ok` and `revision`, and when refused `code` and `reason`. */
export const viewTabs = {
  'view.updateTab': method({ args: argumentList(isIdentifier, isViewRevision, isViewParams) }),
  /** Null clears the state. */
  'view.commitRestore': method({ args: argumentList(isIdentifier, isViewRevision, isViewStateValue) }),
  /** False when the person keeps the tab. */
  'view.closeTab': method({ args: argumentList(isIdentifier), deadlineMs: DIALOG_DEADLINE_MS }),
};
