import { event, request } from './channel.ts';
import { text } from './checks.ts';

/** What this program is, for the about dialog and for reports. */
export interface AppVersions {
  readonly version: string;
  /** The source revision of the build; "dev" for one that was never released. */
  readonly commit: string;
  /** The browser that draws the windows, with its version. */
  readonly engine: string;
  /** The version of the host's script runtime. */
  readonly runtime: string;
  readonly platform: string;
  readonly arch: string;
}

/** More text than a clipboard is made for. */
const MAX_CLIPBOARD_LENGTH = 64 * 1024 * 1024;

export const applicationChannels = {
  appVersions: request<() => AppVersions>('app:versions', []),
  clipboardWriteText: request<(text: string) => void>('clipboard:write', [text({ max: MAX_CLIPBOARD_LENGTH })]),
  clipboardReadText: request<() => string>('clipboard:read', []),
  /** Whether a screen reader runs now. */
  hasScreenReader: request<() => boolean>('app:accessibility-support', []),
  /** A command of the application menu, chosen there or by its keys. */
  onMenuAction: event<string>('menu:action'),
};
