import { rename } from 'node:fs/promises';
import path from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import { withCrossProcessFileLease } from '../../filesystem/durable/file-lease.ts';
import { jsonVersion } from '../../filesystem/durable/json-version.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';
import { DraftFiles } from './drafts.ts';
import { MAX_SESSION_BYTES } from './limits.ts';
import { sessionAt } from './moved-session.ts';
import { sanitizeSession, type StoredSession, type StoredTab } from './sanitize-session.ts';

/** The stored session of one project. Other processes change it too: read and publish inside `underLease`. */
export class SessionFile {
  readonly #folder: string | null;
  readonly #directory: string;
  readonly #file: string;
  readonly #document: VersionedDocumentStore<StoredSession>;

  constructor(folder: string | null, directory: string) {
    this.#folder = folder;
    this.#directory = directory;
    this.#file = path.join(directory, 'session.json');
    this.#document = sessionDocument(this.#file);
  }

  underLease<T>(work: () => Promise<T>): Promise<T> {
    return withCrossProcessFileLease(this.#file, work);
  }

  /**
   * The stored session. One that this build can't read is set aside, so that new work can be stored; the unsaved texts
   * lie in files of their own and come back from there.
   */
  async read(): Promise<StoredSession | null> {
    const { status, value } = this.#document.readUnderLease();
    if (status !== 'damaged' && status !== 'future') return value && sessionAt(this.#folder, value);
    const aside = `${this.#file}.${status}-${Date.now()}`;
    await rename(this.#file, aside);
    console.error(`[workspace] the stored session could not be read and was kept as ${aside}`);
    const rescued = rescuedSession(this.#folder, await new DraftFiles(this.#directory).list());
    if (rescued) await this.publish(rescued);
    return rescued;
  }

  async publish(session: StoredSession): Promise<void> {
    const result = await this.#document.replaceUnderLease(() => serialised(session));
    if (result && !result.ok) throw new Error('workspace_session_unreadable');
  }
}

export const serialised = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;

export function sessionDocument(file: string): VersionedDocumentStore<StoredSession> {
  return new VersionedDocumentStore({
    file,
    maxBytes: MAX_SESSION_BYTES,
    schema: { version: 1, storedVersion: jsonVersion, parse: (text) => sanitizeSession(JSON.parse(text)) },
    mode: 0o600,
    directoryMode: 0o700,
  });
}

/** What remains of a session without its list: texts whose names nobody knows any more. */
function rescuedSession(folder: string | null, draftIds: readonly string[]): StoredSession | null {
  if (draftIds.length === 0) return null;
  const tabs = draftIds.map((id, index): StoredTab => {
    const draft = { id, baseRevision: null, encoding: 'utf8', eol: 'lf' } as const;
    return {
      kind: 'untitled',
      title: t('tabs.untitledTitle', { index: index + 1 }),
      group: 0,
      active: index === 0,
      draft,
    };
  });
  const folders = folder === null ? [] : [folder];
  return { version: 1, savedAt: Date.now(), folders, tabs, activeGroup: 0, isRescued: true };
}
