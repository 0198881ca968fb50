import { event, request } from './channel.ts';

export interface UpdateState {
  /** "unavailable" is for a build that has no feed. */
  readonly phase: 'unavailable' | 'idle' | 'checking' | 'current' | 'available' | 'downloading' | 'ready' | 'error';
  /** Whether this build can install an update itself. */
  readonly canInstall: boolean;
  /** The newer version. */
  readonly version?: string;
  /** Where a person can get the installer by hand. */
  readonly downloadUrl?: string;
  /** How much of the download has come, from 0 to 100. */
  readonly percent?: number;
  /** What went wrong, in the phase "error". */
  readonly message?: string;
}

const binding = { binding: 'window' } as const;

/** Newer versions of the application. A failure is a state, not a rejection. */
export const updateChannels = {
  updateCurrent: request<() => UpdateState>('update:current', [], binding),
  updateCheck: request<() => UpdateState>('update:check', [], binding),
  updateDownload: request<() => UpdateState>('update:download', [], binding),
  /** True when the application was asked to quit for it; the person may still choose to stay. */
  updateInstall: request<() => boolean>('update:install', [], binding),
  onUpdateState: event<UpdateState>('update:state'),
};
