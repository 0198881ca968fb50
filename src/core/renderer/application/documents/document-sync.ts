import type { Text } from '@codemirror/state';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { DiskState } from '../../workbench/tabs/contract.ts';
import { HalfWrittenFiles } from './half-written-files.ts';
import type { DocumentContent, DocumentRead, DocumentReadOptions } from './read-document.ts';

export interface DocumentSyncPorts {
  readonly clock: Clock;
  /** Follows exactly these files. */
  readonly follow: (paths: string[]) => void;
  readonly read: (path: string, options: DocumentReadOptions) => Promise<DocumentRead>;
  readonly buffer: (tabId: string) => { readonly dirty: boolean; readonly text: Text } | undefined;
  /** Puts a restored tab's text into an editor, which compares it with the file. */
  readonly load: (tabId: string) => void;
  /** Whether the file may take the place of the tab's text, unsaved changes included. May ask the person. */
  readonly mayReplace: (tabId: string, content: DocumentContent) => Promise<boolean>;
  /** Shows what the file holds now. An undoable adoption takes the place of unsaved text. */
  readonly adopt: (tabId: string, content: DocumentContent, undoable: boolean) => boolean;
  /** The file holds exactly the unsaved text: nothing is left to save. */
  readonly matched: (tabId: string, content: DocumentContent) => void;
  readonly state: (tabId: string, state: DiskState) => void;
  readonly report: (label: string, error: unknown) => void;
  readonly samePath: (left: string, right: string) => boolean;
}

/** "kept": the person would rather have the unsaved text. */
export type ReloadOutcome = 'reloaded' | 'kept' | 'failed';

interface TrackedDocument {
  readonly path: string;
  readonly encoding: FileEncoding | undefined;
  /** The revision that the editor's text was made from; null when that is unknown. */
  readonly revision: string | null;
  /** What the disk was last seen to hold; null for no file. */
  readonly onDisk: string | null;
  readonly state: DiskState;
}

/** Keeps open documents in step with their files, and never lets either replace the other unasked. */
export class DocumentSyncController {
  readonly #ports: DocumentSyncPorts;
  readonly #documents = new Map<string, TrackedDocument>();
  /** Tabs whose file is being written; changes seen meanwhile may be their own. */
  readonly #writing = new Map<string, { changed: boolean }>();
  /** Comparisons that run, and the next ones, which begin after them. */
  readonly #checks = new Map<string, { readonly done: Promise<void>; next?: Promise<void> }>();
  readonly #halfWritten: HalfWrittenFiles;
  #followed = '';

  constructor(ports: DocumentSyncPorts) {
    this.#ports = ports;
    this.#halfWritten = new HalfWrittenFiles(ports.clock);
  }

  /** A tab shows a file, as of a revision. */
  track(tabId: string, path: string, revision: string | null, encoding?: FileEncoding): void {
    this.#documents.set(tabId, { path, encoding, revision, onDisk: revision, state: 'in-sync' });
    this.#follow();
  }

  /**
   * A restored tab has unsaved text that is in no editor yet. It stays unread as long as its file is the one that the text
   * was made from.
   */
  trackUnread(tabId: string, path: string, revision: string | null, encoding: FileEncoding): void {
    this.track(tabId, path, revision, encoding);
    this.#checkInBackground(tabId);
  }

  /** A tab's file was renamed. */
  moved(tabId: string, path: string): void {
    const document = this.#documents.get(tabId);
    if (!document) return;
    this.#documents.set(tabId, { ...document, path });
    this.#follow();
    this.#checkInBackground(tabId);
  }

  /** The revision that the tab's text was made from: what a save expects on disk. */
  baseRevision(tabId: string): string | null {
    return this.#documents.get(tabId)?.revision ?? null;
  }

  /** What the disk was last seen to hold; null for no file. Only to replace exactly that, when the person said so. */
  revisionOnDisk(tabId: string): string | null {
    return this.#documents.get(tabId)?.onDisk ?? null;
  }

