/** A worker's start, and what changes around it while it runs. */
import { isErrorText, isIdentifier } from '../argument-primitives/primitives.ts';
import { either, oneOf, text } from '../argument-primitives/shapes.ts';
import { isPluginContainerComputeName } from '../container.ts';
import { EVENT_SEQUENCE } from '../events.ts';
import { isPluginLocalePayload, isPluginWorkerInitialization, isPluginWorkerLanguage } from '../initialization.ts';
import { PLUGIN_LANE_LIMITS } from '../lanes/limits.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginRuntimeBudgetMessage } from '../runtime-profiles.ts';
import { isPluginWorkerRpcValue } from '../values.ts';
import { answer, fromHost, fromWorker, message, result, SMALL_TERMINAL_BYTES as terminalBytes } from './row.ts';

export const PLUGIN_LOG_LEVELS = Object.freeze(['debug', 'info', 'warn', 'error'] as const);
/** A worker cuts a longer line: an invalid message would end it. */
export const MAX_PLUGIN_LOG_LENGTH = 16 * 1024;

/** The answer to the ready hook. */
export const isPluginWorkerReadyResultMessage = result({});

const isRequest = message({ requestId: isIdentifier });
const key = text(1, PLUGIN_WORKER_LIMITS.idLength);

export const lifecycle = {
  init: fromHost((value) => isPluginWorkerInitialization(value), {
    call: { terminals: ['activation-failed', 'activated'], terminalBytes },
  }),
  activated: fromWorker(message({})),
  'activation-failed': fromWorker(message({ error: isErrorText })),
  ready: fromHost(isRequest, { call: { terminals: ['ready-result'], terminalBytes } }),
  'ready-result': fromWorker(isPluginWorkerReadyResultMessage),
  'prepare-close': fromHost(isRequest, { call: { terminals: ['prepare-close-result'], terminalBytes } }),
  'prepare-close-result': fromWorker(answer({})),

  // Held here to the largest capacity of any grant; a receiver that knows its own checks against that.
  'runtime-budget': fromHost((value) => isPluginRuntimeBudgetMessage(value, PLUGIN_LANE_LIMITS.reserveSlots)),
  'language-changed': fromHost(
    message({ language: isPluginWorkerLanguage, locale: isPluginLocalePayload, ...EVENT_SEQUENCE }),
  ),
  'setting-changed': fromHost(
    either(message({ key, value: isPluginWorkerRpcValue }), message({ key, removed: oneOf(true) })),
  ),
  // The port travels beside the message.
  'compute-port': fromHost(message({ name: isPluginContainerComputeName })),
  log: fromWorker(message({ level: oneOf(...PLUGIN_LOG_LEVELS), text: text(0, MAX_PLUGIN_LOG_LENGTH) })),
};
