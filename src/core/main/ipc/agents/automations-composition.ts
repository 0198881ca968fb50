/** Automations for the host: the rights of their callers, their window, their question, and the sessions they start. */
import type { AgentAutomationView } from '#contracts/plugin-api/agents/automations/views.ts';
import { agentAutomationChannels } from '#contracts/shared/channels/agents/automations.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { findMessage, type MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import path from 'node:path';
import type { AutomationOutputs } from '../../agents/automations/contract.ts';
import { AgentAutomationHost } from '../../agents/automations/host.ts';
import { AutomationPermissions } from '../../agents/automations/permissions.ts';
import { createAutomationRelayOutputs, type ElectedWindow } from '../../agents/automations/relay-outputs.ts';
import { AgentAutomationInvocationRelay, type AutomationLaunch } from '../../agents/automations/relay.ts';
import { createAutomationStore } from '../../agents/automations/store.ts';
import type { AgentSessionLedgerBridge } from '../../agents/ledger/bridge/bridge.ts';
import type { AgentSessionBinding } from '../../agents/sessions/contract.ts';
import type { SessionLaunchGuard } from '../../agents/sessions/service/contract.ts';
import type { PluginScheduleService } from '../../scheduling/service.ts';
import type { WindowWorkspaceContexts } from '../../workspace/contexts.ts';
import type { WindowQuestions } from '../../filesystem/access/window-questions.ts';

/** The plugin that runs agents, in one window. */
export interface AutomationCaller {
  readonly ownerId: string;
  readonly projectKey: string;
  readonly signal: AbortSignal;
  /**
   * Returns nothing, so it can only report a stale caller by throwing. Call it again after an
   * await, before acting on the caller's behalf.
   */
  assertCurrent(): void;
}

export interface CapturedAutomationCaller extends AutomationCaller {
  /** The window's folder. */
  readonly root: string;
}

export interface AgentAutomationsPorts {
  readonly userData: string;
  readonly scheduler: PluginScheduleService;
  readonly capture: (sender: Page, principal: PluginPrincipal) => AutomationCaller;
  readonly contexts: Pick<WindowWorkspaceContexts, 'capture' | 'projectKey'>;
  readonly questions: Pick<WindowQuestions, 'ask'>;
  readonly ledger: Pick<AgentSessionLedgerBridge, 'entry'>;
  readonly windows: () => readonly Page[];
  /**
   * Must give the same ids that the scheduler passes as owner, since elected finds the window by
   * comparing the two.
   */
  readonly windowOwnerId: (page: Page) => string;
  /** Aborted once the window's page has gone. */
  readonly terminated: (page: Page) => AbortSignal;
  /** Undefined while nobody can tell. */
  readonly enabled: (projectKey: string) => boolean | undefined;
  readonly reviewFile: AutomationOutputs['reviewFile'];
  readonly changed?: (projectKey: string) => void;
  readonly log: (code: string, error?: unknown) => void;
  readonly now?: () => number;
}

type LedgerSession = NonNullable<ReturnType<AgentSessionLedgerBridge['entry']>['session']>;

/**
 * Falls back to the key itself when the catalogue has no such message, so the question still has a
 * text to show.
 */
const bothLanguages = (key: MessageKey) => findMessage(key) ?? key;

/**
 * Kinds other than workstream and read-only end up as direct-confirmed, so a new kind of workspace
 * would count as that until it gets a case here.
 */
function workspaceModeOf({ workspace }: AgentSessionBinding): AutomationLaunch['workspaceMode'] {
  if (workspace.kind === 'workstream') return 'isolated-worktree';
  return workspace.kind === 'read-only' ? 'read-only' : 'direct-confirmed';
}

function isSameWorkspace(left: AgentSessionBinding['workspace'], right: LedgerSession['workspace']): boolean {
  return left.kind === right.kind && left.id === right.id;
}

/** All that the person agrees to, to the letter. */
function reviewDetail({ automation, digest, diff }: AgentAutomationView): string {
  const definition = [automation?.title, digest, JSON.stringify(automation, null, 2)];
  // The comparison is added only when there is a diff. The order is then title, digest,
  // definition, 'Previous:' with the old text, and 'Current:' with the new one.
  return [...definition, ...(diff ? ['Previous:', diff.before, 'Current:', diff.after] : [])].join('\n');
}

export type AgentAutomationsComposition = ReturnType<typeof createAgentAutomationsIpcComposition>;

