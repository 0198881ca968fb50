/** For tests: an action as a plugin's manifest would give it, and a request for it. */
import {
  AGENT_ACTION_DEFINITION_KIND,
  AGENT_ACTION_SCHEMA_VERSION,
  type AgentActionDefinition,
  type AgentActionInvocation,
} from './actions.ts';

/**
 * Seven characters of prefix and 64 hex digits make the 71 that `isSha256Digest` asks for. It is
 * not computed from the action, so editing an action below leaves its revision as it was.
 */
export const DESCRIPTOR_REVISION = `sha256:${'d'.repeat(64)}`;

/** An action that reads and prepares nothing. */
export function analysisAction(): AgentActionDefinition {
  // Each call builds new objects, so a test may change its copy without touching another's. Keep
  // `id` equal to `ownerPlugin`, a slash and `localId`.
  return {
    schemaVersion: AGENT_ACTION_SCHEMA_VERSION,
    kind: AGENT_ACTION_DEFINITION_KIND,
    id: 'acme.review/explain',
    ownerPlugin: 'acme.review',
    localId: 'explain',
    actionVersion: 1,
    presentation: { title: 'Explain', description: { en: 'Explain', ru: 'Объяснить' } },
    subjects: [{ kind: 'document', schemaId: 'acme.document', schemaVersion: 1, maxBytes: 1024 }],
    requirements: {
      context: [],
      guidance: [],
      tools: [],
      verifiers: [],
      deliveries: [],
      route: {
        schemaVersion: AGENT_ACTION_SCHEMA_VERSION,
        capabilities: ['structured-result', 'workspace-read'],
        workspace: 'read-only',
        permissions: ['read'],
        verification: false,
        delivery: false,
      },
      result: {
        id: 'acme.answer',
        version: 1,
        maxBytes: 4096,
        dataSchema: { type: 'object', required: ['answer'], properties: { answer: { type: 'string' } } },
      },
    },
    risk: 'analysis',
    descriptorRevision: DESCRIPTOR_REVISION,
  };
}

/** The same action, which also prepares a change in an isolated copy. */
export function preparingAction(): AgentActionDefinition {
  const action = analysisAction();
  // Spreading copies one level only, so `requirements` and `route` are spread again; otherwise
  // `result` and the empty lists would be lost. The id and revision stay those of
  // `analysisAction`.
  return {
    ...action,
    risk: 'mutating-preparation',
    requirements: {
      ...action.requirements,
      route: {
        ...action.requirements.route,
        capabilities: ['structured-result', 'workspace-isolated'],
        workspace: 'isolated',
        permissions: ['read', 'mutate'],
      },
    },
  };
}

/**
 * The subject is fixed and fits the one kind and schema that both actions above declare. The key
 * is fixed too, so two requests for the same action are equal.
 */
export function invocationOf(action: AgentActionDefinition): AgentActionInvocation {
  return {
    actionId: action.id,
    descriptorRevision: action.descriptorRevision,
    subject: { kind: 'document', schemaId: 'acme.document', schemaVersion: 1, id: 'a.ts', revision: '1', data: {} },
    requestedMode: 'diagnose',
    idempotencyKey: 'key-1',
  };
}
