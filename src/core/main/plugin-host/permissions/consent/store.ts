import { existsSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { holdCrossProcessFilesSync } from '../../../filesystem/durable/file-lease.ts';
import { damagedCopyOf, VersionedDocumentStore } from '../../../filesystem/durable/versioned-document-store.ts';
import { watchJournal } from '../../../filesystem/watch/journal-watch.ts';
import {
  createPluginSchemaStateStore,
  PLUGIN_SCHEMA_STATE_FILENAME,
  pluginOfSubjectKey,
} from '../../packages/migration/state-store.ts';
import type { PluginConsentDocument, PluginConsentStore } from './contract.ts';
import { MAX_JOURNAL_BYTES, PLUGIN_CONSENT_JOURNAL_FILENAME, PLUGIN_CONSENT_SCHEMA_VERSION } from './limits.ts';

function parseDocument(text: string): PluginConsentDocument | null {
  const document: unknown = JSON.parse(text);
  if (!isRecord(document) || document['schemaVersion'] !== PLUGIN_CONSENT_SCHEMA_VERSION) return null;
  const { installations, installationIds } = document;
  const isWhole = isRecord(installations) && Object.values(installations).every(isRecord) && isRecord(installationIds);
  return isWhole ? (document as unknown as PluginConsentDocument) : null;
}

/** The journal's file. One that is newer is never written over; one that is damaged or older is set aside, and kept. */
export function createPluginConsentJournalStore(directory: string): PluginConsentStore {
  const file = path.join(directory, PLUGIN_CONSENT_JOURNAL_FILENAME);
  const stored = new VersionedDocumentStore({
    file,
    maxBytes: MAX_JOURNAL_BYTES,
    mode: 0o600,
    setsDamagedAside: true,
    schema: { version: PLUGIN_CONSENT_SCHEMA_VERSION, parse: parseDocument },
  });
  /**
   * Without a file beside the one set aside, the process ended before it could write its own. The versions of plugins'
   * data are stored by installations that only the journal names.
   */
  const wasThere = (): boolean =>
    existsSync(damagedCopyOf(file)) || existsSync(path.join(directory, PLUGIN_SCHEMA_STATE_FILENAME));
  let writable = true;
  let unreadable = false;
  let held = false;
  return {
    get writable() {
      return writable;
    },
    get unreadable() {
      return unreadable;
    },
    installationOf(pluginId) {
      const rows = Object.entries(createPluginSchemaStateStore(directory).read().rows);
      const own = rows.flatMap(([key, row]) => (pluginOfSubjectKey(key) === pluginId ? [row] : []));
      return own.toSorted((one, other) => one.updatedAt - other.updatedAt).at(-1)?.installationId ?? null;
    },
    read() {
      // First, since another process may be about to write the very first journal.
      const isExpected = wasThere();
      const { status, value } = held ? stored.readUnderLease() : stored.read();
      if (status === 'future') writable = false;
      unreadable = status === 'absent' ? isExpected : status !== 'current';
      return value;
    },
    write(document) {
      writable &&= stored.publishSync(`${JSON.stringify(document, null, 2)}\n`).ok;
      return writable;
    },
    hold() {
      const lease = holdCrossProcessFilesSync([file]);
      held = true;
      return {
        release() {
          held = false;
          lease.release();
        },
      };
    },
    watch: (listener) => watchJournal(file, listener),
  };
}
