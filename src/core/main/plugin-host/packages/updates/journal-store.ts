/*
 * Gives the journal state its file: a size-limited, versioned document that is read, published
 * whole and changed under a lease on its path. One `writable` flag, shared by `read` and `write`,
 * goes from true to false and never back.
 */
import { join } from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { underJournalLease } from '../../../filesystem/durable/shared-journal.ts';
import { VersionedDocumentStore } from '../../../filesystem/durable/versioned-document-store.ts';
import type { PluginUpdateJournalStore, StoredUpdateJournal } from './contract.ts';
import {
  PLUGIN_UPDATE_JOURNAL_FILENAME,
  PLUGIN_UPDATE_JOURNAL_MAX_BYTES,
  PLUGIN_UPDATE_SCHEMA_VERSION,
} from './limits.ts';

export function pluginUpdateJournalPath(directory: string): string {
  return join(directory, PLUGIN_UPDATE_JOURNAL_FILENAME);
}

/** A file that is damaged or newer is never written over. */
export function createPluginUpdateJournalStore(directory: string): PluginUpdateJournalStore {
  const file = pluginUpdateJournalPath(directory);
  const document = new VersionedDocumentStore({
    file,
    maxBytes: PLUGIN_UPDATE_JOURNAL_MAX_BYTES,
    schema: { version: PLUGIN_UPDATE_SCHEMA_VERSION, parse },
  });
  let writable = true;
  return {
    get writable() {
      return writable;
    },
    read() {
      const { status, value } = document.read();
      // An absent file stays writable, so that the first write can create it. Any other status but
      // 'current' stops writing for the life of this store.
      if (status !== 'absent' && status !== 'current') writable = false;
      return value;
    },
    write(next) {
      // Once the flag is off, `&&=` skips the publishing altogether; a publish that fails turns it
      // off too.
      writable &&= document.publishSync(`${JSON.stringify(next, null, 2)}\n`).ok;
    },
    exclusive: (work) => underJournalLease([file], work),
  };
}

function parse(text: string): StoredUpdateJournal | null {
  const value: unknown = JSON.parse(text);
  return isPlainRecord(value) && value['schemaVersion'] === PLUGIN_UPDATE_SCHEMA_VERSION ? value : null;
}
