/** Where ledgers lie below their directory: one file for each owner and project. */
import path from 'node:path';
import { NEUTRAL_TASK_STORE_OWNER } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';

export interface LedgerPlace {
  readonly owner: string;
  readonly project: string;
  readonly file: string;
  /** Names the ledger in memory. */
  readonly key: string;
}

/** A name that the host keeps for itself: copies made before an upgrade lie under it. */
export const ROLLBACK_DIRECTORY = 'rollback';

/** A plugin's own directory. The window's tasks lie beside them, under a name that no plugin can have. */
export function isLedgerOwnerDirectory(name: unknown): name is string {
  return isPluginId(name) && name !== ROLLBACK_DIRECTORY;
}

/** A project's key is made of its folder's name, so it may hold letters of any language. */
const PROJECT_KEY = /^(?!\.{1,2}$)[\p{L}\p{M}\p{N}\ufffd._-]{1,80}$/u;

export function isLedgerProjectKey(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 80 && PROJECT_KEY.test(value);
}

export function ledgerPlace(directory: string, owner: string, project: unknown): LedgerPlace {
  if (owner !== NEUTRAL_TASK_STORE_OWNER && !isLedgerOwnerDirectory(owner))
    throw new Error('agent_ledger_owner_invalid');
  if (!isLedgerProjectKey(project)) throw new Error('agent_ledger_project_invalid');
  return { owner, project, file: path.join(directory, owner, `${project}.json`), key: `${owner}/${project}` };
}

export function rollbackCopyOf({ file, project }: LedgerPlace, storedVersion: number): string {
  return path.join(path.dirname(file), ROLLBACK_DIRECTORY, `${project}.schema-${storedVersion}.json`);
}
