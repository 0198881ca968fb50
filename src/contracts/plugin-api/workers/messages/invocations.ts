/** The host asks a worker to run something that its manifest declares: a command, an agent's part, a scheduled task. */
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { oneOf, optional, shape, text, wholeNumber, type Tested } from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_PATH_LENGTH } from '../limits.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import {
  cancelFromHost,
  fromHost,
  fromWorker,
  message,
  result,
  SMALL_TERMINAL_BYTES,
  VALUE_TERMINAL_BYTES,
} from './row.ts';

export const PLUGIN_SCHEDULE_SCOPE_KEY_MAX = 1024;

/** "run-now" is one that a person asked for, beside the schedule. */
export const isPluginScheduleOccurrence = oneOf('scheduled', 'catch-up', 'run-now');

/** One run of a background task, as the task sees it. */
export const isPluginScheduleRunDescriptor = shape({
  scopeKey: text(1, PLUGIN_SCHEDULE_SCOPE_KEY_MAX),
  rootId: optional(text(1, PLUGIN_WORKER_PATH_LENGTH)),
  occurrence: isPluginScheduleOccurrence,
  runOrdinal: wholeNumber(),
  /** When the run was due, in epoch milliseconds. */
  scheduledForMs: optional(wholeNumber(Number.MIN_SAFE_INTEGER)),
});
export type PluginScheduleRunDescriptor = Tested<typeof isPluginScheduleRunDescriptor>;

const requestId = isIdentifier;
const deadlineMs = wholeNumber(1);
/** Null stands for no value. */
const isValueResult = result({ value: isPluginWorkerRpcValue });

export const invocations = {
  'command-registered': fromWorker(message({ command: isIdentifier })),
  'invoke-command': fromHost(message({ requestId, command: isIdentifier, deadlineMs }), {
    call: { terminals: ['command-result'], cancel: 'cancel-command', terminalBytes: VALUE_TERMINAL_BYTES },
  }),
  'command-result': fromWorker(isValueResult),
  'cancel-command': cancelFromHost(),

  'agent-contribution-registered': fromWorker(message({ contribution: isIdentifier })),
  'invoke-agent-contribution': fromHost(
    message({
      requestId,
      contribution: isIdentifier,
      operation: isIdentifier,
      input: isPluginWorkerRpcValue,
      deadlineMs,
    }),
    {
      call: {
        terminals: ['agent-contribution-result'],
        cancel: 'cancel-agent-contribution',
        terminalBytes: VALUE_TERMINAL_BYTES,
      },
    },
  ),
  'agent-contribution-result': fromWorker(isValueResult),
  'cancel-agent-contribution': cancelFromHost(),

  'invoke-schedule': fromHost(
    message({ requestId, task: isIdentifier, descriptor: isPluginScheduleRunDescriptor, deadlineMs }),
    {
      call: { terminals: ['schedule-result'], cancel: 'cancel-schedule', terminalBytes: SMALL_TERMINAL_BYTES },
    },
  ),
  'schedule-result': fromWorker(result({})),
  'cancel-schedule': cancelFromHost(),
};
