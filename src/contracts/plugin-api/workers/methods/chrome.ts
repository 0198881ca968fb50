import {
  isBarText,
  isCodeViewerArgs,
  isMenuItems,
  isTitleBarItem,
  isTitleBarUpdateArgs,
} from '../argument-primitives/chrome.ts';
import { isRootRefValue } from '../../contracts/refs.ts';
import { bound } from '../argument-bindings/binding.ts';
import { validateUiAddStatusBarItem } from '../argument-bindings/workbench.ts';
import { isTabReconcileSpec } from '../argument-primitives/files.ts';
import { isIdentifier, isNumber } from '../argument-primitives/primitives.ts';
import { argumentList, either, optional, shape, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { method } from './row.ts';

export const chrome = {
  /** The entries, and the point in the window at which the menu opens. */
  'ui.showMenu': method({
    args: argumentList(isMenuItems, optional(shape({ x: isNumber, y: isNumber }))),
    refs: ['ActionContext'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  'ui.openCodeViewer': method({ args: isCodeViewerArgs }),
  'ui.addTitleBarItem': method({ args: argumentList(isTitleBarItem) }),
  'ui.updateTitleBarItem': method({ args: isTitleBarUpdateArgs }),
  'ui.removeTitleBarItem': method({ args: argumentList(isIdentifier) }),
  'ui.addStatusBarItem': method({ args: bound('ui.addStatusBarItem', validateUiAddStatusBarItem) }),
  'ui.updateStatusBarItem': method({ args: argumentList(isIdentifier, isBarText) }),
  'ui.removeStatusBarItem': method({ args: argumentList(isIdentifier) }),
  /** The root, the revision of its tabs that the plugin last read, the tabs wanted. Closing one may ask the person. */
  'tabs.reconcileDocuments': method({
    args: argumentList(isRootRefValue, either(wholeNumber(), text(1, 256)), isTabReconcileSpec),
    capability: 'files-workspace',
    refs: ['RootRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
};
