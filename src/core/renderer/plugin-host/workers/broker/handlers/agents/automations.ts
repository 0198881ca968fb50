/*
 * Forwards the automation and wake-up calls to the object that the host API makes for the calling
 * principal. That object is fetched anew on each call, so nothing is kept here between calls.
 */
import type { BrokerCall, BrokerHandlers } from '../../contract.ts';

/**
 * Taken from what forPrincipal returns, so a handler that names a method the host lacks doesn't
 * compile.
 */
type Operation = keyof ReturnType<BrokerCall['api']['agentAutomations']['forPrincipal']>;
/**
 * One loose signature for all the methods lets the handlers spread unknown arguments, at the price
 * that the compiler checks neither their number nor their types.
 */
type Operations = Readonly<Record<Operation, (...args: readonly unknown[]) => Promise<unknown>>>;

/** The methods' check is that of the channels, and has proved the arguments. */
const hostOf = ({ api, principal }: BrokerCall): Operations =>
  api.agentAutomations.forPrincipal(principal) as unknown as Operations;

/** Automations and wake-ups of the plugin that runs agents. */
export const agentAutomations: BrokerHandlers = {
  'agents.automations.list': (call) => hostOf(call).list(),
  'agents.automations.history': (call) => hostOf(call).history(),
  'agents.automations.enable': (call, args) => hostOf(call).enable(...args),
  'agents.automations.disable': (call, args) => hostOf(call).disable(...args),
  'agents.automations.wakeups': (call, args) => hostOf(call).wakeups(...args),
  'agents.automations.scheduleWakeup': (call, args) => hostOf(call).scheduleWakeup(...args),
  'agents.automations.cancelWakeup': (call, args) => hostOf(call).cancelWakeup(...args),
  'agents.automations.claim': (call, args) => hostOf(call).claim(...args),
  'agents.automations.result': (call, args) => hostOf(call).result(...args),
  'agents.automations.fail': (call, args) => hostOf(call).fail(...args),
};
