/** Calls into the workbench's status bar and editors. */
import { isRootRefValue } from '../../contracts/refs.ts';
import { MAX_PLUGIN_DOCUMENT_LANGUAGE_LENGTH } from '../../views/documents/limits.ts';
import { isBarText } from '../argument-primitives/chrome.ts';
import { isWorkbenchCompletionOption } from '../argument-primitives/completions.ts';
import { isDocumentRevision, isOffset } from '../argument-primitives/editor.ts';
import { isBoolean, isIdentifier, isLocalizedTextValue } from '../argument-primitives/primitives.ts';
import {
  argumentList,
  either,
  having,
  listOf,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  textLike,
} from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcList } from '../values.ts';
import { binding } from './binding.ts';

const MAX_INITIAL_TEXT_LENGTH = 1024 * 1024;
const MAX_EDITS = 10_000;
const anyText = text(0, PLUGIN_WORKER_LIMITS.stringLength);

/** The item's id and the item. Its own `id` names a declared status line that it takes over. */
export const validateUiAddStatusBarItem = binding(
  argumentList(
    isIdentifier,
    shape({
      text: isBarText,
      title: optional(isLocalizedTextValue),
      command: optional(isIdentifier),
      id: optional(isIdentifier),
    }),
  ),
);

/** A key as the editor spells it, such as "Mod-ArrowRight". It needs a modifier beside Shift: typing stays typing. */
export const validInlineCompletionKey = textLike(
  /^(?:Shift-)?(?:(?:Mod|Ctrl|Cmd|Meta|Alt)-){1,3}(?:Shift-)?(?:[a-z0-9\\/.,;'`=[\]]|Arrow(?:Left|Right|Up|Down)|Space|Enter|Tab|Home|End|F(?:[1-9]|1[0-2]))$/,
  64,
);

/** On or off; without options the completions go into the editor's list. */
export const validateEditorWatchCompletions = binding(
  argumentList(
    isBoolean,
    optional(
      shape({
        mode: oneOf('inline'),
        acceptWordKey: optional(validInlineCompletionKey),
        manualKey: optional(validInlineCompletionKey),
      }),
    ),
  ),
);

export const validateEditorHoverResult = binding(
  argumentList(
    isIdentifier,
    nullable(having(shape({ from: isOffset, to: isOffset, text: anyText }), ({ from, to }) => to >= from)),
  ),
);

export const validateEditorCompleteResult = binding(
  argumentList(
    isIdentifier,
    nullable(
      shape({
        from: isOffset,
        options: listOf(isWorkbenchCompletionOption, 0, PLUGIN_WORKER_LIMITS.arrayLength),
        partial: optional(isBoolean),
      }),
    ),
  ),
);

const language = optional(text(0, MAX_PLUGIN_DOCUMENT_LANGUAGE_LENGTH));

/** The buffer, its revision before any text, and the text or the resource to read it from. */
export const validateEditorInitializeOwnBuffer = binding(
  argumentList(
    isRootRefValue,
    oneOf(0),
    either(shape({ text: text(0, MAX_INITIAL_TEXT_LENGTH), language }), shape({ source: isRootRefValue, language })),
  ),
);

/** The buffer and its whole new text; or the buffer, the revision that was edited, and the edits. */
export const validateEditorApplyEdits = binding(
  either(
    argumentList(isRootRefValue, anyText),
    argumentList(
      isRootRefValue,
      isDocumentRevision,
      having(isPluginWorkerRpcList, (edits) => edits.length <= MAX_EDITS),
    ),
  ),
);
