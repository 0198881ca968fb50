/** Reads of several blobs that all see the same index. */
import { AgentTaskContentError, isTaskContentBlobId } from '#contracts/shared/ai-tasks/content.ts';
import type { BlobFacts, BlobRequest } from './contract.ts';
import type { ContentCurrency } from './currency.ts';
import type { ContentIndex } from './index-document.ts';
import { CONTENT_READ_WAIT_MS } from './limits.ts';
import { ContentOperation } from './operation.ts';
import type { ContentRelease } from './quotas.ts';
import { assertBlobRequests, blobFacts, requestedEntry, type AgentTaskContentStore } from './store.ts';

/** The index as it was for a list of namespaces. What was removed since can't be read any more. */
export class TaskContentSnapshot {
  readonly #store: AgentTaskContentStore;
  readonly #index: ContentIndex;
  /**
   * The caller's currency from when the snapshot was taken. Later reads pass this one on, so a
   * snapshot must not outlive the caller it was made for.
   */
  readonly #current: ContentCurrency;

  constructor(store: AgentTaskContentStore, index: ContentIndex, current: ContentCurrency) {
    this.#store = store;
    this.#index = index;
    this.#current = current;
  }

  /**
   * Answers from the held index without waiting. The id's form is checked before the lookup, so a
   * malformed one fails as `task_content_invalid`.
   */
  describe(namespace: string, blobId: string, digest: string): BlobFacts {
    if (!isTaskContentBlobId(blobId)) throw new AgentTaskContentError('task_content_invalid');
    return blobFacts(requestedEntry(this.#index, namespace, { blobId, digest }));
  }

  /**
   * The reservation ends before the caller gets the buffers, so they no longer count as working
   * memory. Use `readManyOwned` to keep large content counted while it is in use.
   */
  async readMany(namespace: string, requests: readonly BlobRequest[]): Promise<Buffer[]> {
    const { data, release } = await this.readManyOwned(namespace, requests);
    release();
    return data;
  }

  /** `release` gives back the memory that the bytes take; call it once they are done with. */
  readManyOwned(
    namespace: string,
    requests: readonly BlobRequest[],
  ): Promise<{ readonly data: Buffer[]; readonly release: ContentRelease }> {
    return this.#store.readEntries(this.#index, namespace, requests, this.#current);
  }
}

export class TaskContentReader {
  readonly #store: AgentTaskContentStore;

  constructor(store: AgentTaskContentStore) {
    this.#store = store;
  }

  /**
   * Reads the index once, for these namespaces only. The operation's memory is given back when the
   * read ends, though the snapshot keeps the index.
   */
  async snapshot(namespaces: readonly string[], current: ContentCurrency): Promise<TaskContentSnapshot> {
    using operation = new ContentOperation(CONTENT_READ_WAIT_MS);
    return new TaskContentSnapshot(
      this.#store,
      await this.#store.readIndexAsync(current, operation, [...namespaces]),
      current,
    );
  }

  async readMany(namespace: string, requests: readonly BlobRequest[], current: ContentCurrency): Promise<Buffer[]> {
    assertBlobRequests(requests);
    // Copied before the first wait, so a caller that changes its list meanwhile doesn't change
    // what was checked. An undefined digest is left out rather than passed on as a member.
    const asked = requests.map(({ blobId, digest }) => ({ blobId, ...(digest !== undefined && { digest }) }));
    const snapshot = await this.snapshot([namespace], current);
    return await snapshot.readMany(namespace, asked);
  }
}
