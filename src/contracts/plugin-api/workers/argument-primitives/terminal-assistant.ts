import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { either, shape, text, type Tested } from './shapes.ts';

/** What a terminal may ask of an advisor that lists it among its `methods`. */
export const TERMINAL_ASSISTANT_METHODS = Object.freeze([
  'explainFailure',
  'commandFromText',
  'handOff',
  'followUp',
] as const);

/** The terminal judges the value. */
export const isTerminalAssistantResult = either(
  shape({ value: isPluginWorkerRpcValue }),
  shape({ error: text(1, PLUGIN_WORKER_LIMITS.errorLength) }),
);
export type TerminalAssistantResult = Tested<typeof isTerminalAssistantResult>;
