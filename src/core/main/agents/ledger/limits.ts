import { PLUGIN_TASK_STORE_LIMITS } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';

/** Of any document in the ledgers' directory. */
export const AGENT_LEDGER_MAX_BYTES = Math.max(TASK_LEDGER_LIMITS.fileBytes, PLUGIN_TASK_STORE_LIMITS.storeBytes);

/** Of reviewed turns. More take the place of the oldest. */
export const LEDGER_REVIEW_LIMITS = Object.freeze({
  /** A task's transcript and attachments need the rest of the content that it may name. */
  turnsPerTask: 896,
  /** Of a whole ledger, in about as many characters. Sessions need the rest of it. */
  chars: 8 * 1024 * 1024,
});

/** Room for a task's last state, its ended attempt and the events that tell of both. */
export const TASK_LEDGER_TERMINAL_RESERVE = Object.freeze({ perTaskBytes: 8 * 1024 });

/** A directory's watcher can miss what is made in it, so the files' times are also looked at this often. */
export const FOREIGN_LEDGER_RECONCILE_MS = 10_000;

/** A publication of another process is a few file changes, told as one. */
export const FOREIGN_LEDGER_SETTLE_MS = 50;
