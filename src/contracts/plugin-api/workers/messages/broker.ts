import { isIdentifier } from '../argument-primitives/primitives.ts';
import { optional } from '../argument-primitives/shapes.ts';
import {
  BROKER_TERMINAL_BYTES,
  isPluginBrokerResult,
  isPluginBrokerResultChunk,
  isPluginBrokerResultComplete,
} from '../broker-results.ts';
import { isPluginWorkerRpcList } from '../values.ts';
import { fromHost, fromWorker, message } from './row.ts';

/**
 * Whether the method exists and its arguments fit is for the broker to say, with a failed result: a plugin written for
 * a later host may ask for what this one lacks, while a message that fails here ends the plugin.
 */
const isBrokerCall = message({
  requestId: isIdentifier,
  method: isIdentifier,
  args: isPluginWorkerRpcList,
  invocationId: optional(isIdentifier),
});

export const broker = {
  'broker-call': fromWorker(isBrokerCall, {
    call: { terminals: ['broker-result', 'broker-result-complete'], terminalBytes: BROKER_TERMINAL_BYTES },
  }),
  'broker-result': fromHost(isPluginBrokerResult),
  'broker-result-chunk': fromHost(isPluginBrokerResultChunk),
  'broker-result-complete': fromHost(isPluginBrokerResultComplete),
};
