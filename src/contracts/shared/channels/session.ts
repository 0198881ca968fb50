import type {
  KeptDraftPieces,
  PluginTextsAfterRemoval,
  SessionSaveResult,
  SessionSnapshot,
  TextsAlong,
} from '../workspace/session.ts';
import { DRAFT_ID, DRAFT_PIECE_UNITS } from '../workspace/session.ts';
import { bulkRequest, request } from './channel.ts';
import { either, flag, list, nullable, parsedLater, record, text, textLike, wholeNumber } from './checks.ts';
import type { LongText } from './long-text.ts';

const folder = nullable(text({ min: 1, max: 32_768 }));
const draftId = textLike(DRAFT_ID, 'a draft id', 36);
const draftPart = either(
  text({ max: DRAFT_PIECE_UNITS }),
  record({ from: wholeNumber({ min: 0 }), to: wholeNumber({ min: 1 }) }),
);
/** More than anybody begins while a project opens. */
const MAX_DRAFTS_ALONG = 10_000;
const windowBound = { binding: 'window' } as const;

/** A window's session: what it had open, and its unsaved text. */
export const sessionChannels = {
  /** Stores the snapshot with the project of its first folder. The host's session reader checks it. */
  saveSession: bulkRequest<(snapshot: SessionSnapshot) => SessionSaveResult>(
    'session:save',
    [parsedLater<SessionSnapshot>()],
    windowBound,
  ),
  /** What the project had open, with the unsaved text of windows that are gone, and that which comes along. */
  loadSession: request<(folder: string | null, along: TextsAlong | null) => SessionSnapshot | null>(
    'session:load',
    [folder, nullable(record({ folder, drafts: list(draftId, MAX_DRAFTS_ALONG) }))],
    windowBound,
  ),
  /** What is left of plugins' texts after a removal. `installations` are those that the window holds texts of. */
  pluginTextsAfterRemoval: request<(folder: string | null, installations: string[]) => PluginTextsAfterRemoval>(
    'session:plugin-texts-after-removal',
    [folder, list(text({ min: 1, max: 256 }), 4096)],
    windowBound,
  ),
  clearSession: request<(folder: string | null) => void>('session:clear', [folder], windowBound),
  /**
   * Sends a draft piece by piece, counted from 0. It replaces the stored text under the id when the last
   * piece is in; until then, and when the window goes away in between, the old text stays. Pieces of that which are in
   * the new one too are only named. The host refuses them when it doesn't have them as the window stored them.
   */
  writeDraft: request<
    (folder: string | null, id: string, piece: number, part: string | KeptDraftPieces, last: boolean) => void
  >('session:draft-write', [folder, draftId, wholeNumber({ min: 0 }), draftPart, flag], windowBound),
  /** The unsaved text of a restored tab; null when it is not there any more. */
  readDraft: bulkRequest<(folder: string | null, id: string) => LongText | null>(
    'session:draft-read',
    [folder, draftId],
    windowBound,
  ),
};
