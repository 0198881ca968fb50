/** Every family of worker messages: one line for each. `git` merges additions by itself. */
export { agents } from './agents.ts';
export { broker } from './broker.ts';
export { editor } from './editor.ts';
export { hostHousekeeping, logicalMessages, workerHousekeeping } from './housekeeping.ts';
export { invocations } from './invocations.ts';
export { lifecycle } from './lifecycle.ts';
export { markdown } from './markdown.ts';
export { processes } from './processes.ts';
export { serviceCalls } from './service-calls.ts';
export { subscriptions } from './subscriptions.ts';
export { terminalAssistant } from './terminal-assistant.ts';
export { viewCalls } from './view-calls.ts';
export { viewLifecycle } from './view-lifecycle.ts';
