/** How plugins and windows name an agent's tasks, ledgers and sessions. */
import { isAgentTaskId, isAgentToken } from '../../shared/ai-tasks/values.ts';
import { isMintedPluginRefHandle, isPluginOpaqueRef, isPluginRefRevision } from '../contracts/refs.ts';
import { hasExactKeys, isRecord } from '../workers/argument-primitives/primitives.ts';
import {
  having,
  oneOf,
  optional,
  shape,
  textLike,
  wholeNumber,
  type Tested,
} from '../workers/argument-primitives/shapes.ts';

export const ASSOCIATION_TOKEN_RE = /^[a-z][A-Za-z0-9._-]{0,63}$/;

const NO_CONTROL_CHARACTER = /^[^\u0000-\u001f\u007f]+$/;

/** `aclRevision` ends when the task's access list changes. */
export const isAgentTaskRef = shape({ handle: isMintedPluginRefHandle, aclRevision: isPluginRefRevision });
export type AgentTaskRef = Tested<typeof isAgentTaskRef>;

export const isAgentWorkspaceLeaseRef = isPluginOpaqueRef;

/** It starts at 0, and every change of the task adds one. */
export const isAgentTaskRevision = wholeNumber();

/** The SHA-256 of the ledger's text. */
export const isAgentLedgerDigest = textLike(/^(?:sha256:)?[0-9a-f]{64}$/, 71);

const hasIntentForm = shape({ taskId: isAgentToken, attemptId: isAgentToken, generation: wholeNumber(1) });
export type AgentSessionOpenIntent = Tested<typeof hasIntentForm>;

/** Asks for the session of one attempt to be shown. */
export function isAgentSessionOpenIntent(value: unknown): value is AgentSessionOpenIntent {
  return isRecord(value) && hasExactKeys(value, ['taskId', 'attemptId', 'generation']) && hasIntentForm(value);
}

/** One entity of the plugin's own, whose tasks are to be opened. */
export const isAgentTaskAssociationRequest = shape({
  schemaVersion: oneOf(1),
  kind: textLike(ASSOCIATION_TOKEN_RE, 64),
  id: having(textLike(NO_CONTROL_CHARACTER, 256), (id) => id === id.trim()),
  taskId: optional(isAgentTaskId),
});
export type AgentTaskAssociationRequest = Tested<typeof isAgentTaskAssociationRequest>;
