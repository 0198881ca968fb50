/** Hands automations' work to the one plugin that runs agents, in the window that was elected for it. */
import { randomBytes } from 'node:crypto';
import { AGENT_AUTOMATION_LIMITS } from '#contracts/plugin-api/agents/automations/limits.ts';
import {
  isAutomationTaskResult,
  type AgentAutomation,
  type AutomationSessionIdentity,
  type AutomationTaskResult,
} from '#contracts/plugin-api/agents/automations/records.ts';
import type {
  AutomationInvocationClaim,
  AutomationOutputOperation,
} from '#contracts/plugin-api/agents/automations/views.ts';
import { agentAutomationChannels } from '#contracts/shared/channels/agents/automations.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';

const { onInvoke, onCancel, onFinished } = agentAutomationChannels.agentAutomations;

type AssertCurrent = () => void;

export interface AutomationLaunch {
  readonly taskId: string;
  readonly attemptId: string;
  readonly generation: number;
  readonly providerId: string;
  readonly model: string;
  readonly workspaceMode: 'isolated-worktree' | 'read-only' | 'direct-confirmed';
}

/**
 * Omit on a union would keep just the keys that all members share. The conditional type applies it
 * to each kind of claim separately, so that kind still decides which fields are there.
 */
type Claim = AutomationInvocationClaim extends infer Each
  ? Each extends unknown
    ? Omit<Each, 'id' | 'source'>
    : never
  : never;

interface PendingInvocation {
  readonly sender: Page;
  readonly claim: AutomationInvocationClaim;
  readonly assertCurrent: AssertCurrent;
  /** Empty once claimed. */
  ticket: string;
  /**
   * Null until a provider claims the invocation; from then on just that provider can read it or
   * give its result.
   */
  provider: string | null;
  providerCurrent: AssertCurrent;
  /**
   * Set by authorizeLaunch and compared in result, which ties the reported task to the session
   * that was let in.
   */
  launch?: Pick<AutomationLaunch, 'taskId' | 'attemptId' | 'generation'>;
  readonly settle: (result: AutomationTaskResult) => void;
  readonly reject: (error: Error) => void;
  readonly release: () => void;
}

const stale = (): Error => new Error('automation_invocation_stale');

/**
 * Each invocation waits in one map from the event that announces it until it is settled or
 * rejected. The window gets an id and a ticket, trades the ticket for the claim, has its launch
 * authorized when the claim is not an output, and then reports a result. Removal from the map
 * comes before the promise is settled, so an invocation ends once, whichever of result, failure,
 * abort or disposal arrives first.
 */
export class AgentAutomationInvocationRelay {
  readonly #pending = new Map<string, PendingInvocation>();
  /** Aborted once the window's page has gone. */
  readonly #terminated: (sender: Page) => AbortSignal;

  constructor(terminated: (sender: Page) => AbortSignal) {
    this.#terminated = terminated;
  }

  execute(
    sender: Page,
    request: {
      readonly projectKey: string;
      readonly runId: string;
      readonly automation: AgentAutomation;
      readonly signal: AbortSignal;
    },
    assertCurrent: AssertCurrent,
  ): Promise<AutomationTaskResult> {
    const { projectKey, runId, automation, signal } = request;
    return this.#invoke(sender, { kind: 'start', projectKey, runId, automation }, signal, assertCurrent);
  }

  continue(
    sender: Page,
    request: {
      readonly projectKey: string;
      readonly wakeupId: string;
      readonly session: AutomationSessionIdentity;
      readonly prompt: string;
      readonly signal: AbortSignal;
    },
    assertCurrent: AssertCurrent,
  ): Promise<AutomationTaskResult> {
    // The wake-up's id serves as the run id, so authorize finds a continuation the same way as a
    // started run.
    const { projectKey, wakeupId: runId, session, prompt, signal } = request;
    return this.#invoke(sender, { kind: 'continue', projectKey, runId, session, prompt }, signal, assertCurrent);
  }

  output(
    sender: Page,
    projectKey: string,
    taskId: string,
    operation: AutomationOutputOperation,
    input: Readonly<Record<string, unknown>>,
    signal: AbortSignal,
    assertCurrent: AssertCurrent,
  ): Promise<AutomationTaskResult> {
    // A fresh run id for each output keeps it apart from other pending invocations, since
    // authorize searches by run id.
    const runId = `output-${crypto.randomUUID()}`;
    const claim = { kind: 'output', projectKey, runId, taskId, operation, input } as const;
    return this.#invoke(sender, claim, signal, assertCurrent);
  }

