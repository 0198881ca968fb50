import type { Text } from '@codemirror/state';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import { DRAFT_PIECE_UNITS, type SessionDraft } from '#contracts/shared/workspace/session.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { wholeCharacters } from '#core/shared/text/whole-characters.ts';
import { yieldBrowserTask } from '../../ui/kit/yield-browser-task.ts';
import { DRAFT_PIECES_AT_ONCE, DRAFT_REST_FACTOR, DRAFT_REST_LENGTH, MAX_DRAFT_REST_MS } from './limits.ts';

/** The unsaved text of an open document as it is now. */
export interface UnsavedText {
  readonly text: Text;
  /** The window's count of the document's edits. */
  readonly revision: number;
  /** The revision of the file that the text was made from. */
  readonly baseRevision: string | null;
  readonly encoding: FileEncoding;
  readonly eol: 'lf' | 'crlf';
}

interface StoredText {
  readonly id: string;
  readonly folder: string | null;
  readonly revision: number;
  readonly baseRevision: string | null;
}

/** Knows which unsaved texts the host has, and sends it those that changed. */
export class SessionDrafts {
  readonly #write: HostApi['writeDraft'];
  readonly #clock: Clock;
  readonly #stored = new Map<string, StoredText>();
  /** Until when a text that took long to store is left alone. */
  readonly #restsUntil = new Map<string, number>();

  constructor(writeDraft: HostApi['writeDraft'], clock: Clock) {
    this.#write = writeDraft;
    this.#clock = clock;
  }

  /** A restored document shows a stored text, unchanged. */
  adopt(tabId: string, stored: StoredText): void {
    this.#stored.set(tabId, stored);
  }

  isStored(tabId: string, { revision }: Pick<UnsavedText, 'revision'>, folder: string | null): boolean {
    const stored = this.#stored.get(tabId);
    return stored?.revision === revision && stored.folder === folder;
  }

  /** Whether a very large text was stored only just now. */
  isResting(tabId: string): boolean {
    return this.#clock.monotonic() < (this.#restsUntil.get(tabId) ?? 0);
  }

  /** How the session names a document's unsaved text; undefined as long as no text of it is stored. */
  referenceTo(tabId: string, unsaved: UnsavedText, folder: string | null): SessionDraft | undefined {
    const stored = this.#stored.get(tabId);
    if (stored?.folder !== folder) return undefined;
    const { encoding, eol } = unsaved;
    // A text from before the last save must not pass for one that was made from it.
    const { baseRevision } = stored.revision === unsaved.revision ? unsaved : stored;
    return { id: stored.id, baseRevision, encoding, eol };
  }

  /** Stores a text in pieces, one a turn, so that no turn of the page or the host gets long. */
  async store(tabId: string, unsaved: UnsavedText, folder: string | null): Promise<void> {
    if (this.isStored(tabId, unsaved, folder)) return;
    const known = this.#stored.get(tabId);
    const id = known?.folder === folder ? known.id : crypto.randomUUID();
    const { text, revision, baseRevision } = unsaved;
    const start = this.#clock.monotonic();
    const underWay: Promise<void>[] = [];
    let [from, piece] = [0, 0];
    do {
      const part = wholeCharacters(text.sliceString(from, from + DRAFT_PIECE_UNITS), text.length - from);
      from += part.length;
      const isLast = from === text.length;
      const sent = this.#write(folder, id, piece++, part, isLast);
      // Told below, which may be some turns later.
      sent.catch(() => null);
      underWay.push(sent);
      if (isLast || underWay.length === DRAFT_PIECES_AT_ONCE) await Promise.all(underWay.splice(0));
      else await yieldBrowserTask();
    } while (from < text.length);
    this.#stored.set(tabId, { id, folder, revision, baseRevision });
    if (text.length < DRAFT_REST_LENGTH) return;
    const end = this.#clock.monotonic();
    this.#restsUntil.set(tabId, end + Math.min(DRAFT_REST_FACTOR * (end - start), MAX_DRAFT_REST_MS));
  }

  /** The document is saved or closed: its next unsaved text is another one. */
  forget(tabId: string): void {
    this.#stored.delete(tabId);
    this.#restsUntil.delete(tabId);
  }
}
