import type { AnyTest } from '../workers/argument-primitives/shapes.ts';

/**
 * The check of each "agent-automations:" channel's whole argument list, the principal first, by the channel's name.
 * A plugin's call whose channel has no row here is refused.
 */
export const agentAutomationsInvokeValidators: Readonly<Record<string, AnyTest>> = Object.freeze({});
