import { request } from './channel.ts';
import { text } from './checks.ts';
import { filePath } from './file-arguments.ts';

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
