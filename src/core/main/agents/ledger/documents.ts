/** The versioned document of each ledger, and how a stored text is judged. */
import {
  durableAgentTaskStoreIssue,
  NEUTRAL_TASK_STORE_OWNER,
} from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { AGENT_TASK_DURABLE_FORMAT } from '#contracts/plugin-api/agents/tasks/durable-tasks.ts';
import { TASK_LEDGER_SCHEMA_VERSION } from '#contracts/shared/ai-tasks/ledger/records.ts';
import type { DocumentSchema } from '../../filesystem/durable/document-contract.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import { storedLedgerVersion } from './format.ts';
import { AGENT_LEDGER_MAX_BYTES } from './limits.ts';
import { rollbackCopyOf, type LedgerPlace } from './places.ts';
import { createTaskLedgerPublishCheck, type TaskLedgerPublishCheck } from './publish-check.ts';
import { upgradeStoredTaskLedger } from './upgrade.ts';

/** The file is no ledger at all: it is too large, or no regular file. */
export class LedgerLimitError extends Error {
  override readonly name = 'LedgerLimitError';
}

function refuseNoLedger(error: unknown): never {
  const code = errorCode(error);
  if (code === 'EFBIG' || code === 'EISDIR') throw new LedgerLimitError('ledger_limit_exceeded', { cause: error });
  throw error;
}

const FILE = { maxBytes: AGENT_LEDGER_MAX_BYTES, mode: 0o600, onReadError: refuseNoLedger };

/** Judges each text once in a row: a text is read again and again while it stays as it is. */
function remembered(isSound: (text: string) => boolean): DocumentSchema<string>['parse'] {
  let last: { readonly text: string; readonly isSound: boolean } | null = null;
  return (text) => {
    if (last?.text !== text) {
      last = { text, isSound: false };
      last = { text, isSound: isSound(text) };
    }
    return last.isSound ? text : null;
  };
}

export interface LedgerDocument {
  readonly store: VersionedDocumentStore<string>;
  /** The owner's publish check; null for the tasks of the window. */
  readonly check: () => TaskLedgerPublishCheck | null;
}

export function createLedgerDocument(place: LedgerPlace): LedgerDocument {
  if (place.owner === NEUTRAL_TASK_STORE_OWNER) {
    const parse = remembered((text) => durableAgentTaskStoreIssue(text) === null);
    const schema = { version: AGENT_TASK_DURABLE_FORMAT, parse };
    return { store: new VersionedDocumentStore({ ...FILE, file: place.file, schema }), check: () => null };
  }
  let check = createTaskLedgerPublishCheck();
  const schema: DocumentSchema<string> = {
    version: TASK_LEDGER_SCHEMA_VERSION,
    storedVersion: storedLedgerVersion,
    parse: remembered((text) => check.prime(text) === null),
    upgrade(text) {
      const upgraded = upgradeStoredTaskLedger(text);
      if (!upgraded?.ok) return null;
      check = createTaskLedgerPublishCheck();
      return upgraded.text;
    },
    rollbackPath: (storedVersion) => rollbackCopyOf(place, storedVersion),
  };
  return { store: new VersionedDocumentStore({ ...FILE, file: place.file, schema }), check: () => check };
}

/** Reads whatever a file has, without judging or upgrading it. */
export function readLedgerSnapshot(file: string): { readonly text: string | null; readonly digest: string | null } {
  const schema = { version: 0, storedVersion: () => null, parse: (text: string) => text };
  const { text, digest } = new VersionedDocumentStore({ ...FILE, file, schema }).read();
  return { text, digest };
}
