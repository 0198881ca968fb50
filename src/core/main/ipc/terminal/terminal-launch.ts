import { stat } from 'node:fs/promises';
import type { PtyCreateOptions, TerminalHistoryMode } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { ProcessJoin, PtyLaunch } from '../../terminal/pty/contract.ts';
import type { LaunchResources } from '../../terminal/pty/process-join.ts';

/** A launch that the host made ready. The window knows its token only. */
export interface PreparedLaunch extends LaunchResources {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd?: string;
  readonly env?: Environment;
  readonly processJoin?: ProcessJoin;
}

export type TerminalSettings = Pick<
  SettingsSnapshot,
  'terminalProfiles' | 'defaultTerminalProfile' | 'terminalHistoryMode'
>;

export interface LaunchPorts {
  readonly settings: () => TerminalSettings;
  /** The canonical path of a folder that the window may read; throws for any other. */
  readonly authorizeFolder: (folder: string) => string;
  /** Where a terminal starts that names no folder. */
  readonly defaultFolder: () => string;
  /** Gives a prepared launch once, to the page it was made for; null for any other token. */
  readonly redeemLaunch: (page: Page, token: string) => PreparedLaunch | null;
}

export interface ReadyLaunch {
  readonly launch: PtyLaunch;
  readonly prepared: PreparedLaunch | null;
}

/** Makes a page's wish into a launch: its folder, and the program of its token or profile. */
export function readyLaunch(page: Page, options: PtyCreateOptions, ports: LaunchPorts): ReadyLaunch {
  const { cols, rows, launch } = options;
  const requested = options.cwd === undefined ? undefined : ports.authorizeFolder(options.cwd);
  const prepared = launch && 'runToken' in launch ? ports.redeemLaunch(page, launch.runToken) : null;
  if (launch && !prepared) throw new Error(t('terminal.launchExpired'));
  const cwd = prepared?.cwd ?? requested ?? ports.defaultFolder();
  const program = prepared ?? profileProgram(options.profileId, ports.settings());
  return { launch: { ...program, cwd, cols, rows }, prepared };
}

function profileProgram(
  profileId: string | undefined,
  { terminalProfiles, defaultTerminalProfile }: TerminalSettings,
): Pick<PtyLaunch, 'command' | 'args' | 'env'> {
  const find = (id: string) => terminalProfiles.find((profile) => profile.id === id);
  // A restored terminal may name a profile that was removed since.
  const profile = (profileId === undefined ? undefined : find(profileId)) ?? find(defaultTerminalProfile);
  if (!profile) return {};
  const { command, args, env } = profile;
  return {
    ...(command !== '' && { command }),
    ...((command !== '' || args.length > 0) && { args }),
    ...(env && { env }),
  };
}

/** Fails in the person's language where the system would end the program without a word. */
export async function assertFolderExists(folder: string): Promise<void> {
  const status = await stat(folder).catch(() => null);
  if (!status?.isDirectory()) throw fileError('ENOENT', t('ipcErrors.notAFolder', { path: folder }));
}

/** How much of a terminal's commands is remembered: what the window wants, and the settings allow. */
export function effectiveHistoryMode(
  wanted: TerminalHistoryMode | undefined,
  setting: SettingsSnapshot['terminalHistoryMode'],
): TerminalHistoryMode {
  const order = ['off', 'session', 'persist'] as const;
  const allowed = order.find((mode) => mode === setting) ?? 'off';
  return order.indexOf(wanted ?? 'persist') < order.indexOf(allowed) ? (wanted ?? allowed) : allowed;
}
