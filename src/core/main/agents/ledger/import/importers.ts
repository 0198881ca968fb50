/** Makes a current ledger of one that a plugin once kept in its own data. */
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { codeOf, type LedgerRefusalCode } from '../errors.ts';
import { parseTaskLedger, serializeTaskLedger } from '../format.ts';
import { salvageTaskLedger } from '../upgrade.ts';
import { legacyLedgerRelinkReport, recordsOf, taskIdOf, type LegacyRelinkMark } from './relink-report.ts';
import { triageLegacyTaskLedger } from './triage.ts';

export type LedgerImport =
  | {
      readonly ok: true;
      readonly text: string;
      readonly storedVersion: number;
      /** Each step as "3->4", or "6-salvage" when bad records had to be dropped. */
      readonly migrations: readonly string[];
      readonly dropped: number;
      readonly relink?: readonly LegacyRelinkMark[];
    }
  | { readonly ok: false; readonly code: LedgerRefusalCode };

const refused = (code: LedgerRefusalCode): LedgerImport => Object.freeze({ ok: false, code });

/** Takes a legacy ledger whole, or else what can be saved of it. */
export function importTriaged(text: string): LedgerImport {
  try {
    const { value, storedVersion, migrations } = parseTaskLedger(text);
    return Object.freeze({ ok: true, text: serializeTaskLedger(value), storedVersion, migrations, dropped: 0 });
  } catch (error) {
    const code = codeOf(error);
    if (code !== 'ledger_schema_invalid') return refused(code);
  }
  try {
    const { value, storedVersion, dropped } = salvageTaskLedger(text);
    const migrations = Object.freeze([`${storedVersion}-salvage`]);
    return Object.freeze({ ok: true, text: serializeTaskLedger(value), storedVersion, migrations, dropped });
  } catch (error) {
    return refused(codeOf(error));
  }
}

/** The same after unknown members and paths have gone, with a report of what the person has to give again. */
export function importAgentTaskLedgerV3(text: unknown): LedgerImport {
  if (typeof text !== 'string' || Buffer.byteLength(text) > TASK_LEDGER_LIMITS.fileBytes) {
    return refused('ledger_limit_exceeded');
  }
  let legacy: unknown;
  try {
    legacy = JSON.parse(text);
  } catch {
    return refused('ledger_schema_invalid');
  }
  const { value, marks } = triageLegacyTaskLedger(legacy);
  const imported = importTriaged(JSON.stringify(value));
  if (!imported.ok) return imported;
  const kept = recordsOf(JSON.parse(imported.text)).flatMap((record) => taskIdOf(record) ?? []);
  return Object.freeze({ ...imported, relink: legacyLedgerRelinkReport(value, marks, kept) });
}

const SOURCE = Object.freeze({
  location: 'plugin-private-data',
  relativePath: 'tasks/ledger.json',
  /** The file is the one plugin's that has it. */
  ownerCapability: 'agent-orchestration',
  schemaVersions: Object.freeze([0, 1, 2, 3, 4, 5, 6]),
} as const);

function migration<Version extends 1 | 2 | 3>(version: Version, run: (text: string) => LedgerImport) {
  return Object.freeze({
    id: `agent-task-ledger.plugin-private-data.v${version}`,
    importer: `agent-task-ledger-importer@${version}`,
    target: 'agent-task-ledger',
    /** What was refused stays where it is, and the next importer gets it again. */
    recovery: 'keep-source',
    source: SOURCE,
    run,
  } as const);
}

/** Rows are only added: a file that one refused is tried again by the next, and one that was imported never is. */
export const AGENT_TASK_LEDGER_PRODUCT_MIGRATIONS = Object.freeze([
  migration(1, importTriaged),
  migration(2, importTriaged),
  migration(3, importAgentTaskLedgerV3),
]);
