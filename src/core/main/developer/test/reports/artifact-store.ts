/*
 * Copies the files a Playwright run leaves into one private folder and hands out random ids for
 * them. Whatever changes the store takes turns in one queue, while `artifact` and `traceFile` look
 * things up at once. An id is good only for the root and the very attachment object it was kept
 * under. The folder is made with the first copy and removed by `dispose`.
 */
import { randomUUID } from 'node:crypto';
import { readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { MAX_TEST_ARTIFACT_NAME_CHARS, MAX_TEST_ARTIFACTS } from '#contracts/shared/developer/test/limits.ts';
import type { TestArtifactPreview } from '#contracts/shared/developer/test/requests.ts';
import type { TestArtifact } from '#contracts/shared/developer/test/results.ts';
import { readAuthorizedFileChunksBounded } from '../../../filesystem/reads/authorized-read.ts';
import type { TestServicePorts } from '../contract.ts';
import {
  MAX_ARTIFACT_BYTES,
  MAX_ARTIFACT_PREVIEW_BYTES,
  MAX_KEPT_ARTIFACT_BYTES,
  MAX_KEPT_ARTIFACTS,
} from '../limits.ts';
import type { ArtifactCandidate } from '../parsers/parse-task.ts';
import { makePrivateFolder, removeFolder } from './report-owner.ts';
import { confinedTo } from './report-sources.ts';
import { temporaryPrefix } from '../../../filesystem/temporary-folders.ts';

interface KeptArtifact extends TestArtifact {
  readonly root: string;
  readonly attachment: object;
  readonly file: string;
  readonly size: number;
}

/** Null for what nothing here can show, such as a video. */
function kindOf(file: string): TestArtifact['kind'] | null {
  // The extension alone decides, in either case: `shot.JPEG` is an image, and `clip.webm` gives
  // null.
  if (/\.zip$/i.test(file)) return 'trace';
  if (/\.(?:png|jpe?g)$/i.test(file)) return 'image';
  return /\.(?:txt|md|log|json|html?|ya?ml|[jt]s)$/i.test(file) ? 'text' : null;
}

/** Keeps screenshots, traces and recordings beyond their run. The oldest make room for new ones. */
export class PlaywrightArtifactStore {
  readonly #ports: Pick<TestServicePorts, 'reportRoot' | 'workspaceAttachment'>;
  readonly #kept = new Map<string, KeptArtifact>();
  #folder: string | undefined;
  #work: Promise<unknown> = Promise.resolve();
  #disposed = false;

  constructor(ports: Pick<TestServicePorts, 'reportRoot' | 'workspaceAttachment'>) {
    this.#ports = ports;
  }

  /** Passes over a candidate that is missing, too large or outside the directory. */
  retain(
    root: string,
    attachment: object,
    directory: string,
    candidates: readonly ArtifactCandidate[],
  ): Promise<TestArtifact[]> {
    return this.#inTurn(async () => {
      const artifacts: TestArtifact[] = [];
      for (const candidate of candidates) {
        const kind = kindOf(candidate.path);
        // Tested for each candidate, because `dispose` sets its flag at once while this loop may
        // be waiting for a file. The limit counts what was kept, not what was passed over.
        if (!kind || this.#disposed || artifacts.length >= MAX_TEST_ARTIFACTS) continue;
        const reading = readAuthorizedFileChunksBounded(candidate.path, confinedTo(directory), MAX_ARTIFACT_BYTES);
        const read = await reading.catch(() => null);
        if (!read) continue;
        this.#folder ??= await makePrivateFolder(this.#ports.reportRoot(), temporaryPrefix('test-artifacts'));
        // The end of a long name is kept, and with it the extension: a limit of 8 would make
        // `long-name.png` into `name.png`.
        const artifact = { id: randomUUID(), kind, name: candidate.name.slice(-MAX_TEST_ARTIFACT_NAME_CHARS) };
        // Named by the id, so equal names from different tests don't overwrite each other. Only
        // the extension comes from the candidate.
        const file = path.join(this.#folder, artifact.id + path.extname(candidate.path));
        await writeFile(file, read.chunks, { mode: 0o600 });
        // Entered after the write, so no id leads to a file that is half written.
        this.#kept.set(artifact.id, { ...artifact, root, attachment, file, size: read.stat.size });
        artifacts.push(artifact);
        await this.#drop(() => this.#isOverfull());
      }
      return artifacts;
    });
  }

  async artifact(root: string, id: string): Promise<TestArtifactPreview | null> {
    const kept = this.#current(root, id);
    if (!kept || kept.kind === 'trace' || kept.size > MAX_ARTIFACT_PREVIEW_BYTES) return null;
    // The file may be dropped between the lookup and this read, as lookups don't queue. That gives
    // null, like an unknown id.
    const bytes = await readFile(kept.file).catch(() => null);
    return bytes && { kind: kept.kind, name: kept.name, base64: bytes.toString('base64') };
  }

  traceFile(root: string, id: string): string | null {
    const kept = this.#current(root, id);
    return kept?.kind === 'trace' ? kept.file : null;
  }

  /** Removes what is kept for any other root. */
  retainRoots(roots: readonly string[]): Promise<void> {
    return this.#inTurn(() => this.#drop(({ root }) => !roots.includes(root)));
  }

  dispose(): Promise<void> {
    // Set before the turn comes, so that a `retain` under way passes over its remaining
    // candidates. The folder is removed only after that work has ended.
    this.#disposed = true;
    return this.#inTurn(async () => {
      this.#kept.clear();
      if (this.#folder) await removeFolder(this.#folder);
    });
  }

  /**
   * Attachments are compared by identity, so once the port returns another object for the same
   * root, what was kept before is no longer found.
   */
  #current(root: string, id: string): KeptArtifact | null {
    const kept = this.#kept.get(id);
    return kept?.root === root && kept.attachment === this.#ports.workspaceAttachment(root) ? kept : null;
  }

  #isOverfull(): boolean {
    const bytes = this.#kept.values().reduce((sum, { size }) => sum + size, 0);
    return this.#kept.size > MAX_KEPT_ARTIFACTS || bytes > MAX_KEPT_ARTIFACT_BYTES;
  }

  /**
   * Asks `shouldGo` anew for each entry, oldest first, so `#isOverfull` turns false as soon as
   * enough has gone: with room for 100 and 103 small files, the first three go. An entry leaves
   * the map before its file is deleted, so a later lookup can't return that path.
   */
  async #drop(shouldGo: (kept: KeptArtifact) => boolean): Promise<void> {
    for (const kept of this.#kept.values()) {
      if (!shouldGo(kept)) continue;
      this.#kept.delete(kept.id);
      await rm(kept.file, { force: true });
    }
  }

  #inTurn<Value>(work: () => Promise<Value>): Promise<Value> {
    const turn = this.#work.then(work, work);
    this.#work = turn;
    return turn;
  }
}
