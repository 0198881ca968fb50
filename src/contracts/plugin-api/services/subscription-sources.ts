import { oneOf, shape, wholeNumber, type Tested } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_NATIVE_SUBSCRIPTION_KINDS } from '../workers/subscriptions.ts';
import { PLUGIN_SESSION_IDENTITY } from './ref-delegation.ts';

/** Has a window send a worker session the events of one kind. A newer revision asks for the present state again. */
export const isPluginSubscriptionSourceRequest = shape({
  ...PLUGIN_SESSION_IDENTITY,
  kind: oneOf(...PLUGIN_NATIVE_SUBSCRIPTION_KINDS),
  /** Of the demand; 0 ends the events. */
  revision: wholeNumber(),
});
export type PluginSubscriptionSourceRequest = Tested<typeof isPluginSubscriptionSourceRequest>;
