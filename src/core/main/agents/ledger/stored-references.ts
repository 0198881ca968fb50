/** The content that stored ledgers name, so that no content is taken for garbage. */
import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { isNotFound, noneIfMissing } from '../../filesystem/file-errors.ts';
import { readAuthorizedFileChunksBounded } from '../../filesystem/reads/authorized-read.ts';
import { ALWAYS_CURRENT } from '../content/currency.ts';
import { SMALL_CONTENT_BYTES } from '../content/limits.ts';
import { runTaskContentProgram } from '../content/programs/run.ts';
import type { LedgerContentReference } from './format.ts';
import { AGENT_LEDGER_MAX_BYTES } from './limits.ts';
import { isLedgerOwnerDirectory, isLedgerProjectKey } from './places.ts';

export interface StoredContentReferences {
  readonly owner: string;
  /** Null for a ledger that an earlier version kept for all projects at once. */
  readonly project: string | null;
  /** Null when the ledger can't be read: then nothing may be collected at all. */
  readonly references: readonly LedgerContentReference[] | null;
}

const ALL_PROJECTS_FILE = /^([a-z0-9][a-z0-9-]{0,127})\.json$/;

async function referencesOf(file: string): Promise<StoredContentReferences['references']> {
  try {
    const { chunks } = await readAuthorizedFileChunksBounded(file, (asked) => asked, AGENT_LEDGER_MAX_BYTES);
    const isSmall = chunks.reduce((sum, { length }) => sum + length, 0) <= SMALL_CONTENT_BYTES;
    return await runTaskContentProgram<'ledger-references'>(
      { kind: 'ledger-references', chunks },
      ALWAYS_CURRENT,
      isSmall,
    );
  } catch (error) {
    return isNotFound(error) ? [] : null;
  }
}

/** `isNotFound` is also true of a name that is no directory. */
function entriesOf(directory: string): Promise<Dirent[]> {
  return readdir(directory, { withFileTypes: true }).catch(noneIfMissing);
}

export async function storedContentReferences(directory: string): Promise<readonly StoredContentReferences[]> {
  const found: StoredContentReferences[] = [];
  // A link is followed to a directory, and refused as a ledger: that one then counts as unreadable.
  for (const entry of await entriesOf(directory)) {
    const place = path.join(directory, entry.name);
    const [, owner] = ALL_PROJECTS_FILE.exec(entry.name) ?? [];
    if (!entry.isDirectory() && owner !== undefined) {
      found.push({ owner, project: null, references: await referencesOf(place) });
      continue;
    }
    if (entry.isFile() || !isLedgerOwnerDirectory(entry.name)) continue;
    for (const ledger of await entriesOf(place)) {
      const project = ledger.name.slice(0, -'.json'.length);
      if (ledger.isDirectory() || !ledger.name.endsWith('.json') || !isLedgerProjectKey(project)) continue;
      const references = await referencesOf(path.join(place, ledger.name));
      found.push({ owner: entry.name, project, references });
    }
  }
  return found;
}
