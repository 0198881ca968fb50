import { bulkRequest, event, request } from './channel.ts';
import { bytes, finiteNumber, optional, text } from './checks.ts';
import { type PluginPrincipal, pluginPrincipal } from './principal.ts';

/** What this program is, for the about dialog and for reports. */
export interface AppVersions {
  readonly version: string;
  /** The source revision of the build; "dev" when its sources were not those of a commit. */
  readonly commit: string;
  /** The browser that draws the windows, with its version. */
  readonly engine: string;
  /** The version of the host's script runtime. */
  readonly runtime: string;
  readonly platform: string;
  readonly arch: string;
}

/** More text than a clipboard is made for. */
export const MAX_CLIPBOARD_LENGTH = 64 * 1024 * 1024;

const colour = text({ max: 128 });

export const applicationChannels = {
  appVersions: request<() => AppVersions>('app:versions', []),
  /** With a principal the write counts as that plugin's. */
  clipboardWriteText: request<(text: string, principal?: PluginPrincipal) => void>(
    'clipboard:write',
    [text({ max: MAX_CLIPBOARD_LENGTH }), optional(pluginPrincipal)],
    { sends: 'last-if-present' },
  ),
  clipboardWriteImage: bulkRequest<(png: Uint8Array, principal?: PluginPrincipal) => void>(
    'clipboard:write-image',
    [bytes(MAX_CLIPBOARD_LENGTH), optional(pluginPrincipal)],
    { sends: 'last-if-present' },
  ),
  clipboardHasImage: request<() => boolean>('clipboard:has-image', []),
  clipboardReadText: request<() => string>('clipboard:read', []),
  /** Whether a screen reader runs now. */
  hasScreenReader: request<() => boolean>('app:accessibility-support', []),
  /** Comes once any window has asked `hasScreenReader`. */
  onScreenReaderChanged: event<boolean>('app:accessibility-support-changed'),
  /** Shows the application menu at a point of the page. */
  popupMenu: request<(x: number, y: number) => void>('menu:popup', [finiteNumber(), finiteNumber()]),
  /** Changes nothing: windows stand in the system's own frame. */
  setTitleBarOverlay: request<(colour: string, symbolColour: string) => void>('window:titlebar-overlay', [
    colour,
    colour,
  ]),
  /** A recent folder that was picked in the application menu. */
  onMenuOpenProject: event<string>('menu:open-project'),
  /** A command of the application menu, chosen there or by its keys. */
  onMenuAction: event<string>('menu:action'),
};
