/*
 * Tests the arguments that reach the "agent-automations:" channels. Each test of a single value
 * settles only its form, by a pattern with a length or by a length alone. The table at the end
 * joins these with the tests from the records into one for each channel, and mapRows puts the
 * principal's test in front, so a row names only what follows the principal.
 */
import { mapRows } from '../contracts/own.ts';
import { argumentList, text, textLike, type AnyTest } from '../workers/argument-primitives/shapes.ts';
import { isAutomationSessionIdentity, isAutomationTaskResult, isScheduleWakeupInput } from './automations/records.ts';

export const isAutomationViewId = textLike(/^(?:project|personal):[a-z0-9][a-z0-9_-]{0,63}$/, 80);
/**
 * The length is that of a full match: 7 characters of "sha256:" and 64 digits make 71. The wakeup,
 * ticket and invocation tests are built alike, so a changed pattern needs its number changed too.
 */
export const isAutomationDigest = textLike(/^sha256:[a-f0-9]{64}$/, 71);
export const isAutomationTaskId = text(1, 128);
export const isAutomationWakeupId = textLike(/^wakeup-[a-f0-9-]{36}$/, 43);
export const isAutomationTicket = textLike(/^automation-ticket-[a-f0-9]{64}$/, 82);
export const isAutomationInvocationId = textLike(/^automation-invocation-[a-f0-9-]{36}$/, 58);
/**
 * Up to 96 characters after the 11 of the prefix make 107. Digits don't pass here, though they do
 * in the code of a task's result.
 */
export const isAutomationCode = textLike(/^automation_[a-z_]{1,96}$/, 107);

const isPrincipal = text(1, 256);

/**
 * The check of each "agent-automations:" channel's whole argument list, the principal first, by the channel's name.
 * A plugin's call whose channel has no row here is refused.
 */
export const agentAutomationsInvokeValidators: Readonly<Record<string, AnyTest>> = mapRows<readonly AnyTest[], AnyTest>(
  {
    'agent-automations:list': [],
    'agent-automations:history': [],
    'agent-automations:enable': [isAutomationViewId, isAutomationDigest],
    'agent-automations:disable': [isAutomationViewId],
    'agent-automations:wakeups': [isAutomationTaskId],
    'agent-automations:schedule-wakeup': [isAutomationSessionIdentity, isScheduleWakeupInput],
    'agent-automations:cancel-wakeup': [isAutomationWakeupId],
    'agent-automations:claim': [isAutomationTicket],
    'agent-automations:result': [isAutomationInvocationId, isAutomationTaskResult],
    'agent-automations:fail': [isAutomationInvocationId, isAutomationCode],
  },
  (tests) => argumentList(isPrincipal, ...tests),
);
