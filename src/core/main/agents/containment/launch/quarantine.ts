/** Launches whose sandbox was found open. Each stays refused until its profile, or the system, is another. */
import { readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { hasExactKeys, isRecord } from '#contracts/shared/records/members.ts';
import { atomicWriteTextFile } from '../../../filesystem/durable/atomic-write.ts';
import { withCrossProcessFileLease } from '../../../filesystem/durable/file-lease.ts';
import { PRIVATE_DIRECTORY_MODE } from '../../../filesystem/durable/limits.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import type { ContainmentTuple } from '../../../platform/containment/contract.ts';

/**
 * A file with any other format counts as unreadable and so quarantines everything. Changing this
 * text does the same to files already written.
 */
const QUARANTINE_FORMAT = 'agent-containment-quarantine@1';

export interface QuarantineCheck {
  readonly quarantined: boolean;
  readonly reason: string | null;
}

export interface ContainmentQuarantine {
  check(key: ContainmentTuple): QuarantineCheck;
  add(key: ContainmentTuple, reason: string): Promise<void>;
}

interface Entry {
  readonly key: ContainmentTuple;
  readonly reason: string;
}

export class ContainmentQuarantineStore implements ContainmentQuarantine {
  readonly #file: string;
  /** Holds also where the disk takes nothing. */
  readonly #added: Entry[] = [];

  constructor(file: string) {
    this.#file = file;
  }

  /** Reads anew: other instances write there too. A file that can't be read quarantines everything. */
  check(key: ContainmentTuple): QuarantineCheck {
    const stored = this.#read();
    if (!stored) return { quarantined: true, reason: 'the quarantine cannot be read' };
    const wanted = canonicalJson(key);
    // Keys are compared by their canonical text, since keys read from disk are never the same
    // objects. What this instance added comes first, so its reason wins over a stored one for the
    // same key.
    const entry = [...this.#added, ...stored].find((candidate) => canonicalJson(candidate.key) === wanted);
    return { quarantined: entry !== undefined, reason: entry?.reason ?? null };
  }

  async add(key: ContainmentTuple, reason: string): Promise<void> {
    // Comes before the first wait: check refuses the key at once, and goes on doing so if a later
    // step fails.
    this.#added.push({ key, reason });
    await mkdir(path.dirname(this.#file), { recursive: true, mode: PRIVATE_DIRECTORY_MODE });
    // Reading and writing share one lease. Otherwise two instances could read the same list, and
    // the later write would drop the other's entry.
    await withCrossProcessFileLease(this.#file, async () => {
      const stored = this.#read();
      // What can't be read refuses everything already, and may yet be mended by hand.
      if (!stored) return;
      const entries = [...stored, { key, reason }];
      await atomicWriteTextFile(this.#file, JSON.stringify({ format: QUARANTINE_FORMAT, entries }), { mode: 0o600 });
    });
  }

  /**
   * An empty list and null differ: a missing file means that nothing is quarantined yet, null that
   * the content can't be relied on.
   */
  #read(): readonly Entry[] | null {
    try {
      const stored: unknown = JSON.parse(readFileSync(this.#file, 'utf8'));
      if (!isRecord(stored) || stored['format'] !== QUARANTINE_FORMAT || !Array.isArray(stored['entries'])) return null;
      const entries: readonly unknown[] = stored['entries'];
      // One malformed entry spoils the whole file, as leaving it out could release a launch that
      // it was meant to refuse.
      return entries.every(isEntry) ? entries : null;
    } catch (error) {
      // Broken JSON ends up here too and answers null, like a failed read for any reason but a
      // missing file.
      return isNotFound(error) ? [] : null;
    }
  }
}

function isEntry(value: unknown): value is Entry {
  return (
    isRecord(value) &&
    hasExactKeys(value, ['key', 'reason']) &&
    isRecord(value['key']) &&
    typeof value['reason'] === 'string'
  );
}
