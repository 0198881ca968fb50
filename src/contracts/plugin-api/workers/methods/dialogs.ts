import { PLUGIN_DIALOG_WAIT_TIMEOUT_MS } from '../../contracts/action-slots.ts';
import {
  isConfirmDialogOptions,
  isPickDialogOptions,
  isPickOptions,
  isPromptDialogOptions,
} from '../argument-primitives/dialogs.ts';
import { isLocalizedTextValue } from '../argument-primitives/primitives.ts';
import { argumentList } from '../argument-primitives/shapes.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

/** For every method that waits for the person: the wait for the answer must end first, with its own outcome. */
export const DIALOG_DEADLINE_MS = PLUGIN_DIALOG_WAIT_TIMEOUT_MS + DEFAULT_BROKER_DEADLINE_MS;

const dialog = { refs: ['ActionContext'], deadlineMs: DIALOG_DEADLINE_MS } as const;

export const dialogs = {
  'ui.pick': method({ ...dialog, args: argumentList(isLocalizedTextValue, isPickOptions, isPickDialogOptions) }),
  'ui.prompt': method({ ...dialog, args: argumentList(isLocalizedTextValue, isPromptDialogOptions) }),
  'ui.confirm': method({ ...dialog, args: argumentList(isLocalizedTextValue, isConfirmDialogOptions) }),
};