export function createAgentAutomationsIpcComposition(ports: AgentAutomationsPorts) {
  const { userData, scheduler, contexts, windowOwnerId, ledger, enabled, log, now = Date.now } = ports;
  const personalDirectory = path.join(userData, 'automations');
  const store = createAutomationStore(userData);
  const permissions = new AutomationPermissions(store);
  const relay = new AgentAutomationInvocationRelay(ports.terminated);
  // Holds the very objects that capture returned, so review can tell them from others with the
  // same fields. The set is weak and does not keep a caller alive.
  const captured = new WeakSet<AutomationCaller>();
  const windows = (): readonly Page[] => ports.windows().filter((page) => !page.destroyed);
  // Only an explicit false counts as off. Undefined, while nobody can tell, does not.
  const isOff = (projectKey: string): boolean => enabled(projectKey) === false;

  // The try is inside the loop so that one closing window does not keep the rest from hearing. The
  // port's own listener is called once afterwards, also when no window matched.
  function changed(projectKey: string): void {
    for (const page of windows()) {
      try {
        if (contexts.projectKey(page) !== projectKey) continue;
        sendEvent(page, agentAutomationChannels.agentAutomations.onChanged);
      } catch {
        // The window is closing.
      }
    }
    ports.changed?.(projectKey);
  }

  // Finds the window behind an owner id and proves that it may act for the project. The check
  // covers the captured frame, the window's present project and the scheduler's choice of owner.
  // It runs once here, and is returned so that the relay can repeat it later, when any of the
  // three may have changed.
  function elected(ownerId: string, projectKey: string): ElectedWindow {
    const sender = windows().find((page) => windowOwnerId(page) === ownerId);
    if (!sender) throw new Error('automation_window_unavailable');
    const frame = contexts.capture(sender);
    const assertCurrent = (): void => {
      frame.assertCurrent();
      const isElected = scheduler.owns(ownerId, { rootGrantId: null, projectKey });
      if (contexts.projectKey(sender) !== projectKey || !isElected) throw new Error('automation_election_stale');
    };
    assertCurrent();
    return { sender, windowId: sender.id, assertCurrent };
  }

  // The host knows owners, not pages. Its callbacks therefore elect the window anew for each piece
  // of work instead of keeping one.
  const host = new AgentAutomationHost({
    store,
    scheduler,
    enabled,
    now,
    changed,
    log,
    async execute(ownerId, request) {
      const { sender, assertCurrent } = elected(ownerId, request.projectKey);
      return await relay.execute(sender, request, assertCurrent);
    },
    async continueTask(ownerId, { session, ...request }) {
      if (!session) throw new Error('automation_session_stale');
      const { sender, assertCurrent } = elected(ownerId, request.projectKey);
      // The relay reports a failure as an outcome, while this callback reports it by throwing. An
      // outcome without a code, such as outcome_unknown, becomes automation_execution_failed.
      const { outcome, code } = await relay.continue(sender, { ...request, session }, assertCurrent);
      if (outcome !== 'succeeded') throw new Error(code ?? 'automation_execution_failed');
    },
    outputs: createAutomationRelayOutputs(relay, elected, ports.reviewFile),
  });

  function capture(sender: Page, principal: PluginPrincipal): CapturedAutomationCaller {
    const base = ports.capture(sender, principal);
    const frame = contexts.capture(sender);
    const { folder } = frame;
    // A window without a folder has no root to give, and one whose project differs from the
    // caller's would mix two projects. Both are refused before a caller is made.
    if (folder === null || contexts.projectKey(sender) !== base.projectKey) {
      throw new Error('automation_project_unavailable');
    }
    const { ownerId, projectKey, signal } = base;
    const assertCurrent = (): void => {
      base.assertCurrent();
      frame.assertCurrent();
    };
    // Frozen, so that project, root and check cannot be exchanged once the object is in the set
    // that review consults.
    const caller = Object.freeze({ ownerId, projectKey, signal, root: folder, assertCurrent });
    captured.add(caller);
    return caller;
  }

  // True only for the answer 'enable'; dismissing gives 'cancel' and therefore false. A missing
  // automation, a disabled project or a caller that capture did not make throws before the person
  // is asked.
  async function review(sender: Page, caller: AutomationCaller, view: AgentAutomationView): Promise<boolean> {
    const frame = contexts.capture(sender);
    caller.assertCurrent();
    if (!view.automation || isOff(caller.projectKey)) throw new Error('automation_feature_disabled');
    if (!captured.has(caller)) throw new Error('automation_invocation_stale');
    const question = {
      title: bothLanguages('ai.automationReviewTitle'),
      hint: bothLanguages('ai.automationReviewHint'),
      detail: reviewDetail(view),
      options: [{ id: 'enable', label: bothLanguages('ai.automationEnable'), primary: true }],
      dismissId: 'cancel',
    };
    const answer = await frame.run(() => ports.questions.ask(question, caller.signal));
    // The question may stay open for long. Both checks are repeated so that an agreement is not
    // used for a window or caller that has changed meanwhile.
    frame.assertCurrent();
    caller.assertCurrent();
    return answer === 'enable';
  }

  // False means that the launch carries no run id and is no concern of automations. With one, the
  // result is true or an error. Rights are bound last, after the relay has accepted the launch, so
  // a refused launch leaves no receipt behind.
  const authorizeLaunch: SessionLaunchGuard = async (request, caller, binding) => {
    const { automationRunId: runId } = request;
    if (runId === undefined) return false;
    const { sender, ownerId, projectKey } = caller;
    if (typeof runId !== 'string' || isOff(projectKey)) throw new Error('automation_invocation_stale');
    caller.assertCurrent();
    const claim = relay.authorize(sender, ownerId, projectKey, runId);
    if (claim.kind === 'output') throw new Error('automation_launch_invalid');
    const { task } = ledger.entry(binding);
    const isAutomations = task.origin?.entrypoint === 'automation';
    let inherited: ReturnType<AutomationPermissions['read']> = null;
    if (claim.kind === 'start') {
      // The task must come from an automation and name this very run as its goal: a claim for run
      // A does not admit a task whose goal is run B.
      if (!isAutomations || task.goalRef.id !== claim.runId) throw new Error('automation_task_rights_mismatch');
    } else {
      // Read under the earlier session, because the new attempt has no receipt of its own yet.
      inherited = permissions.read(claim.session);
      const { session } = ledger.entry(claim.session, true);
      const isSame =
        session?.attemptId === claim.session.attemptId &&
        session.generation === claim.session.generation &&
        session.providerId === binding.providerId &&
        session.selection.model === binding.selection.model &&
        isSameWorkspace(binding.workspace, session.workspace);
      // The ledger must still hold the attempt and generation that the claim names, and the new
      // binding must keep provider, model and workspace. If the ledger has moved on to generation
      // 2, a claim for generation 1 fails. A missing session fails at the first comparison.
      if (!isSame) throw new Error('automation_session_stale');
      // An automation's task may not continue without its receipt. Another task may: nothing is
      // bound for it then, and permissionPolicy gives null.
      if (isAutomations && !inherited) throw new Error('automation_rights_missing');
    }
    const { taskId, attemptId, generation, providerId, selection } = binding;
    const workspaceMode = workspaceModeOf(binding);
    const launch = { taskId, attemptId, generation, providerId, model: selection.model, workspaceMode };
    relay.authorizeLaunch(sender, ownerId, projectKey, runId, launch);
    // A first start takes its tools from the claimed automation. A continuation passes on the
    // tools and digest of the earlier receipt, so waking up neither widens nor narrows them.
    if (claim.kind === 'start') permissions.bind(binding, claim.automation.tools, claim.automation.digest);
    else if (inherited) permissions.bind(binding, inherited.tools, inherited.digest);
    return true;
  };

  /** Null where it has no opinion. */
  function permissionPolicy(binding: AgentSessionBinding, toolName: string): 'allow' | 'deny' | null {
    // A receipt settles each tool either way: with Read and Grep in it, Read is allowed and Bash
    // denied.
    const receipt = permissions.read(binding);
    if (receipt) return receipt.tools.includes(toolName) ? 'allow' : 'deny';
    // An automation's task without a receipt is denied each tool, which covers the time before
    // authorizeLaunch has bound one.
    return ledger.entry(binding).task.origin?.entrypoint === 'automation' ? 'deny' : null;
  }

  return Object.freeze({
    host,
    relay,
    permissions,
    personalDirectory,
    ipc: { host, relay, sessions: ledger, personalDirectory, capture, review },
    capture,
    elected,
    authorizeLaunch,
    permissionPolicy,
    // The relay goes first: that rejects the invocations still open, which the host's execute and
    // continueTask may be waiting for.
    async dispose() {
      relay.dispose();
      await host.dispose();
    },
  });
}
