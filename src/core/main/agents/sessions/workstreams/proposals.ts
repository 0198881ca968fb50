/** Files that automations make for the person, who reviews and delivers them like the work of any other agent. */
import type { LeaseAnswer, LeaseFile } from '#contracts/shared/ai-tasks/leases.ts';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import type { AgentSessionLedgerBridge } from '../../ledger/bridge/bridge.ts';
import type { AttemptIdentity } from '../../ledger/bridge/contract.ts';
import type { AgentWorkspaceLeases } from '../../workspace/contract.ts';
import { leaseOwnerOf } from '../../workspace/project/session-ports.ts';
import { reviewError } from '../review/contract.ts';
import { withSessionReviewLock } from '../review/review-lock.ts';
import type { CapturedSessionCaller } from '../service/contract.ts';
import type { LeaseResolutionPorts } from './lease-resolution.ts';
import type { LeaseBinding, SessionWorkstreams } from './workstreams.ts';

export interface ProposalPorts {
  readonly ledger: Pick<AgentSessionLedgerBridge, 'read' | 'workstreams'>;
  readonly leases: AgentWorkspaceLeases;
  readonly workstreams: Pick<SessionWorkstreams, 'create' | 'observe' | 'reviewDiscard' | 'confirmDiscard'>;
  readonly resolveLease: (stream: AgentWorkstream) => Promise<LeaseBinding>;
  readonly project: LeaseResolutionPorts['project'];
}

const RESULTS = 'automation-results-';

function valueOf<Value>(answer: LeaseAnswer<Value>): Value {
  if (!answer.ok) throw reviewError(answer.code);
  return answer.value;
}

export function createFileProposals({ ledger, leases, workstreams, resolveLease, project }: ProposalPorts) {
  /** Fails for a file that Git ignores: no review would show it. */
  async function put(stream: AgentWorkstream, files: readonly LeaseFile[]): Promise<string> {
    const { owner, leaseId } = await resolveLease(stream);
    valueOf(await leases.continueWorkstream(owner, leaseId, stream.id));
    const made: string[] = [];
    for (const file of files) {
      const isThere = (await leases.readFile(owner, leaseId, file.path)).ok;
      valueOf(await leases.writeFile(owner, leaseId, file));
      if (!isThere) made.push(file.path);
    }
    const { review } = await workstreams.observe(stream, stream.revision);
    const shown = new Set(review?.entries.map(({ path }) => path));
    if (review && made.some((path) => !shown.has(path))) throw new Error('automation_destination_ignored');
    return stream.id;
  }

  /** Null when the scan has refused them. */
  async function filesIn(stream: AgentWorkstream): Promise<number | null> {
    const { review } = await workstreams.observe(stream, stream.revision);
    return review?.entries.length ?? null;
  }

  async function filesOf(stream: AgentWorkstream): Promise<LeaseFile[]> {
    const { review } = await workstreams.observe(stream, stream.revision);
    const { owner, leaseId } = await resolveLease(stream);
    const files: LeaseFile[] = [];
    for (const { path } of review?.entries ?? []) files.push(valueOf(await leases.readFile(owner, leaseId, path)));
    return files;
  }

  /** Undefined when the person has taken the work over already, which is noticed only now. */
  async function ifActive<Value>(
    stream: AgentWorkstream | undefined,
    read: (stream: AgentWorkstream) => Promise<Value>,
  ): Promise<Value | undefined> {
    try {
      return stream && (await read(stream));
    } catch (error) {
      if (ledger.workstreams.read(stream!)?.state === 'active') throw error;
      return undefined;
    }
  }

  async function discard(stream: AgentWorkstream): Promise<void> {
    const { token } = await workstreams.reviewDiscard(stream, stream.revision);
    await workstreams.confirmDiscard(stream, stream.revision, token);
  }

  /**
   * Answers the workstream in which the file waits: that of the task itself, or one for the results of all automations.
   * The latter moves on to a new copy with each result, so that the person can apply them to the project as it is.
   */
  async function propose(identity: AttemptIdentity, file: LeaseFile, who: CapturedSessionCaller): Promise<string> {
    const { ownerId, projectKey } = who;
    const { taskId } = identity;
    const active = ledger.workstreams.list(ownerId, projectKey).filter(({ state }) => state === 'active');
    const workspace = ledger.read(who).records.find(({ task }) => task.id === taskId)?.session?.workspace;
    const own = active.find(({ id }) => workspace?.kind === 'workstream' && workspace.id === id);
    // A copy in which the agent has changed nothing need not wait for the person.
    const count = await ifActive(own, filesIn);
    if (own && count !== undefined && count !== 0) return await put(own, [file]);

    const results = active.find(({ id }) => id.startsWith(RESULTS));
    const files = await ifActive(results, filesOf);
    const earlier = files && results;
    const { originRoot, workspaceId, ...facts } = await project(identity, who);
    who.assertCurrent();
    const key = crypto.randomUUID();
    const request = { taskId, attemptId: `output-${key}`, ...facts, mode: 'isolated', automation: true } as const;
    const stream = { id: `${RESULTS}${key}`, ownerId, projectKey };
    let made: AgentWorkstream;
    try {
      made = await workstreams.create(stream, leaseOwnerOf(who), { originRoot, workspaceId }, request, null, taskId);
    } catch (error) {
      // There may be no room for another copy.
      if (earlier) return await put(earlier, [file]);
      throw error;
    }
    try {
      await put(made, [...(files ?? []), file]);
    } catch (error) {
      await discard(made);
      throw error;
    }
    if (earlier) await discard(earlier);
    return made.id;
  }

  // Each takes over what the one before has made.
  return (identity: AttemptIdentity, file: LeaseFile, who: CapturedSessionCaller): Promise<string> =>
    withSessionReviewLock({ ...identity, taskId: RESULTS }, () => propose(identity, file, who));
}
