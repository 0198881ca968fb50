/*
 * Connects automations and wake-ups of agents with sessions, search, schedules and the ledgers. A
 * delivery from the scheduler first waits for reconciliation and is then dispatched by the root
 * composition. Text that a run produces goes back through `reviewFile`, which finds the window and
 * the session of the task and proposes the change there. Rights are checked when a caller is
 * captured, and settings are read in the context of the page concerned. Shutdown disposes of the
 * root.
 */
import type { PluginScheduleDelivery } from '#contracts/plugin-api/schedules/deliveries.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { AutomationOutputs } from '../../../agents/automations/contract.ts';
import { createAgentProductivityRootComposition } from '../../../ipc/agents/productivity-root.ts';
import type { HostFeature } from '../../feature.ts';
import type { AgentLedgers } from './compose-agent-ledgers.ts';
import type { AgentSessions } from './compose-agent-sessions.ts';
import type { PluginSchedules } from '../compose-schedules.ts';
import type { PluginHostServices } from '../feature.ts';

export interface AgentProductivity extends HostFeature {
  /** Takes the runs of automations and wake-ups. */
  readonly runAutomation: (ownerId: string, delivery: PluginScheduleDelivery) => Promise<boolean>;
  readonly reconcile: (page: Page) => Promise<void>;
}

interface ProductivityNeighbours {
  readonly ledgers: AgentLedgers;
  readonly sessions: AgentSessions;
  readonly schedules: PluginSchedules;
}

export function composeAgentProductivity(
  host: PluginHostServices,
  { ledgers, sessions: feature, schedules: { schedules } }: ProductivityNeighbours,
): AgentProductivity {
  const { contexts, manager, registry, settings, windowOwnerId } = host;
  const { sessions, search, capture } = feature;
  const windows = (): readonly Page[] => registry.list().map(({ page }) => page);

  /** The text waits for the person in a copy of the project, as a change that they may apply. */
  const reviewFile: AutomationOutputs['reviewFile'] = async (ownerId, request) => {
    const { projectKey, taskId, path, text, signal } = request;
    // The proposal needs an open window of this owner. If it was closed in the meantime, the run
    // fails here before the ledger is read.
    const page = windows().find((each) => windowOwnerId(each) === ownerId);
    if (!page) throw new Error('automation_window_unavailable');
    const caller = sessions.core.taskCaller(page, projectKey, taskId);
    // The session is taken from the ledger's record of the task. No ledger, no such task and a
    // task without a session all end in the same stale error.
    const session = ledgers.bridge.readOptional(caller)?.records.find(({ task }) => task.id === taskId)?.session;
    if (!session) throw new Error('automation_session_stale');
    // An abort that came before this point keeps the file from being proposed at all.
    signal.throwIfAborted();
    return await sessions.propose(session, { path, content: text }, caller);
  };

  const root = createAgentProductivityRootComposition({
    sessions,
    search: (ownerId, projectKey, query, current) => {
      // Checks that the request still holds before searching. If this throws, no search is
      // started.
      current();
      return search.search(ownerId, projectKey, query);
    },
    contexts,
    // Only a stored `false` switches a feature off. A plugin without settings, or with a config
    // that lacks the key, gives `undefined !== false`, which is true, so features are on by
    // default.
    enabled: (page, ownerId, key) => contexts.run(page, () => settings.get().plugins[ownerId]?.config?.[key] !== false),
    taskOwners: ledgers.agentLedgerOwners,
    windows,
    automation: {
      userData: host.userDataDirectory,
      scheduler: schedules,
      // Adds the check of the `agent-orchestration` right to the sessions' own capture, so a
      // caller without it is denied before it reaches automations.
      capture(page, principal) {
        const caller = capture(page, principal);
        if (!manager.allows(caller.ownerId, 'agent-orchestration')) throw host.principals.principalDenied();
        return caller;
      },
      questions: host.questions,
      windowOwnerId,
      // Follows the lifetime of the page's resource scope, by which automations can learn that the
      // window has gone.
      terminated: (page) => host.rooms.resourcesFor(page).scope.signal,
      reviewFile,
    },
    reportFailure: host.reportFailure,
    ipc: host.channels,
  });

  return {
    async runAutomation(ownerId, delivery) {
      // Deliveries that arrive early wait here. If reconciliation rejects, the delivery is not
      // dispatched and the error reaches the scheduler's caller.
      await root.reconciled;
      return await root.host.dispatch(ownerId, delivery);
    },
    reconcile: root.reconcile,
    shutdown: { lifecycle: () => root.dispose() },
  };
}
