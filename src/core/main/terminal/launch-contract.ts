import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { TerminalSecretRef } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { Environment } from '../platform/process/environment.ts';
import { type DeclaredTerminalLocation, type ExecLocation, REF_REFUSED } from './locations/contract.ts';
import type { LaunchObserver, ProcessJoin, TerminalProgram } from './pty/contract.ts';
import type { LaunchResources } from './pty/process-join.ts';

/** A launch that the host made ready. The window knows its token only. */
export interface PreparedLaunch extends LaunchResources {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd?: string;
  readonly env?: Environment;
  readonly observer?: LaunchObserver;
  readonly processJoin?: ProcessJoin;
}

export interface LaunchRedemption {
  readonly page: Page;
  readonly runToken: string;
  /** The plugin whose terminal it will be. */
  readonly pluginId: string | undefined;
}

/**
 * Gives the launch of a token once, and only to the page it was made for. Null for a token that it does not know or
 * that serves no more; what it throws ends the terminal's start.
 */
export type LaunchStore = (request: LaunchRedemption) => PreparedLaunch | null | Promise<PreparedLaunch | null>;

/** What one of a plugin's declared operations starts in a terminal. */
export interface SignedTerminalLaunch {
  readonly command: string;
  readonly args: readonly string[];
  readonly literalEnv: Environment;
  readonly secretEnv?: Environment;
  readonly cwd?: string;
  /** The native profile that governs it. */
  readonly profile?: string;
  readonly processJoin?: ProcessJoin;
  /** Removes the private files that were written for it. */
  readonly release: () => Promise<void>;
}

/** What terminals ask of the plugin features, and what those ask of terminals. */
export interface TerminalPluginCollaborators {
  /** The id of the plugin that a principal lets have terminals in a window; throws for any other. */
  authorizeTerminalLaunch(page: Page, principal: PluginPrincipal): string;
  /** The same for the right to terminal locations. */
  authorizeTerminalLocation(page: Page, principal: PluginPrincipal): string;
  /** Throws unless the plugin's native profile, or the one named, allows "terminal.launch" in that folder. */
  requireTerminalLaunch(pluginId: string, launch: { cwd: string; signed: boolean; profile?: string | undefined }): void;
  consumeSignedTerminalLaunch(runToken: string, ownerId: string, pluginId: string): SignedTerminalLaunch | null;
  /** Null when it is missing. */
  resolveTerminalSecret(pluginId: string, ref: TerminalSecretRef): string | null | Promise<string | null>;
  /** Whether the host itself holds that secret, and must make it ready for each launch. */
  isHostLaunchSlot(pluginId: string, key: string): boolean;
  prepareTerminalSecret(pluginId: string, key: string): Promise<boolean>;
  /** What the host holds in such a slot. Null when it isn't ready, or not for this plugin. */
  hostLaunchSecret(pluginId: string, key: string): string | null;
  /** At most one for each scheme. */
  terminalLocations(): readonly DeclaredTerminalLocation[];
  /** The folder of a window's terminal, to run a plugin's process in. The terminals provide it. */
  resolveExecLocation(page: Page, location: TerminalLocationRef): ExecLocation;
  /** What runs in the terminals that the plugin has in a window. The terminals provide it. */
  terminalPrograms(page: Page, pluginId: string): readonly TerminalProgram[];
}

function denied(): never {
  throw new Error(t('ipcErrors.pluginPrincipalDenied'));
}

export const NO_TERMINAL_PLUGINS: TerminalPluginCollaborators = {
  authorizeTerminalLaunch: denied,
  authorizeTerminalLocation: denied,
  requireTerminalLaunch: denied,
  consumeSignedTerminalLaunch: () => null,
  resolveTerminalSecret: () => null,
  isHostLaunchSlot: () => false,
  prepareTerminalSecret: async () => false,
  hostLaunchSecret: () => null,
  terminalLocations: () => [],
  resolveExecLocation: () => ({ ok: false, code: REF_REFUSED }),
  terminalPrograms: () => [],
};
