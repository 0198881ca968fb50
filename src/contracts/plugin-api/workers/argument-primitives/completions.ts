import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { optional, shape, text } from './shapes.ts';

const anyText = optional(text(0, PLUGIN_WORKER_LIMITS.stringLength));

/** An option for the workbench's own editor. One with an `action` sends that back to the plugin. */
export const isWorkbenchCompletionOption = shape({
  label: text(0, 256),
  type: anyText,
  detail: anyText,
  apply: anyText,
  action: anyText,
});

/** An option for an editor inside one of the plugin's views. */
export const isCompletionOption = shape({
  label: text(1, 256),
  type: optional(text(0, 32)),
  detail: optional(text(0, 256)),
  apply: optional(text(0, 512)),
});
