import { stat } from 'node:fs/promises';
import type { PtyCreateOptions, TerminalHistoryMode } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { PtyLaunch } from '../../terminal/pty/contract.ts';
import type { LaunchRedemption, PreparedLaunch, TerminalPluginCollaborators } from '../../terminal/launch-contract.ts';
import {
  prepareHostSecretBindings,
  processSecretEnvironment,
  redeemSignedTerminalLaunch,
  type SignedLaunchPorts,
} from './plugin-launch.ts';

export type TerminalSettings = Pick<
  SettingsSnapshot,
  | 'terminalProfiles'
  | 'defaultTerminalProfile'
  | 'terminalHistoryMode'
  | 'terminalShellIntegration'
  | 'terminalControlProtocol'
>;

export interface LaunchPorts extends SignedLaunchPorts {
  readonly plugins: TerminalPluginCollaborators;
  readonly settings: () => TerminalSettings;
  /** The canonical path of a folder that the window, or its plugin, may read; throws for any other. */
  readonly authorizeFolder: (folder: string, pluginId: string | undefined) => string;
  /** Where a terminal starts that names no folder. */
  readonly defaultFolder: () => string;
  readonly redeemLaunch: (request: LaunchRedemption) => Promise<PreparedLaunch | null>;
}

export interface ReadyLaunch {
  readonly launch: PtyLaunch;
  /** Its resources are the caller's to release. */
  readonly prepared: PreparedLaunch | null;
  readonly pluginId: string | undefined;
  /** Throws when the rights behind the launch are not what they were. */
  readonly assertLaunchCurrent: () => void;
}

/** Makes a page's wish into a launch: its plugin, its folder, its secrets and its program. */
export async function readyLaunch(page: Page, options: PtyCreateOptions, ports: LaunchPorts): Promise<ReadyLaunch> {
  const { plugins } = ports;
  const { cols, rows, launch, principal, envSecrets } = options;
  const pluginId = authorizePlugin(page, options, plugins);
  const currentPlugin = (): string | undefined => {
    try {
      return principal === undefined ? undefined : plugins.authorizeTerminalLaunch(page, principal);
    } catch {
      return undefined;
    }
  };
  const authorizeFolder = (): string | undefined =>
    options.cwd === undefined ? undefined : ports.authorizeFolder(options.cwd, pluginId);
  const requested = authorizeFolder();
  const authorizedCwd = requested ?? ports.defaultFolder();

  if (pluginId !== undefined) {
    const isSlot = (key: string): boolean => plugins.isHostLaunchSlot(pluginId, key);
    await prepareHostSecretBindings(
      pluginId,
      envSecrets,
      (id, key) => plugins.prepareTerminalSecret(id, key),
      currentPlugin,
      isSlot,
    );
  }
  const secretEnv = await processSecretEnvironment(pluginId, envSecrets, (id, ref) =>
    plugins.resolveTerminalSecret(id, ref),
  );

  // A token is spent last: from there on a failure has something to release.
  let prepared: Redeemed | null = null;
  let program: Pick<PtyLaunch, 'command' | 'args' | 'env'>;
  if (launch && 'runToken' in launch) {
    prepared = await redeem({ page, runToken: launch.runToken, pluginId }, authorizedCwd, secretEnv, ports);
    program = { command: prepared.command, args: prepared.args, env: prepared.env ?? {} };
  } else {
    const named = launch ?? profileProgram(options.profileId, ports.settings());
    program = { ...named, env: { ...(await ports.developerEnvironment(authorizedCwd)), ...named.env } };
  }
  const cwd = prepared?.cwd ?? authorizedCwd;
  return {
    launch: { ...program, env: { ...program.env, ...secretEnv }, cwd, cols, rows },
    prepared,
    pluginId,
    assertLaunchCurrent() {
      if (currentPlugin() !== pluginId) throw new Error('Terminal launch principal changed during preparation');
      if (authorizeFolder() !== requested) throw new Error('Terminal launch location changed during preparation');
      if (pluginId === undefined) return;
      plugins.requireTerminalLaunch(pluginId, { cwd, signed: prepared?.signed ?? false, profile: prepared?.profile });
    },
  };
}

/** Only a plugin names a program of its own, and another machine only under a scheme that it has declared. */
function authorizePlugin(
  page: Page,
  { principal, launch, remote }: PtyCreateOptions,
  plugins: TerminalPluginCollaborators,
): string | undefined {
  if (principal === undefined) {
    if (remote || (launch && 'command' in launch)) throw new Error(t('ipcErrors.pluginPrincipalDenied'));
    return undefined;
  }
  const pluginId = plugins.authorizeTerminalLaunch(page, principal);
  if (!remote) return pluginId;
  const declared = plugins.terminalLocations().find(({ contribution }) => contribution.scheme === remote.scheme);
  if (declared?.pluginId === pluginId && plugins.authorizeTerminalLocation(page, principal) === pluginId)
    return pluginId;
  throw new Error(t('ipcErrors.pluginPrincipalDenied'));
}

interface Redeemed extends PreparedLaunch {
  readonly signed?: true;
  readonly profile?: string | undefined;
}

async function redeem(
  request: LaunchRedemption,
  authorizedCwd: string,
  secretEnv: Environment,
  ports: LaunchPorts,
): Promise<Redeemed> {
  const prepared = await ports.redeemLaunch(request);
  if (prepared) return prepared;
  const { pluginId } = request;
  if (pluginId === undefined) throw new Error(t('terminal.launchExpired'));
  const { signed, cwd, launch } = await redeemSignedTerminalLaunch(ports, {
    ...request,
    pluginId,
    authorizedCwd,
    secretEnv,
  });
  const { profile, processJoin, release: releasePrivateFiles } = signed;
  return { ...launch, cwd, signed: true, profile, releasePrivateFiles, ...(processJoin && { processJoin }) };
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
