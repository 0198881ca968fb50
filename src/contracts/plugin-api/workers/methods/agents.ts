import { gatewayToolSnapshotOf } from '../../agents/gateway-tools.ts';
import { isPluginAgentContributionId } from '../../agents/references.ts';
import { isAgentLedgerDigest, isAgentTaskAssociationRequest } from '../../agents/refs.ts';
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import { isSecretDraftHandle } from '../../secrets/drafts.ts';
import { isPluginSecretScope } from '../../secrets/refs.ts';
import {
  isAgentOperationName,
  validateAgentsAutomations,
  validateAgentsInvokeDependency,
} from '../argument-bindings/agents.ts';
import { bound } from '../argument-bindings/binding.ts';
import { isBoolean, isIdentifier } from '../argument-primitives/primitives.ts';
import { argumentList, nullable, optional, shape, text, wholeNumber } from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcList, isPluginWorkerRpcRecord, isPluginWorkerRpcValue } from '../values.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { WATCH_DEADLINE_MS } from './network.ts';
import { method } from './row.ts';

const agent = { capability: 'agent-orchestration', detachable: true } as const;
/** It may wait for the person, or for a model. */
const long = { ...agent, deadlineMs: DIALOG_DEADLINE_MS };

const input = optional(isPluginWorkerRpcValue);
const ledgerText = text(0, PLUGIN_WORKER_LIMITS.stringLength);
const entryId = text(1, PLUGIN_WORKER_LIMITS.idLength);
/** Where the registry lies, and the digest that it had when it was read; null for one that doesn't exist yet. */
const REGISTRY = [isPluginSecretScope, nullable(text(0, PLUGIN_WORKER_LIMITS.idLength))] as const;

function automation(operation: string) {
  return method({ ...long, args: bound(`agents.automations.${operation}`, validateAgentsAutomations) });
}

export const agents = {
  'agents.invoke': method({
    ...long,
    args: argumentList(isPluginAgentContributionId, isAgentOperationName, input, optional(isIdentifier)),
  }),
  'agents.admit': method({
    ...agent,
    args: argumentList(isIdentifier, isPluginOpaqueRef),
    refs: ['AgentContributionRef', 'AgentAdmissionRef'],
  }),
  'agents.attempt': method({ ...agent, args: argumentList(isPluginOpaqueRef), refs: ['AgentAdmissionRef'] }),
  'agents.invokeDependency': method({
    ...long,
    args: bound('agents.invokeDependency', validateAgentsInvokeDependency),
  }),

  'agents.tasks.execute': method({ ...long, args: argumentList(isAgentOperationName, input) }),
  /** Any plugin may, where its manifest declares the "open" operation. */
  'agents.tasks.openAssociated': method({ args: argumentList(isAgentTaskAssociationRequest) }),

  'agents.ledger.read': method({ ...agent, args: argumentList(optional(nullable(isAgentLedgerDigest))) }),
  'agents.ledger.readNext': method({ ...agent, args: argumentList(isIdentifier) }),
  'agents.ledger.publishPatch': method({
    ...agent,
    args: argumentList(nullable(isAgentLedgerDigest), isPluginWorkerRpcList),
  }),
  'agents.ledger.publishAppend': method({ ...agent, args: argumentList(isIdentifier, ledgerText) }),
  'agents.ledger.publishCommit': method({ ...agent, args: argumentList(isIdentifier, optional(ledgerText)) }),
  'agents.ledger.publishAbort': method({ ...agent, args: argumentList(isIdentifier) }),
  'agents.ledger.watch': method({ ...agent, args: argumentList(isBoolean) }),

  'agents.gateway.next': method({ ...agent, args: argumentList(), deadlineMs: WATCH_DEADLINE_MS }),
  'agents.gateway.publishTools': method({ ...agent, args: gatewayToolSnapshotOf(isPluginWorkerRpcValue) }),

  'agents.mcpRegistry.inspect': method({ ...agent, args: argumentList() }),
  'agents.mcpRegistry.save': method({ ...agent, args: argumentList(...REGISTRY, isPluginWorkerRpcRecord) }),
  'agents.mcpRegistry.remove': method({ ...agent, args: argumentList(...REGISTRY, entryId) }),
  'agents.mcpRegistry.oauth': method({ ...long, args: argumentList(isPluginSecretScope, entryId, entryId) }),
  /** The registry, the server, the credential's name, and its draft; without a draft the credential is cleared. */
  'agents.mcpRegistry.credential': method({
    args: argumentList(
      ...REGISTRY,
      entryId,
      entryId,
      optional(shape({ handle: isSecretDraftHandle, generation: wholeNumber() })),
    ),
    capability: 'agent-orchestration',
    refs: ['ActionContext', 'SecretDraftRef'],
  }),
  'agents.skillsRegistry.inspect': method({ ...agent, args: argumentList() }),
  'agents.skillsRegistry.read': method({ ...agent, args: argumentList(isPluginSecretScope, entryId) }),
  'agents.skillsRegistry.save': method({ ...agent, args: argumentList(...REGISTRY, isPluginWorkerRpcRecord) }),
  'agents.skillsRegistry.remove': method({ ...agent, args: argumentList(...REGISTRY, entryId) }),

  'agents.automations.list': automation('list'),
  'agents.automations.history': automation('history'),
  'agents.automations.enable': automation('enable'),
  'agents.automations.disable': automation('disable'),
  'agents.automations.wakeups': automation('wakeups'),
  'agents.automations.scheduleWakeup': automation('scheduleWakeup'),
  'agents.automations.cancelWakeup': automation('cancelWakeup'),
  'agents.automations.claim': automation('claim'),
  'agents.automations.result': automation('result'),
  'agents.automations.fail': automation('fail'),
};
