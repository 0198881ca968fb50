/**
 * The workspaces of a plugin's agents. A plugin holds a lease by a ref, which the host hands out for one window, and
 * never learns where the workspace lies. What an operation refuses is its answer, with a code.
 */
import { isAgentWorkspaceLeaseRef } from '../../../plugin-api/agents/refs.ts';
import { isRootRefValue, type PluginRef } from '../../../plugin-api/contracts/refs.ts';
import type { IdePreparedEdit } from '../../ai-tasks/changes/prepared-edit.ts';
import {
  isLeaseApplyRequest,
  isLeaseCommitProposal,
  isLeasePushProposal,
  isLeaseRecoveryAction,
  isLeaseTerminalLaunch,
  type LeaseAnswer,
  type LeaseApplyRequest,
  type LeaseCommitProposal,
  type LeaseFile,
  type LeaseOpenRequest,
  type LeasePushOutcome,
  type LeasePushProposal,
  type LeaseRecoveryAction,
  type LeaseTerminalLaunch,
  type LeaseView,
} from '../../ai-tasks/leases.ts';
import { validateAgentActionGraph } from '../../ai-tasks/graph.ts';
import { isRecord } from '../../records/members.ts';
import { bulkRequest, request } from '../channel.ts';
import { longText, proved, record, text } from '../checks.ts';
import type { LongText } from '../long-text.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';

/** A lease as its plugin holds it from now on. */
export interface HeldLease {
  readonly lease: PluginRef;
  readonly view: LeaseView;
}

const MAX_REQUEST_BYTES = 256 * 1024;
const MAX_FILE_BYTES = 4 * 1024 * 1024;

const name = text({ min: 1, max: 1024 });
const lease = proved(isAgentWorkspaceLeaseRef, 'the ref of a lease');
/** The host says what is wrong with it. */
const openRequest = proved(
  (value): value is LeaseOpenRequest => isRecord(value) && validateAgentActionGraph(value, MAX_REQUEST_BYTES),
  'a request for a workspace',
);

type OnLease<Rest extends unknown[], Value> = (
  principal: Principal,
  lease: PluginRef,
  ...rest: Rest
) => LeaseAnswer<Value>;

export const agentWorkspaceChannels = {
  /** On one of the window's open folders. */
  agentWorkspaceOpen: request<
    (principal: Principal, root: PluginRef, request: LeaseOpenRequest) => LeaseAnswer<HeldLease>
  >('agent-workspace:open', [principal, proved(isRootRefValue, 'the ref of a folder'), openRequest]),
  /** The lease that an attempt has from before. */
  agentWorkspaceReattach: request<
    (principal: Principal, identity: { taskId: string; attemptId: string }) => LeaseAnswer<HeldLease>
  >('agent-workspace:reattach', [principal, record({ taskId: name, attemptId: name })]),
  /** Drops the ref. The lease stays as it is. */
  agentWorkspaceRelease: request<(principal: Principal, lease: PluginRef) => void>(
    'agent-workspace:release',
    [principal, lease],
    { binding: 'window' },
  ),
  agentWorkspaceStatus: request<OnLease<[], LeaseView>>('agent-workspace:status', [principal, lease]),
  agentWorkspaceReadFile: request<OnLease<[path: string], LeaseFile>>('agent-workspace:read-file', [
    principal,
    lease,
    name,
  ]),
  agentWorkspaceWriteFile: bulkRequest<OnLease<[path: string, content: LongText], { readonly created: boolean }>>(
    'agent-workspace:write-file',
    [principal, lease, name, longText(MAX_FILE_BYTES)],
  ),
  agentWorkspaceScan: request<OnLease<[], LeaseView>>('agent-workspace:scan', [principal, lease]),
  agentWorkspacePreparedEdit: request<OnLease<[changeSetDigest: string], IdePreparedEdit>>(
    'agent-workspace:prepared-edit',
    [principal, lease, name],
  ),
  /** The host itself asks the person about changes that need a look. */
  agentWorkspaceApply: request<OnLease<[reviewed: LeaseApplyRequest], LeaseView>>('agent-workspace:apply', [
    principal,
    lease,
    proved(isLeaseApplyRequest, 'a reviewed change'),
  ]),
  agentWorkspaceResolveRecovery: request<OnLease<[action: LeaseRecoveryAction], LeaseView>>(
    'agent-workspace:resolve-recovery',
    [principal, lease, proved(isLeaseRecoveryAction, 'a way on')],
  ),
  agentWorkspaceDiscard: request<OnLease<[], LeaseView>>('agent-workspace:discard', [principal, lease]),
  agentWorkspaceClose: request<OnLease<[], LeaseView>>('agent-workspace:close', [principal, lease]),
  agentWorkspaceCommit: request<OnLease<[proposal: LeaseCommitProposal], { readonly commit: string }>>(
    'agent-workspace:commit',
    [principal, lease, proved(isLeaseCommitProposal, 'a proposal')],
  ),
  agentWorkspacePush: request<OnLease<[proposal: LeasePushProposal], { readonly remoteCommit: string }>>(
    'agent-workspace:push',
    [principal, lease, proved(isLeasePushProposal, 'a proposal')],
  ),
  agentWorkspaceReconcilePush: request<OnLease<[proposal: LeasePushProposal], LeasePushOutcome>>(
    'agent-workspace:reconcile-push',
    [principal, lease, proved(isLeasePushProposal, 'a proposal')],
  ),
  /** Lets the agents' runtime work in the lease: the token stands for the directory. */
  agentWorkspaceBindRuntime: request<OnLease<[], { readonly token: string }>>('agent-workspace:bind-runtime', [
    principal,
    lease,
  ]),
  /** Answers the run token with which this plugin starts the terminal, once. Rejects with a code. */
  agentWorkspaceOpenTerminal: request<(principal: Principal, lease: PluginRef, launch: LeaseTerminalLaunch) => string>(
    'agent-workspace:open-terminal',
    [principal, lease, proved(isLeaseTerminalLaunch, 'a launch')],
  ),
};
