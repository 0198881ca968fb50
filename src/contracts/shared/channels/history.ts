import { MAX_TEXT_FILE_BYTES } from '../files/limits.ts';
import { bulkRequest, request } from './channel.ts';
import { longText, text } from './checks.ts';
import { filePath } from './file-arguments.ts';
import type { LongText } from './long-text.ts';

export interface LocalHistoryEntry {
  /** One that begins with "image-" is a checkpoint: saved bytes, or that there was no file. */
  readonly id: string;
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly size: number;
}

export interface HistoryImagePreview {
  readonly historyId: string;
  /** Authorises the one restoration that was previewed. */
  readonly token: string;
  readonly restores: 'absence' | 'bytes';
}

const id = text({ min: 1, max: 128 });

/** Earlier versions of saved files. The host keeps one with every save. */
export const historyChannels = {
  /** Keeps a text that no save of the window wrote, unless the person keeps no history. */
  historyPush: bulkRequest<(path: string, content: LongText) => void>('history:push', [
    filePath,
    longText(MAX_TEXT_FILE_BYTES),
  ]),
  historyList: request<(path: string) => LocalHistoryEntry[]>('history:list', [filePath]),
  historyRead: request<(path: string, id: string) => string | null>('history:read', [filePath, id]),
  historyImagePreview: request<(path: string, id: string) => HistoryImagePreview | null>('history:image-preview', [
    filePath,
    id,
  ]),
  historyImageRestore: request<(token: string) => void>('history:image-restore', [id]),
  historyUsage: request<() => { files: number; bytes: number }>('history:usage', []),
  historyClearAll: request<() => void>('history:clear-all', []),
};
