import { hash } from 'node:crypto';
import path from 'node:path';
import { TASK_LEDGER_LIMITS } from '#contracts/shared/ai-tasks/ledger/limits.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { listOf, nullable, oneOf, shape, text, type Test, type Tested } from '#contracts/shared/records/shapes.ts';
import { SharedJournal } from '../../../filesystem/durable/shared-journal.ts';
import { errorCode, isNotFound } from '../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import { declaredLedgerVersion } from '../format.ts';
import type { AgentLedgerStore } from '../store.ts';
import { AGENT_TASK_LEDGER_PRODUCT_MIGRATIONS as MIGRATIONS } from './importers.ts';
import { LEGACY_LEDGER_RELINK_LIMITS, type LegacyRelinkMark } from './relink-report.ts';

/** Only the importer writes them, and nobody but the person reads them. */
const isRelinkMark: Test<LegacyRelinkMark> = (value): value is LegacyRelinkMark => isRecord(value);

const isMarker = shape({
  /** Of the migration. */
  id: text(1, 256),
  outcome: oneOf('imported', 'refused'),
  code: nullable(text(1, 128)),
  /** Of the legacy file. */
  digest: text(64, 64),
  at: text(1, 64),
  /** What the person has to give again. */
  relink: listOf(isRelinkMark, 0, LEGACY_LEDGER_RELINK_LIMITS.records),
});
type Marker = Tested<typeof isMarker>;

const isJournal = shape({ schemaVersion: oneOf(1), markers: listOf(isMarker, 0, 64) });
type Journal = Tested<typeof isJournal>;

const MAX_JOURNAL_BYTES = 4 * 1024 * 1024;

export interface LegacyImportPorts {
  readonly ledgers: Pick<AgentLedgerStore, 'place' | 'readPlace' | 'publishProject'>;
  /** The private data of a plugin in the asking window's project; null for one that never kept a ledger there. */
  readonly privateData: (owner: string) => string | null;
  /**
   * Told, before anything is stored, what is imported into what. False when the plugin's running update has taken over
   * something else already.
   */
  readonly registerImport: (owner: string, sourceDigest: string, targetDigest: string) => boolean;
}

/**
 * Imports the ledger that a plugin kept before the host did, once for each project. The old file is never changed: a
 * marker tells what became of it.
 */
export class LegacyLedgerImports {
  readonly #ports: LegacyImportPorts;
  readonly #refused = new Set<string>();

  constructor(ports: LegacyImportPorts) {
    this.#ports = ports;
  }

  /** False once the plugin's old ledger could not be taken over. */
  hasOpened(owner: string): boolean {
    return !this.#refused.has(owner);
  }

  async run(owner: string): Promise<void> {
    const { ledgers, privateData } = this.#ports;
    const place = ledgers.place(owner);
    const directory = privateData(owner);
    if (directory === null || ledgers.readPlace(place).text !== null) return;
    const legacy = readLegacy(path.join(directory, ...MIGRATIONS[0]!.source.relativePath.split('/')));
    if (legacy === null) return;
    const journal = journalAt(path.join(path.dirname(place.file), 'imports', path.basename(place.file)));
    const { markers } = journal.read();
    if (markers.some(({ outcome }) => outcome === 'imported')) return;
    // The latest one keeps the most; an earlier one only gets what that refused.
    for (const { id, source, run } of MIGRATIONS.toReversed()) {
      if (markers.some((marker) => marker.id === id)) continue;
      const imported = isSupported(legacy, source.schemaVersions) ? run(legacy) : UNSUPPORTED;
      if (imported.ok && !this.#ports.registerImport(owner, digestOf(legacy), digestOf(imported.text))) break;
      const code = imported.ok ? await this.#publish(owner, place.project, imported.text) : imported.code;
      // Another process was faster, with this very file.
      if (code === 'ledger_concurrent_owner') return;
      const marker: Marker = {
        id,
        outcome: code === null ? 'imported' : 'refused',
        code,
        digest: hash('sha256', legacy),
        at: new Date().toISOString(),
        relink: imported.ok ? (imported.relink ?? []) : [],
      };
      journal.change((current) => ({ ...current, markers: [...current.markers, marker] }));
      if (code === null) return;
    }
    this.#refused.add(owner);
  }

  async #publish(owner: string, project: string, ledger: string): Promise<string | null> {
    const published = await this.#ports.ledgers.publishProject(owner, project, null, ledger);
    return published.ok ? null : published.code;
  }
}

function digestOf(text: string): string {
  return `sha256:${hash('sha256', text)}`;
}

const UNSUPPORTED = { ok: false, code: 'ledger_import_unsupported' } as const;

/** A text that is no ledger at all is the importers' to refuse. */
function isSupported(legacy: string, versions: readonly number[]): boolean {
  try {
    const version = declaredLedgerVersion(JSON.parse(legacy));
    return version === null || versions.includes(version);
  } catch {
    return true;
  }
}

function readLegacy(file: string): string | null {
  try {
    return readRegularFileBoundedSync(file, TASK_LEDGER_LIMITS.fileBytes).toString('utf8');
  } catch (error) {
    if (isNotFound(error) || errorCode(error) === 'EISDIR') return null;
    // One byte more than a ledger may have: the importers refuse it by their own rule.
    if (errorCode(error) === 'EFBIG') return ' '.repeat(TASK_LEDGER_LIMITS.fileBytes + 1);
    throw error;
  }
}

function journalAt(file: string): SharedJournal<Journal> {
  const parse = (stored: string): Journal | null => {
    const journal: unknown = JSON.parse(stored);
    return isJournal(journal) ? journal : null;
  };
  const empty: Journal = { schemaVersion: 1, markers: [] };
  return new SharedJournal({ file, maxBytes: MAX_JOURNAL_BYTES, mode: 0o600, schema: { version: 1, parse }, empty });
}
