/** For tests: a store of ledgers over a fresh folder, and their texts as a plugin would write them. */
import {
  ledgerDocument,
  ledgerRecord,
  LEDGER_OWNER,
  LEDGER_PROJECT,
} from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { serializeTaskLedger } from './format.ts';
import { AgentLedgerStore, type AgentLedgerPorts } from './store.ts';

export function ledgerText(tasks: readonly string[] = ['task'], changed: Partial<TaskLedgerDocument> = {}): string {
  return serializeTaskLedger({ ...ledgerDocument(tasks.map((id) => ledgerRecord(id))), ...changed });
}

/** One process's store. Give several the same folder to have them work against each other. */
export function testLedgers(folder = temporaryFolder(), ports: Partial<AgentLedgerPorts> = {}) {
  const changes: string[] = [];
  const store = new AgentLedgerStore(folder, {
    projectKey: () => LEDGER_PROJECT,
    projects: () => [LEDGER_PROJECT],
    changed: (owner, digest) => changes.push(`${owner} ${digest}`),
    ...ports,
  });
  return { folder, store, changes, owner: LEDGER_OWNER };
}
