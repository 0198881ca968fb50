import { isAgentTaskCommandRequest } from '../../agents/automation-leases.ts';
import { AGENT_TASK_TITLE_MAX } from '../../agents/tasks/durable-tasks.ts';
import { gatewayToolSnapshotOf } from '../../agents/gateway-tools.ts';
import { isAgentLedgerPatch, isAgentLedgerWriteChunk } from '../../agents/ledger-patches.ts';
import { isIdeCallId, isIdeToolAttempt, isIdeToolCall, isIdeVerificationRequest } from '../../agents/ide-tools.ts';
import { isPluginAgentContributionId } from '../../agents/references.ts';
import {
  isAgentLedgerDigest,
  isAgentTaskAssociationRequest,
  isAgentTaskRef,
  isAgentTaskRevision,
  isAgentWorkspaceLeaseRef,
} from '../../agents/refs.ts';
import {
  isTaskContentBlobId,
  isTaskContentDigest,
  isTaskContentMediaType,
  isTaskContentSlot,
  isTaskContentText,
  isTaskContentTrust,
  validateTaskContentEntry,
} from '../../../shared/ai-tasks/content.ts';
import { isAgentTaskId } from '../../../shared/ai-tasks/values.ts';
import {
  isLeaseApplyRequest,
  isLeaseCommitProposal,
  isLeaseFile,
  isLeasePushProposal,
  isLeaseRecoveryAction,
  isLeaseTerminalLaunch,
} from '../../../shared/ai-tasks/leases.ts';
import { isMcpCredentialName, isMcpRegistryServer } from '../../../shared/agent-registries/mcp-servers.ts';
import { isRegistryName, isRegistryScope } from '../../../shared/agent-registries/names.ts';
import { isSkillsRegistrySkill } from '../../../shared/agent-registries/skills.ts';
import { isAgentTaskAttemptRequest, isAgentTaskMeterOperation } from '../../agents/tasks/budgets.ts';
import {
  isAgentTaskContextPayload,
  isAgentTaskIdempotencyKey,
  isAgentTaskKind,
  isAgentTaskListFilter,
} from '../../agents/tasks/requests.ts';
import { isPluginOpaqueRef, isPluginRefHandle, isRootRefValue } from '../../contracts/refs.ts';
import { isSecretDraftHandle } from '../../secrets/drafts.ts';
import {
  isAgentOperationName,
  validateAgentsAutomations,
  validateAgentsInvokeDependency,
} from '../argument-bindings/agents.ts';
import { bound } from '../argument-bindings/binding.ts';
import { isBoolean, isIdentifier } from '../argument-primitives/primitives.ts';
import {
  argumentList,
  either,
  nullable,
  oneOf,
  optional,
  shape,
  text,
  wholeNumber,
} from '../argument-primitives/shapes.ts';
import { PLUGIN_WORKER_LIMITS } from '../limits.ts';
import { isPluginWorkerRpcRecord, isPluginWorkerRpcValue } from '../values.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { WATCH_DEADLINE_MS } from './network.ts';
import { method } from './row.ts';

const agent = { capability: 'agent-orchestration', detachable: true } as const;
/** It may wait for the person, or for a model. */
const long = { ...agent, deadlineMs: DIALOG_DEADLINE_MS };

const task = { refs: ['AgentTaskRef'] } as const;
const asking = { refs: ['ActionContext'], deadlineMs: DIALOG_DEADLINE_MS } as const;
const isTaskIntent = shape({ kind: isAgentTaskKind, title: optional(text(1, AGENT_TASK_TITLE_MAX)) });

/** A capture reads the whole project, an apply may ask the person, and a push waits for the network. */
const lease = { ...long, refs: ['AgentWorkspaceLeaseRef'] } as const;
const isLeasePath = text(1, 4096);

const isContentSource = either(
  shape({ kind: oneOf('resource'), resource: isPluginOpaqueRef }),
  shape({ kind: oneOf('text'), text: isTaskContentText }),
);
const isContentFacts = shape({
  trust: isTaskContentTrust,
  mediaType: isTaskContentMediaType,
  digest: isTaskContentDigest,
});