  /** Tells that a tab is being saved. Call the answer with what the file is now, or with nothing when the save failed. */
  beginWrite(tabId: string): (written?: Pick<TrackedDocument, 'encoding'> & { readonly revision: string }) => void {
    const writing = { changed: false };
    this.#writing.set(tabId, writing);
    let ended = false;
    return (written) => {
      if (ended) return;
      ended = true;
      if (this.#writing.get(tabId) === writing) this.#writing.delete(tabId);
      const document = this.#documents.get(tabId);
      if (document && written) this.#update(tabId, { ...written, onDisk: written.revision }, 'in-sync');
      if (writing.changed) this.#checkInBackground(tabId);
    };
  }

  /** The host saw a change at a path. */
  fileChanged(path: string): void {
    for (const [tabId, document] of this.#documents) {
      if (this.#ports.samePath(document.path, path)) this.#checkInBackground(tabId);
    }
  }

  /** Looks at every file, where changes may have gone unseen. */
  checkAll(): void {
    for (const tabId of this.#documents.keys()) this.#checkInBackground(tabId);
  }

  /** Compares a document with its file as it is now. One comparison runs at a time: a log may change all the time. */
  check(tabId: string): Promise<void> {
    const running = this.#checks.get(tabId);
    if (running) return (running.next ??= running.done.catch(() => undefined).then(() => this.check(tabId)));
    const done = this.#compareWithFile(tabId).finally(() => this.#checks.delete(tabId));
    this.#checks.set(tabId, { done });
    return done;
  }

  async #compareWithFile(tabId: string): Promise<void> {
    const document = this.#documents.get(tabId);
    if (!document) return;
    const { path, encoding, revision } = document;
    const read = await this.#ports.read(path, { encoding, knownRevision: revision ?? undefined });
    const writing = this.#writing.get(tabId);
    if (writing) writing.changed = true;
    else if (this.#documents.get(tabId) === document && !this.#isHalfWritten(tabId, read)) this.observed(tabId, read);
  }

  /** Such a file is looked at again later. */
  #isHalfWritten(tabId: string, read: DocumentRead): boolean {
    const buffer = this.#ports.buffer(tabId);
    const isShown = read.status === 'read' && buffer?.dirty === false;
    const wait = isShown ? this.#halfWritten.waitFor(tabId, buffer.text.length, read.content) : 0;
    if (!isShown) this.#halfWritten.forget(tabId);
    if (wait > 0) this.#ports.clock.after(wait, () => this.#checkInBackground(tabId));
    return wait > 0;
  }

  /** Takes in what somebody just read from the tab's file. */
  observed(tabId: string, read: DocumentRead): void {
    const document = this.#documents.get(tabId);
    if (!document) return;
    if (read.status === 'failed') this.#ports.report(`read ${document.path}`, read.error);
    else if (read.status === 'unchanged') this.#update(tabId, { onDisk: document.revision }, 'in-sync');
    else if (!this.#ports.buffer(tabId)) this.#ports.load(tabId);
    else if (read.status === 'missing') this.#update(tabId, { onDisk: null }, 'removed-on-disk');
    else this.#compare(tabId, read.content);
  }

  /** Puts the file's text in place of the tab's, unsaved changes included. */
  async reload(tabId: string): Promise<ReloadOutcome> {
    const document = this.#documents.get(tabId);
    if (!document) return 'failed';
    const read = await this.#ports.read(document.path, { encoding: document.encoding });
    if (read.status !== 'read') return 'failed';
    if (!(await this.#ports.mayReplace(tabId, read.content))) return 'kept';
    const isSame = this.#documents.get(tabId)?.path === document.path;
    if (!isSame || !this.#ports.adopt(tabId, read.content, true)) return 'failed';
    this.#inSync(tabId, read.content);
    return 'reloaded';
  }

  closed(tabId: string): void {
    this.#halfWritten.forget(tabId);
    this.#documents.delete(tabId);
    this.#writing.delete(tabId);
    this.#follow();
  }

  #compare(tabId: string, content: DocumentContent): void {
    const buffer = this.#ports.buffer(tabId);
    if (!buffer) return;
    if (buffer.dirty && !buffer.text.eq(content.text)) {
      this.#update(tabId, { onDisk: content.revision }, 'changed-on-disk');
      return;
    }
    if (buffer.dirty) this.#ports.matched(tabId, content);
    else if (!this.#ports.adopt(tabId, content, false)) return;
    this.#inSync(tabId, content);
  }

  #inSync(tabId: string, { revision }: DocumentContent): void {
    this.#update(tabId, { revision, onDisk: revision }, 'in-sync');
  }

  #update(tabId: string, seen: Partial<TrackedDocument>, state: DiskState): void {
    const document = this.#documents.get(tabId);
    if (!document) return;
    const next = { ...document, ...seen, state };
    this.#documents.set(tabId, next);
    // A second change of the file is news, the same one seen twice is not.
    const isNews = state !== document.state || (state !== 'in-sync' && next.onDisk !== document.onDisk);
    if (isNews) this.#ports.state(tabId, state);
  }

  #checkInBackground(tabId: string): void {
    const writing = this.#writing.get(tabId);
    if (writing) writing.changed = true;
    else this.check(tabId).catch((error: unknown) => this.#ports.report('compare with the disk', error));
  }

  #follow(): void {
    const paths = [...new Set([...this.#documents.values()].map(({ path }) => path))];
    const followed = paths.join('\0');
    if (followed === this.#followed) return;
    this.#followed = followed;
    this.#ports.follow(paths);
  }
}
