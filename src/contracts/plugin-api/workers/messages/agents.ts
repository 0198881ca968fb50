import {
  isAgentLedgerDigest,
  isAgentSessionOpenIntent,
  isAgentTaskRef,
  isAgentTaskRevision,
} from '../../agents/refs.ts';
import { isPluginRefHandle } from '../../contracts/refs.ts';
import { oneOf, optional, text } from '../argument-primitives/shapes.ts';
import { isIdentifier } from '../argument-primitives/primitives.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcRecord, isPluginWorkerRpcValue } from '../values.ts';
import { fromHost, typedMessage } from './row.ts';

/** One piece of a task's context, from another plugin. */
export const isPluginWorkerAgentTaskIngressMessage = typedMessage('agent-task-ingress', {
  ingress: text(0, 64),
  task: isAgentTaskRef,
  revision: isAgentTaskRevision,
  kind: text(0, 64),
  trust: oneOf('generated-evidence', 'untrusted'),
  content: isPluginWorkerRpcValue,
});

/** The ledger was published elsewhere. */
export const isPluginWorkerAgentLedgerMessage = typedMessage('agent-ledger-changed', {
  digest: isAgentLedgerDigest,
  openSession: optional(isAgentSessionOpenIntent),
});

/** The text of a list: the plugin's own actions as the window has derived them, or for the plugin that runs agents all. */
export const isPluginWorkerAgentContributionsMessage = typedMessage('agent-contributions', {
  contributions: text(2, PLUGIN_WORKER_LIMITS.stringLength),
});

export const agents = {
  /** An admitted action can no longer be reached. */
  'agent-lease-stale': fromHost(typedMessage('agent-lease-stale', { leaseId: isIdentifier })),
  'agent-task-changed': fromHost(typedMessage('agent-task-changed', { summary: isPluginWorkerRpcRecord })),
  /** The plugin stops that attempt. */
  'agent-attempt-revoked': fromHost(
    typedMessage('agent-attempt-revoked', { admission: isPluginRefHandle, reason: isIdentifier }),
  ),
  'agent-contributions': fromHost(isPluginWorkerAgentContributionsMessage),
  'agent-task-ingress': fromHost(isPluginWorkerAgentTaskIngressMessage),
  'agent-ledger-changed': fromHost(isPluginWorkerAgentLedgerMessage),
};