  /** Whoever has the ticket gets the work, once. */
  claim(
    sender: Page,
    provider: string,
    projectKey: string,
    ticket: string,
    providerCurrent: AssertCurrent,
  ): AutomationInvocationClaim {
    // Claimed invocations have an empty ticket, so an empty one must not match, or it would find
    // them.
    const found = [...this.#pending.values()].find((each) => ticket !== '' && each.ticket === ticket);
    if (found?.sender !== sender || found.provider !== null || found.claim.projectKey !== projectKey) throw stale();
    // Both checks may throw, so they come before the fields change; a claim that fails here leaves
    // the ticket usable.
    found.assertCurrent();
    providerCurrent();
    found.provider = provider;
    found.providerCurrent = providerCurrent;
    found.ticket = '';
    // A copy, so that the receiver cannot alter the claim against which later calls are compared.
    return structuredClone(found.claim);
  }

  result(sender: Page, provider: string, projectKey: string, id: string, result: unknown): void {
    const found = this.#claimed(sender, provider, projectKey, (claim) => claim.id === id);
    if (!isAutomationTaskResult(result)) throw stale();
    const { claim, launch } = found;
    // Started and continued work must have had its launch authorized for this very task. Without a
    // launch the left side is undefined, which matches no task id. Outputs start no session and
    // are exempt.
    if (claim.kind !== 'output' && launch?.taskId !== result.taskId) throw new Error('automation_launch_required');
    assertBothCurrent(found);
    // Taken out before settling, so a second result for the same id is stale, and a later abort no
    // longer reaches it.
    this.#remove(found);
    sendEvent(sender, onFinished, id);
    found.settle(structuredClone(result));
  }

  readClaim(sender: Page, provider: string, projectKey: string, id: string): AutomationInvocationClaim {
    return this.#read(this.#claimed(sender, provider, projectKey, (claim) => claim.id === id));
  }

  authorize(sender: Page, provider: string, projectKey: string, runId: string): AutomationInvocationClaim {
    return this.#read(this.#claimed(sender, provider, projectKey, (claim) => claim.runId === runId));
  }

  /** Lets one session start for the invocation, and only as the automation or the wake-up has it. */
  authorizeLaunch(
    sender: Page,
    provider: string,
    projectKey: string,
    runId: string,
    launch: AutomationLaunch,
  ): AutomationInvocationClaim {
    const claim = this.authorize(sender, provider, projectKey, runId);
    // The claim from authorize is a copy; the launch has to be recorded on the pending entry
    // itself.
    const found = this.#pending.get(claim.id)!;
    const { taskId, attemptId, generation } = launch;
    const isWhole = taskId !== '' && attemptId !== '' && Number.isSafeInteger(generation) && generation > 0;
    if (claim.kind === 'output' || !isWhole) throw new Error('automation_launch_invalid');
    if (claim.kind === 'start') {
      const { agent, model, workspaceMode } = claim.automation;
      const isSame = launch.providerId === agent && launch.model === model && launch.workspaceMode === workspaceMode;
      if (!isSame) throw new Error('automation_task_rights_mismatch');
    } else {
      const { session } = claim;
      // A continuation keeps owner, project and task but needs a new attempt and a higher
      // generation. If the session had generation 3, a launch with 4 and another attempt id
      // passes, while one with 3 is stale.
      const follows =
        session.ownerId === provider &&
        session.projectKey === projectKey &&
        session.taskId === taskId &&
        session.attemptId !== attemptId &&
        generation > session.generation;
      if (!follows) throw new Error('automation_session_stale');
    }
    // Repeating the identical launch is allowed and changes nothing; a different task, attempt or
    // generation is refused once one is recorded.
    const known = found.launch;
    const isOther =
      known && (known.taskId !== taskId || known.attemptId !== attemptId || known.generation !== generation);
    if (isOther) throw new Error('automation_launch_consumed');
    found.launch = { taskId, attemptId, generation };
    return claim;
  }

  /** The window has nobody for it. */
  refuse(sender: Page, id: string, code: string): void {
    // Needs just the right window, because there may be no provider that could have claimed it.
    const found = this.#pending.get(id);
    if (found?.sender !== sender) throw stale();
    this.#cancel(found, code);
  }

  fail(sender: Page, provider: string, projectKey: string, id: string, code: string): void {
    const found = this.#pending.get(id);
    // Before the claim, a provider in the window may report the failure; afterwards just the one
    // that claimed it.
    const isOwn = found?.sender === sender && (found.provider === null || found.provider === provider);
    if (!found || !isOwn || found.claim.projectKey !== projectKey) throw stale();
    this.#cancel(found, code);
  }

  dispose(): void {
    // Cancelling deletes from the map during the loop, which a Map iterator allows without
    // skipping the remaining entries.
    for (const found of this.#pending.values()) this.#cancel(found, 'automation_cancelled');
  }

  /**
   * Being async, it turns a failing check or a full map into a rejected promise, so callers have
   * one path for errors.
   */
  async #invoke(
    sender: Page,
    asked: Claim,
    signal: AbortSignal,
    assertCurrent: AssertCurrent,
  ): Promise<AutomationTaskResult> {
    assertCurrent();
    const isFull = this.#pending.size >= AGENT_AUTOMATION_LIMITS.invocations;
    if (sender.destroyed || signal.aborted || isFull) throw new Error('automation_executor_unavailable');
    const id = `automation-invocation-${crypto.randomUUID()}`;
    const ticket = `automation-ticket-${randomBytes(32).toString('hex')}`;
    const { promise, resolve, reject } = Promise.withResolvers<AutomationTaskResult>();
    // Ends with the caller's signal or with the window's page, whichever comes first.
    const ended = AbortSignal.any([signal, this.#terminated(sender)]);
    const abort = (): void => this.#cancel(invocation, 'automation_cancelled');
    const invocation: PendingInvocation = {
      sender,
      claim: structuredClone({ ...asked, id, source: 'automation' }) as AutomationInvocationClaim,
      assertCurrent,
      ticket,
      provider: null,
      // Does nothing until claim puts the provider's own check here.
      providerCurrent: () => undefined,
      settle: resolve,
      reject,
      release: () => ended.removeEventListener('abort', abort),
    };
    // Pending before the event goes out, so that the ticket is already valid when the window
    // answers.
    this.#pending.set(id, invocation);
    ended.addEventListener('abort', abort, { once: true });
    try {
      // A signal that is already aborted fires no further event, so the listener would never run.
      // This happens when the page's signal had ended before the two were joined.
      if (ended.aborted) abort();
      else sendEvent(sender, onInvoke, { id, ticket });
    } catch (error) {
      // An event that could not be sent leaves no entry behind to count against the limit.
      this.#remove(invocation);
      reject(error instanceof Error ? error : new Error('automation_delivery_failed'));
    }
    return promise;
  }

  #claimed(
    sender: Page,
    provider: string,
    projectKey: string,
    isWanted: (claim: AutomationInvocationClaim) => boolean,
  ): PendingInvocation {
    // A wrong window, provider or project gives the same stale error as an unknown id. An
    // unclaimed invocation fails too, as its provider is null.
    const found = [...this.#pending.values()].find(({ claim }) => isWanted(claim));
    if (found?.sender !== sender || found.provider !== provider || found.claim.projectKey !== projectKey) throw stale();
    return found;
  }

  #read(found: PendingInvocation): AutomationInvocationClaim {
    assertBothCurrent(found);
    return structuredClone(found.claim);
  }

  #cancel(found: PendingInvocation, code: string): void {
    // False means that someone else has ended it already, so neither the event nor the rejection
    // is repeated.
    if (!this.#remove(found)) return;
    sendEvent(found.sender, onCancel, found.claim.id);
    found.reject(new Error(code));
  }

  #remove(found: PendingInvocation): boolean {
    // Drops the abort listener even if the entry has gone; doing so twice is harmless.
    found.release();
    return this.#pending.delete(found.claim.id);
  }
}

/**
 * Throws when the window's or the provider's check no longer passes; callers run it before they
 * hand out a claim or accept a result.
 */
function assertBothCurrent({ assertCurrent, providerCurrent }: PendingInvocation): void {
  assertCurrent();
  providerCurrent();
}
