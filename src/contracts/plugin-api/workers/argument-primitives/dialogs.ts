/** What a plugin may ask through the window's own dialogs. */
import { PLUGIN_WORKER_LIMITS, PLUGIN_WORKER_PICK_LIMITS, PLUGIN_WORKER_PROMPT_LIMITS } from '../limits.ts';
import { isBoolean, isLocalizedTextValue } from './primitives.ts';
import { distinct, listOf, optional, shape, text } from './shapes.ts';

const shownText = optional(isLocalizedTextValue);
const flag = optional(isBoolean);

const isPickOption = shape({
  value: text(1, PLUGIN_WORKER_LIMITS.idLength),
  label: isLocalizedTextValue,
  hint: shownText,
  group: shownText,
});

/**
 * Options may share a label but not a `value`, the only field compared for duplicates. An empty
 * list fails.
 */
export const isPickOptions = distinct(listOf(isPickOption, 1, PLUGIN_WORKER_PICK_LIMITS.options), ({ value }) => value);

/**
 * This is checked apart from the options, so `current` may name a `value` that none of them has.
 * It may also be empty, which an option's `value` can't be.
 */
export const isPickDialogOptions = optional(
  shape({ hint: shownText, inline: flag, filter: flag, current: optional(text(0, PLUGIN_WORKER_LIMITS.idLength)) }),
);

export const isPromptDialogOptions = optional(
  shape({
    hint: shownText,
    placeholder: shownText,
    ok: shownText,
    value: optional(text(0, PLUGIN_WORKER_PROMPT_LIMITS.valueLength)),
    multiline: flag,
    password: flag,
    allowEmpty: flag,
  }),
);

/**
 * `details` hands the text check an explicit length limit, the same one that bounds a prompt's
 * `value`; the other texts here name none.
 */
export const isConfirmDialogOptions = optional(
  shape({
    hint: shownText,
    ok: shownText,
    cancel: shownText,
    danger: flag,
    details: optional((value: unknown) => isLocalizedTextValue(value, PLUGIN_WORKER_PROMPT_LIMITS.valueLength)),
  }),
);