const input = optional(isPluginWorkerRpcValue);
/** Where the registry lies, and the digest that it had when it was read; null for one that doesn't exist yet. */
const REGISTRY = [isRegistryScope, nullable(text(0, PLUGIN_WORKER_LIMITS.idLength))] as const;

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

  /** The attempt on an admitted action is over. */
  'agents.releaseLease': method({ ...agent, args: argumentList(isIdentifier) }),
  /** What one of the plugin's requirements gives it now. */
  'agents.project': method({ ...agent, args: argumentList(isIdentifier), refs: ['AgentContributionRef'] }),
  /** Asks the person who serves a requirement. */
  'agents.chooseProviders': method({
    args: argumentList(isIdentifier),
    capability: 'agent-orchestration',
    ...asking,
  }),

  'agents.content.stage': method({
    ...agent,
    args: argumentList(isAgentTaskId, isContentSource, isTaskContentSlot, isContentFacts),
    refs: ['ResourceRef'],
  }),
  'agents.content.open': method({
    ...agent,
    args: argumentList(isAgentTaskId, validateTaskContentEntry),
    refs: ['ResourceRef'],
  }),
  /** Without a blob, all that the task has. */
  'agents.content.release': method({ ...agent, args: argumentList(isAgentTaskId, nullable(isTaskContentBlobId)) }),

  'agents.tasks.execute': method({ ...long, args: argumentList(isAgentOperationName, input) }),
  // Any plugin may call the following, where its manifest declares the operation and the person has allowed it.
  'agents.tasks.openAssociated': method({ args: argumentList(isAgentTaskAssociationRequest) }),
  'agents.tasks.create': method({
    args: argumentList(isPluginOpaqueRef, isTaskIntent, shape({ idempotencyKey: isAgentTaskIdempotencyKey })),
    refs: ['ActionContext', 'AgentAdmissionRef', 'AgentTaskRef'],
  }),
  /** What came of a creation, or of a claim, whose answer was lost. */
  'agents.tasks.getCreated': method({ args: argumentList(isAgentTaskIdempotencyKey), refs: ['AgentTaskRef'] }),
  'agents.tasks.getContextMutation': method({ args: argumentList(isAgentTaskRef, isAgentTaskIdempotencyKey), ...task }),
  'agents.tasks.list': method({ args: argumentList(optional(isAgentTaskListFilter)), refs: ['AgentTaskRef'] }),
  'agents.tasks.watch': method({ args: argumentList(isBoolean), refs: ['AgentTaskRef'] }),
  'agents.tasks.open': method({ args: argumentList(isAgentTaskRef), ...task }),
  'agents.tasks.attachContext': method({
    args: argumentList(isAgentTaskRef, isAgentTaskRevision, isAgentTaskContextPayload),
    ...task,
  }),
  'agents.tasks.command': method({ args: argumentList(isAgentTaskRef, isAgentTaskCommandRequest), ...task }),
  /** Asks the person to open the shared profile to the plugin, or to close it. */
  'agents.tasks.reviewAccess': method({ args: argumentList(), ...asking }),
  /** Asks the person who else may see the task that was created under the key. */
  'agents.tasks.share': method({ args: argumentList(isAgentTaskIdempotencyKey, isTaskIntent), ...asking }),
  'agents.tasks.admitAttempt': method({
    args: argumentList(isAgentTaskAttemptRequest),
    refs: ['AgentTaskRef', 'AgentAutomationLeaseRef'],
  }),
  /** False unless a person's click has just paid for this start. */
  'agents.tasks.redeemStart': method({ ...agent, args: argumentList(isPluginRefHandle) }),
  'agents.tasks.releaseAttempt': method({ args: argumentList(isPluginRefHandle) }),
  'agents.tasks.meter': method({ args: argumentList(isPluginRefHandle, isAgentTaskMeterOperation) }),

  'agents.ledger.read': method({ ...agent, args: argumentList(optional(nullable(isAgentLedgerDigest))) }),
  'agents.ledger.readNext': method({ ...agent, args: argumentList(isIdentifier) }),
  'agents.ledger.publishPatch': method({
    ...agent,
    args: argumentList(nullable(isAgentLedgerDigest), isAgentLedgerPatch),
  }),
  /** Begins a write in pieces, over what had this digest. It answers the write's id, and ends one that was open. */
  'agents.ledger.publishStart': method({ ...agent, args: argumentList(nullable(isAgentLedgerDigest)) }),
  'agents.ledger.publishAppend': method({ ...agent, args: argumentList(isIdentifier, isAgentLedgerWriteChunk) }),
  'agents.ledger.publishCommit': method({
    ...agent,
    args: argumentList(isIdentifier, optional(either(oneOf(''), isAgentLedgerWriteChunk))),
  }),
  'agents.ledger.publishAbort': method({ ...agent, args: argumentList(isIdentifier) }),
  'agents.ledger.watch': method({ ...agent, args: argumentList(isBoolean) }),

  /** On one of the window's open folders. The plugin holds the lease by a ref, and never learns where it lies. */
  'agents.workspace.open': method({
    ...lease,
    args: argumentList(isRootRefValue, isPluginWorkerRpcRecord),
    refs: ['RootRef', 'AgentWorkspaceLeaseRef'],
  }),
  'agents.workspace.reattach': method({
    ...lease,
    args: argumentList(shape({ taskId: isIdentifier, attemptId: isIdentifier })),
  }),
  'agents.workspace.status': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef) }),
  'agents.workspace.readFile': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef, isLeasePath) }),
  'agents.workspace.writeFile': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef, isLeaseFile) }),
  'agents.workspace.scan': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef) }),
  'agents.workspace.preparedEdit': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef, isIdentifier) }),
  /** The host asks the person itself about changes that need a look. */
  'agents.workspace.apply': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef, isLeaseApplyRequest) }),
  'agents.workspace.resolveRecovery': method({
    ...lease,
    args: argumentList(isAgentWorkspaceLeaseRef, isLeaseRecoveryAction),
  }),
  'agents.workspace.discard': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef) }),
  'agents.workspace.close': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef) }),
  'agents.workspace.commit': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef, isLeaseCommitProposal) }),
  'agents.workspace.push': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef, isLeasePushProposal) }),
  'agents.workspace.reconcilePush': method({
    ...lease,
    args: argumentList(isAgentWorkspaceLeaseRef, isLeasePushProposal),
  }),
  'agents.workspace.bindRuntime': method({ ...lease, args: argumentList(isAgentWorkspaceLeaseRef) }),
  /** Answers like "terminal.launch". */
  'agents.workspace.openTerminal': method({
    ...agent,
    also: ['exec'],
    args: argumentList(isAgentWorkspaceLeaseRef, isLeaseTerminalLaunch, optional(shape({ title: isIdentifier }))),
    refs: ['ActionContext', 'AgentWorkspaceLeaseRef', 'TerminalRef'],
  }),

  /** The tools that an attempt may call, with the schemas of their arguments. */
  'agents.ide.catalogue': method({ ...agent, args: argumentList(isIdeToolAttempt) }),
  'agents.ide.invoke': method({ ...long, args: argumentList(isIdeCallId, isIdeToolCall) }),
  'agents.ide.cancel': method({ ...agent, args: argumentList(isIdeCallId) }),
  /** The host's own checks of what an attempt has left for review. */
  'agents.ide.verify': method({ ...long, args: argumentList(isIdeCallId, isIdeVerificationRequest) }),

  /** The machine's gateway runs while a window wants it. */
  'agents.gateway.acquire': method({ ...long, args: argumentList() }),
  'agents.gateway.release': method({ ...long, args: argumentList() }),
  /** The calls of agents that wait for this window; with the revision last seen, and how long to wait at most. */
  'agents.gateway.next': method({
    ...agent,
    args: argumentList(optional(wholeNumber()), optional(wholeNumber())),
    deadlineMs: WATCH_DEADLINE_MS,
  }),
  'agents.gateway.publishTools': method({ ...agent, args: gatewayToolSnapshotOf(isPluginWorkerRpcValue) }),
  'agents.gateway.result': method({ ...long, args: argumentList(isIdentifier, optional(isPluginWorkerRpcValue)) }),
  /** Both need the person's gesture. The host itself writes the clipboard. */
  'agents.gateway.rotate': method({ ...long, args: argumentList(), refs: ['ActionContext'] }),
  'agents.gateway.copyToken': method({ ...agent, args: argumentList(oneOf('full', 'read')), refs: ['ActionContext'] }),

  'agents.mcpRegistry.inspect': method({ ...agent, args: argumentList() }),
  'agents.mcpRegistry.save': method({ ...agent, args: argumentList(...REGISTRY, isMcpRegistryServer) }),
  'agents.mcpRegistry.remove': method({ ...agent, args: argumentList(...REGISTRY, isRegistryName) }),
  'agents.mcpRegistry.oauth': method({
    ...long,
    args: argumentList(isRegistryScope, isRegistryName, isMcpCredentialName),
  }),
  /** The registry, the server, the credential's name, and its draft; without a draft the credential is cleared. */
  'agents.mcpRegistry.credential': method({
    args: argumentList(
      ...REGISTRY,
      isRegistryName,
      isMcpCredentialName,
      optional(shape({ handle: isSecretDraftHandle, generation: wholeNumber() })),
    ),
    capability: 'agent-orchestration',
    refs: ['ActionContext', 'SecretDraftRef'],
  }),
  'agents.skillsRegistry.inspect': method({ ...agent, args: argumentList() }),
  'agents.skillsRegistry.read': method({ ...agent, args: argumentList(isRegistryScope, isRegistryName) }),
  'agents.skillsRegistry.save': method({ ...agent, args: argumentList(...REGISTRY, isSkillsRegistrySkill) }),
  'agents.skillsRegistry.remove': method({ ...agent, args: argumentList(...REGISTRY, isRegistryName) }),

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
