/** Which open project an assistant's debug task belongs to, and whether the window may set breakpoints for it now. */
import type { TaskLedgerRecord } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { WindowWorkspaceContexts } from '../../../workspace/contexts.ts';
import type { GatewayAttempts } from '../../../plugin-host/runtime/sidecars/gateway.ts';
import { parseTaskLedger } from '../../ledger/format.ts';
import { identityOf } from '../../workspace/project/workspace-root.ts';

/**
 * What the owner check needs from its surroundings. The captured context must be the window's own,
 * since the ledgers are read inside its run and it is asserted current at the end.
 */
export interface DebugTaskPorts {
  readonly contexts: Pick<WindowWorkspaceContexts, 'capture'>;
  /** The open root that holds the folder, or null. */
  readonly workspaceRoot: (folder: string) => string | null;
  /** The plugins that may have ledgers. */
  readonly ledgerOwners: () => readonly string[];
  /** Of the project of the running call. */
  readonly readLedger: (owner: string) => { readonly text: string | null };
  /**
   * Asked only when breakpoints are to be set, and only after the ledger shows a live attempt.
   */
  readonly attempts: () => Promise<Pick<GatewayAttempts, 'ownsTask'>>;
}

const FIND_CAUSE = 'builtin/ide-find-cause';
const DEBUG_ACTIONS: readonly string[] = [FIND_CAUSE, 'builtin/ide-explain-stop', 'builtin/ide-breakpoint'];

/**
 * Setting needs all of these at once: the find-cause action in its preparing mode, an isolated
 * workspace, the mutate permission and a running task. A missing action or route makes the
 * comparison false instead of throwing.
 */
function mayPrepare({ task }: TaskLedgerRecord): boolean {
  const { action, state } = task;
  const route = action?.requirements.route;
  return (
    action?.actionId === FIND_CAUSE &&
    action.requestedMode === 'diagnose-and-prepare' &&
    route?.workspace === 'isolated' &&
    route.permissions.includes('mutate') &&
    state === 'running'
  );
}

/**
 * Builds a check that resolves to the project root or throws. Clearing needs only a known task of
 * this project, so it still works after the attempt has ended; setting also needs a live attempt
 * that this page owns.
 */
export function createIdeDebugTaskOwner(ports: DebugTaskPorts) {
  return async (page: Page, taskId: string, intent: 'set' | 'clear'): Promise<{ readonly projectRoot: string }> => {
    const frame = ports.contexts.capture(page);
    return await frame.run(async () => {
      const { folder } = frame;
      const projectRoot = folder === null ? null : ports.workspaceRoot(folder);
      if (folder === null || projectRoot === null) throw new Error('ide_debug_task_unavailable');
      // Searches the ledgers of all owners, because the caller gives only a task id. An owner
      // without a ledger text adds nothing.
      const found = ports.ledgerOwners().flatMap((owner) => {
        const { text } = ports.readLedger(owner);
        const records = text === null ? [] : parseTaskLedger(text).value.records;
        return records.filter(({ task }) => task.id === taskId).map((record) => ({ owner, record }));
      });
      // The id must be unique over all ledgers. Two records with the same id are refused like
      // none, since nothing here could tell which is meant.
      const [only, ...others] = found;
      if (!only || others.length > 0) throw new Error('ide_debug_task_unavailable');
      const { owner, record } = only;
      const { ownerPlugin, action, workspaceId, generation } = record.task;
      // The task may have been recorded under the root or under the opened folder, so either
      // identity will do.
      const isOfProject = [projectRoot, folder].some((each) => identityOf(each) === workspaceId);
      if (ownerPlugin !== 'builtin' || !DEBUG_ACTIONS.includes(action?.actionId ?? '') || !isOfProject) {
        throw new Error('ide_debug_task_project_mismatch');
      }
      if (intent === 'set') {
        // Only the last attempt counts. If the task is at generation 3 and that attempt at 2, it
        // is not live, and the gateway is not asked.
        const attempt = record.attempts.at(-1);
        const isLive = attempt?.endedAt === null && attempt.generation === generation;
        const isOwn = isLive && (await ports.attempts()).ownsTask(page, owner, taskId, attempt.id, generation);
        if (!mayPrepare(record) || !isOwn) throw new Error('ide_debug_attempt_unavailable');
      }
      // The window may have moved on during the await above, so the root is handed out only if the
      // captured context still holds.
      frame.assertCurrent();
      return { projectRoot };
    });
  };
}
