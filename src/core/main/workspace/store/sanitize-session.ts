import { isRecord } from '#contracts/shared/records/members.ts';
import {
  DRAFT_ID,
  MAX_OPEN_FOLDERS,
  MAX_TABS,
  type SessionDraft,
  type SessionLayout,
  type SessionPanels,
  type SessionSnapshot,
  type SessionTab,
  TEXT_AFTER_CURSOR,
  type TextAfterCursor,
} from '#contracts/shared/workspace/session.ts';
import { MAX_PICKED_FILES } from './limits.ts';
import { sanitizeOwnedLists } from './owned-lists.ts';

/** A tab as it is stored: with the window whose it is, or was. */
export interface StoredTab extends SessionTab {
  readonly owner?: string;
}

export interface StoredSession extends SessionSnapshot {
  readonly tabs: readonly StoredTab[];
  /** The tabs' files that a person picked by name, perhaps outside the project: the window may use them again. */
  readonly pickedFiles?: readonly string[];
  /** By the record of a plugin's tab that holds text: the window whose it is, or was. */
  readonly pluginOwners?: Readonly<Record<string, string>>;
}

/** Deeper splits than anybody makes; a damaged file must not exhaust the stack. */
const MAX_LAYOUT_DEPTH = 8;
/** Heavier than a group gets by any dragging; a sum of such weights stays finite. */
const MAX_LAYOUT_WEIGHT = 1000;

const groupIndex = (value: unknown): number => (Number.isInteger(value) ? Math.max(0, value as number) : 0);

function sanitizeAfterCursor(value: unknown): TextAfterCursor | null {
  if (!isRecord(value) || !Number.isSafeInteger(value['length']) || typeof value['start'] !== 'string') return null;
  return { length: value['length'] as number, start: value['start'].slice(0, TEXT_AFTER_CURSOR) };
}

function sanitizeDraft(value: unknown): SessionDraft | null {
  if (!isRecord(value) || typeof value['id'] !== 'string' || !DRAFT_ID.test(value['id'])) return null;
  const { id, baseRevision, encoding, eol } = value;
  const afterCursor = sanitizeAfterCursor(value['afterCursor']);
  return {
    id,
    baseRevision: typeof baseRevision === 'string' ? baseRevision : null,
    encoding: typeof encoding === 'string' ? encoding : 'utf8',
    eol: eol === 'crlf' ? 'crlf' : 'lf',
    ...(afterCursor ? { afterCursor } : {}),
  };
}

/** A tab with just its known members, or null for anything that can't be opened as one. */
export function sanitizeTab(value: unknown): StoredTab | null {
  if (!isRecord(value)) return null;
  const { kind, path, title, group, active, cursorLine, cursorColumn, owner } = value;
  if (kind !== 'file' && kind !== 'untitled') return null;
  if (typeof title !== 'string' || (kind === 'file' && typeof path !== 'string')) return null;
  const draft = sanitizeDraft(value['draft']);
  return {
    kind,
    ...(typeof path === 'string' ? { path } : {}),
    title,
    group: groupIndex(group),
    active: active === true,
    ...(Number.isInteger(cursorLine) ? { cursorLine: cursorLine as number } : {}),
    ...(Number.isInteger(cursorColumn) ? { cursorColumn: cursorColumn as number } : {}),
    ...(draft ? { draft } : {}),
    ...(typeof owner === 'string' ? { owner } : {}),
  };
}

function sanitizeLayout(value: unknown, depth = 0): SessionLayout | null {
  if (Number.isInteger(value) && (value as number) >= 0) return value as number;
  if (!isRecord(value) || depth === MAX_LAYOUT_DEPTH) return null;
  const { direction, parts, sizes } = value;
  if ((direction !== 'row' && direction !== 'column') || !Array.isArray(parts) || !Array.isArray(sizes)) return null;
  const sound = parts.map((part) => sanitizeLayout(part, depth + 1));
  const areWeights = sizes.every((size) => typeof size === 'number' && size > 0 && size <= MAX_LAYOUT_WEIGHT);
  if (sound.includes(null) || sound.length < 2 || sizes.length !== sound.length || !areWeights) return null;
  return { direction, parts: sound as SessionLayout[], sizes: sizes as number[] };
}

function sanitizePanels(value: unknown): SessionPanels | null {
  if (!isRecord(value) || !Array.isArray(value['openFolders'])) return null;
  const { bottom, openFolders } = value;
  return {
    openFolders: openFolders.filter((folder) => typeof folder === 'string').slice(0, MAX_OPEN_FOLDERS),
    bottom: typeof bottom === 'string' ? bottom : null,
  };
}

/**
 * A session with just its known members, or null when it is none. Every way in and every way out passes
 * here. Tabs are capped, but never one that holds unsaved text.
 */
export function sanitizeSession(value: unknown): StoredSession | null {
  if (!isRecord(value) || value['version'] !== 1 || !Array.isArray(value['tabs'])) return null;
  const { savedAt, folders, tabs, activeGroup, emptyGroups, pickedFiles, pluginOwners } = value;
  const sound = tabs.map(sanitizeTab).filter((tab) => tab !== null);
  const layout = sanitizeLayout(value['layout']);
  const panels = sanitizePanels(value['panels']);
  return {
    version: 1,
    savedAt: typeof savedAt === 'number' && Number.isFinite(savedAt) ? savedAt : 0,
    folders: Array.isArray(folders) ? folders.filter((folder) => typeof folder === 'string') : [],
    tabs: sound.filter((tab, index) => index < MAX_TABS || tab.draft),
    activeGroup: groupIndex(activeGroup),
    ...(layout === null ? {} : { layout }),
    ...(layout !== null && Array.isArray(emptyGroups)
      ? { emptyGroups: emptyGroups.filter((group) => Number.isInteger(group)).slice(0, MAX_TABS) }
      : {}),
    ...(panels === null ? {} : { panels }),
    ...sanitizeOwnedLists(value),
    ...(Array.isArray(pickedFiles)
      ? { pickedFiles: pickedFiles.filter((file) => typeof file === 'string').slice(0, MAX_PICKED_FILES) }
      : {}),
    ...(isRecord(pluginOwners) && Object.values(pluginOwners).every((owner) => typeof owner === 'string')
      ? { pluginOwners: pluginOwners as Record<string, string> }
      : {}),
  };
}
