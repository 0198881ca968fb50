/** What a scheduled run may call, with nobody watching, and what its window reports of it. */
import { mapRows, ownRow } from '../contracts/own.ts';
import { oneOf, optional, shape, text, type Tested } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_WORKER_METHOD_POLICY } from '../workers/methods/table.ts';

/** What would change the workbench under a person, or start an agent. By families, so that a new method is denied too. */
const DENIED_FAMILIES: Readonly<Record<string, string>> = {
  editor: 'interactive',
  tabs: 'interactive',
  view: 'interactive',
  terminal: 'interactive',
  agents: 'agent',
};

/** Method → why no scheduled run may call it. */
export const SCHEDULE_DENIED_METHODS = mapRows(PLUGIN_WORKER_METHOD_POLICY, (_policy, method) =>
  ownRow(DENIED_FAMILIES, method.split('.', 1)[0]),
);

export type PluginScheduleMethodClass =
  | { readonly schedulable: true }
  | { readonly schedulable: false; readonly reason: string };

/** Whether there is such a method at all is for the caller to ask. */
export function pluginScheduleMethodClass(method: string): PluginScheduleMethodClass {
  const needsGesture = ownRow(PLUGIN_WORKER_METHOD_POLICY, method)?.refs?.includes('ActionContext');
  const reason = ownRow(SCHEDULE_DENIED_METHODS, method) ?? (needsGesture ? 'gesture' : undefined);
  return reason === undefined ? { schedulable: true } : { schedulable: false, reason };
}

/** The code of a run that did not start because its plugin did not. The plugin may start at the next try. */
export const SCHEDULE_PLUGIN_UNAVAILABLE = 'schedule_plugin_unavailable';

export const isPluginScheduleOutcome = oneOf('succeeded', 'failed', 'outcome_unknown', 'aborted', 'not_started');
export type PluginScheduleOutcome = Tested<typeof isPluginScheduleOutcome>;

export const isPluginScheduleReportWire = shape({
  runId: text(1, 128),
  outcome: isPluginScheduleOutcome,
  code: optional(text(1, 64)),
});
export type PluginScheduleReport = Tested<typeof isPluginScheduleReportWire>;
