import { portOf, type BrokerHandlers } from '../contract.ts';

/** Only where the window itself carries the services of its plugins. */
export const services: BrokerHandlers = {
  'services.call': (call, [key, version, operation, args, control]) =>
    portOf(call, 'services').call(key, version, operation, args, control, call.invocation),
  'services.status': (call, [key]) => portOf(call, 'services').status(key),
  'services.pull': (call, [key]) => portOf(call, 'services').pull(key),
  'services.closeHandle': (call, [ref]) => portOf(call, 'services').closeHandle(ref),
  'services.provide': (call, args) => portOf(call, 'services').provided.provide(...args),
  'services.revoke': (call, args) => portOf(call, 'services').provided.revoke(...args),
};
