import {
  isBarText,
  isCodeViewerArgs,
  isMenuItems,
  isTitleBarItem,
  isTitleBarUpdateArgs,
} from '../argument-primitives/chrome.ts';
import { isPluginOpaqueRef, isRootRefValue } from '../../contracts/refs.ts';
import { bound } from '../argument-bindings/binding.ts';
import { validateUiAddStatusBarItem } from '../argument-bindings/workbench.ts';
import { isTabReconcileSpec } from '../argument-primitives/files.ts';
import { isIdentifier, isLocalizedTextValue, isNumber } from '../argument-primitives/primitives.ts';
import { argumentList, either, nullable, optional, shape, text, wholeNumber } from '../argument-primitives/shapes.ts';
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
  /** Why the window should not close now, or null. From the first call on the plugin is asked to prepare. */
  'ui.setCloseGuard': method({ args: argumentList(nullable(isLocalizedTextValue)) }),
  /** The plugin's own views. */
  'tabs.list': method({ args: argumentList(), refs: ['TabRef'] }),
  'tabs.activate': method({ args: argumentList(isPluginOpaqueRef), refs: ['TabRef'] }),
  'tabs.close': method({ args: argumentList(isPluginOpaqueRef), refs: ['TabRef'], deadlineMs: DIALOG_DEADLINE_MS }),
  /** The root, and the cursor that the page before ended with. */
  'tabs.listDocuments': method({
    args: argumentList(isRootRefValue, optional(isIdentifier)),
    capability: 'files-workspace',
    refs: ['RootRef', 'TabRef', 'DocumentRef'],
  }),
  /** The root, the revision of its tabs that the plugin last read, the tabs wanted. Closing one may ask the person. */
  'tabs.reconcileDocuments': method({
    args: argumentList(isRootRefValue, either(wholeNumber(), text(1, 256)), isTabReconcileSpec),
    capability: 'files-workspace',
    refs: ['RootRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
};
