/*
 * Stores a performance fact for each pair of project and configuration as a JSON file outside the
 * project. `read` and `save` reach the file through the same `#document`, which derives its name
 * from the pair and checks what it holds. No document is kept between calls.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import {
  type PerformanceProfileFact,
  validatePerformanceProfileFact,
} from '#contracts/shared/developer/profiling/evidence.ts';
import { VersionedDocumentStore } from '../../../../filesystem/durable/versioned-document-store.ts';
import { isInsideFsPath } from '../../../../platform/paths/comparable-path.ts';
import { MAX_BASELINE_BYTES } from '../limits.ts';

/** One baseline for each project and launch configuration. One that can't be read is never written over. */
export class PerformanceBaselineStore {
  readonly #directory: string;

  constructor(directory: string) {
    this.#directory = directory;
  }

  read(projectRoot: string, configurationId: string): PerformanceProfileFact | null {
    const { status, value } = this.#document(projectRoot, configurationId).read();
    // Throws instead of returning null, so that the caller doesn't take an unreadable baseline for
    // one that was never saved.
    if (status === 'future' || status === 'damaged') {
      throw new Error('Performance baseline is damaged or has a future schema');
    }
    return value;
  }

  /** `current` throws once the request is no longer current; nothing is written then. */
  async save(fact: PerformanceProfileFact, current: () => void): Promise<void> {
    if (!validatePerformanceProfileFact(fact)) throw new Error('Invalid performance baseline');
    const document = this.#document(fact.projectId, fact.configurationId);
    const { digest } = document.read();
    current();
    // The digest just read tells the commit which content it is meant to replace. `current` is
    // passed on as well, since the request may lapse after the check above.
    const result = await document.commit(digest, JSON.stringify(fact), current);
    if (!result.ok) throw new Error(result.code);
  }

  #document(projectRoot: string, configurationId: string): VersionedDocumentStore<PerformanceProfileFact> {
    if (projectRoot === '' || configurationId === '' || isInsideFsPath(this.#directory, projectRoot)) {
      throw new Error('Performance baseline storage must remain outside the project');
    }
    // Encoding the pair as JSON keeps it unambiguous: joined plainly, `a` with `bc` and `ab` with
    // `c` would share one file.
    const name = createHash('sha256').update(JSON.stringify([projectRoot, configurationId]));
    const parse = (text: string): PerformanceProfileFact | null => {
      const fact: unknown = JSON.parse(text);
      if (!validatePerformanceProfileFact(fact)) return null;
      // A file that was copied or renamed to another pair's name is not accepted as that pair's
      // baseline.
      return fact.projectId === projectRoot && fact.configurationId === configurationId ? fact : null;
    };
    return new VersionedDocumentStore({
      file: path.join(this.#directory, `${name.digest('hex')}.json`),
      maxBytes: MAX_BASELINE_BYTES,
      mode: 0o600,
      schema: { version: 1, parse },
    });
  }
}
