/** The calls between a worker and the services that it provides or uses. */
import {
  isPluginServiceName,
  isPluginServiceOperationName,
  MAX_PLUGIN_SERVICE_ARGUMENTS,
} from '../../contracts/service-names.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { having } from '../argument-primitives/shapes.ts';
import { isServiceInvocation } from '../service-invocation.ts';
import { isPluginWorkerRpcList, isPluginWorkerRpcValue } from '../values.ts';
import { cancelFromHost, fromHost, fromWorker, message, result, VALUE_TERMINAL_BYTES as terminalBytes } from './row.ts';

const names = { name: isPluginServiceName, operation: isPluginServiceOperationName };
const isValueResult = result({ value: isPluginWorkerRpcValue });

/** The call of a function that the other side has handed over as a token. */
const isCallback = message({
  requestId: isIdentifier,
  callbackId: isIdentifier,
  args: having(isPluginWorkerRpcList, ({ length }) => length <= MAX_PLUGIN_SERVICE_ARGUMENTS),
});

export const serviceCalls = {
  'invoke-service': fromHost(
    (value) => isServiceInvocation(value, names, isPluginWorkerRpcValue, MAX_PLUGIN_SERVICE_ARGUMENTS),
    {
      call: { terminals: ['service-result'], cancel: 'cancel-service', terminalBytes },
    },
  ),
  'service-result': fromWorker(isValueResult),
  'cancel-service': cancelFromHost(),

  // A function of the worker's, called by the host.
  'invoke-callback': fromHost(isCallback, {
    call: { terminals: ['service-provider-callback-result'], cancel: 'cancel-callback', terminalBytes },
  }),
  'service-provider-callback-result': fromWorker(isValueResult),
  'cancel-callback': cancelFromHost(),

  // A function of the host's, called by the worker.
  'service-callback': fromWorker(isCallback, { call: { terminals: ['service-callback-result'], terminalBytes } }),
  'service-callback-result': fromHost(isValueResult),
};
