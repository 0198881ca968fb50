import type { Text } from '@codemirror/state';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import {
  DRAFT_PIECE_UNITS,
  type KeptDraftPieces,
  type SessionDraft,
  type TextAfterCursor,
} from '#contracts/shared/workspace/session.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { wholeCharacters } from '#core/shared/text/whole-characters.ts';
import { yieldBrowserTask } from '../../ui/kit/yield-browser-task.ts';
import { sharedEnds } from '../../workbench/editor/base/text/shared-length.ts';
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
  readonly afterCursor?: TextAfterCursor | undefined;
}

interface StoredText {
  readonly id: string;
  readonly folder: string | null;
  readonly revision: number;
  readonly baseRevision: string | null;
  /** What the host was sent. Absent for a text of an earlier run, and once a piece was refused. */
  readonly sent?: SentText | undefined;
}

interface SentText {
  readonly text: Text;
  /** Where each piece ends. */
  readonly ends: readonly number[];
}

/** More pieces than a text needs come of many deletions: then it is cut anew. */
const MOST_SPARE_PIECES = 32;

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
    const { encoding, eol, afterCursor } = unsaved;
    // A text from before the last save must not pass for one that was made from it.
    const { baseRevision } = stored.revision === unsaved.revision ? unsaved : stored;
    return { id: stored.id, baseRevision, encoding, eol, afterCursor };
  }

  /** Stores a text in pieces, one a turn, so that no turn of the page or the host gets long. */
  async store(tabId: string, unsaved: UnsavedText, folder: string | null): Promise<void> {
    if (this.isStored(tabId, unsaved, folder)) return;
    const known = this.#stored.get(tabId);
    const isKnown = known?.folder === folder;
    const id = isKnown ? known.id : crypto.randomUUID();
    const { text, revision, baseRevision } = unsaved;
    const start = this.#clock.monotonic();
    // Whatever goes wrong, nobody knows then which pieces the host has.
    if (known) this.#stored.set(tabId, { ...known, sent: undefined });
    const earlier = isKnown ? known.sent : undefined;
    const sent =
      (earlier && (await this.#send(folder, id, text, earlier).catch(() => null))) ??
      (await this.#send(folder, id, text));
    this.#stored.set(tabId, { id, folder, revision, baseRevision, sent });
    if (text.length < DRAFT_REST_LENGTH) return;
    const end = this.#clock.monotonic();
    this.#restsUntil.set(tabId, end + Math.min(DRAFT_REST_FACTOR * (end - start), MAX_DRAFT_REST_MS));
  }

  /** Sends only what is new since an earlier text, which the host refuses if it has another one. */
  async #send(folder: string | null, id: string, text: Text, earlier?: SentText): Promise<SentText> {
    const underWay: Promise<void>[] = [];
    const ends: number[] = [];
    let message = 0;
    for (const [part, partEnds] of draftParts(text, earlier)) {
      ends.push(...partEnds);
      const isLast = ends.at(-1) === text.length;
      const sent = this.#write(folder, id, message++, part, isLast);
      // Told below, which may be some turns later.
      sent.catch(() => null);
      underWay.push(sent);
      if (isLast || underWay.length === DRAFT_PIECES_AT_ONCE) await Promise.all(underWay.splice(0));
      else await yieldBrowserTask();
    }
    return { text, ends };
  }

  /** The host has a text with another project now. Answers whether it is that of an open document. */
  moved(id: string, folder: string | null): boolean {
    for (const [tabId, stored] of this.#stored) {
      if (stored.id !== id) continue;
      this.#stored.set(tabId, { ...stored, folder, sent: undefined });
      return true;
    }
    return false;
  }

  /** The document is saved or closed: its next unsaved text is another one. */
  forget(tabId: string): void {
    this.#stored.delete(tabId);
    this.#restsUntil.delete(tabId);
  }
}

/** A text in parts, each with the places where its pieces end. What the earlier text shares with it is only named. */
function* draftParts(
  text: Text,
  earlier?: SentText,
): Generator<readonly [part: string | KeptDraftPieces, ends: readonly number[]], void> {
  if (text.length === 0) {
    yield ['', [0]];
    return;
  }
  const isWorn = earlier && earlier.ends.length > text.length / DRAFT_PIECE_UNITS + MOST_SPARE_PIECES;
  const known = isWorn ? undefined : earlier;
  const ends = known?.ends ?? [];
  const lengthBefore = known?.text.length ?? 0;
  const startOf = (piece: number): number => ends[piece - 1] ?? 0;
  const { head, tail } = known ? sharedEnds(known.text, text) : { head: 0, tail: 0 };
  let first = 0;
  while (first < ends.length && ends[first]! <= head) first++;
  let next = first;
  while (next < ends.length && startOf(next) < lengthBefore - tail) next++;
  const growth = text.length - lengthBefore;
  if (first > 0) yield [{ from: 0, to: first }, ends.slice(0, first)];
  const to = startOf(next) + growth;
  let at = startOf(first);
  // Pieces of one size: with a short rest after a long one, each edit there would leave one more.
  const size = Math.ceil((to - at) / Math.ceil((to - at) / DRAFT_PIECE_UNITS));
  while (at < to) {
    const part = wholeCharacters(text.sliceString(at, Math.min(at + size, to)), to - at);
    at += part.length;
    yield [part, [at]];
  }
  if (next < ends.length) yield [{ from: next, to: ends.length }, ends.slice(next).map((end) => end + growth)];
}
