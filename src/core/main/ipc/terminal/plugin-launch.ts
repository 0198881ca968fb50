/*
 * Turns what a plugin asked for into a command, a folder and variables that a terminal can start
 * with. A signed launch is redeemed by its token, checked against its profile and merged with the
 * toolchain's variables. Secrets take two steps: `prepareHostSecretBindings` makes those ready
 * that the host holds, and `processSecretEnvironment` reads the values by variable name. Nothing
 * is kept between calls, as the state lives behind the ports and callbacks.
 */
import type { TerminalSecretRef } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { SignedTerminalLaunch, TerminalPluginCollaborators } from '../../terminal/launch-contract.ts';

type SecretBindings = Readonly<Record<string, TerminalSecretRef>> | undefined;

export interface SignedLaunchPorts {
  readonly plugins: Pick<TerminalPluginCollaborators, 'consumeSignedTerminalLaunch' | 'requireTerminalLaunch'>;
  readonly ownerOf: (page: Page) => string;
  /** What the toolchains chosen for a folder add to a terminal's variables. */
  readonly developerEnvironment: (cwd: string) => Environment | Promise<Environment>;
}

export interface SignedLaunchRequest {
  readonly page: Page;
  readonly runToken: string;
  readonly pluginId: string;
  readonly authorizedCwd: string;
  readonly secretEnv: Environment;
}

export interface RedeemedSignedLaunch {
  readonly signed: SignedTerminalLaunch;
  readonly cwd: string;
  readonly launch: { readonly command: string; readonly args: readonly string[]; readonly env: Environment };
}

/** Spends a plugin's token. When that fails the launch's private files are gone; else they are the caller's. */
export async function redeemSignedTerminalLaunch(
  ports: SignedLaunchPorts,
  request: SignedLaunchRequest,
): Promise<RedeemedSignedLaunch> {
  const { page, runToken, pluginId } = request;
  const signed = ports.plugins.consumeSignedTerminalLaunch(runToken, ports.ownerOf(page), pluginId);
  // Nothing was handed over, so there is nothing to release yet.
  if (!signed) throw new Error('Prepared run is unknown or expired');
  const { command, args, literalEnv, secretEnv, profile, cwd = request.authorizedCwd } = signed;
  try {
    if (profile !== undefined) ports.plugins.requireTerminalLaunch(pluginId, { cwd, signed: true, profile });
    // Later sources win: the toolchain, the launch's literals, its signed secrets, then the
    // secrets of the request. This stays inside the `try` because the toolchain lookup may fail
    // when the token is already spent.
    const env = { ...(await ports.developerEnvironment(cwd)), ...literalEnv, ...secretEnv, ...request.secretEnv };
    return { signed, cwd, launch: { command, args: [...args], env } };
  } catch (error) {
    // A failed release is only logged, so that it doesn't hide the error that stopped the launch.
    await signed.release().catch((failure: unknown) => console.warn('[pty] private files of a launch stay:', failure));
    throw error;
  }
}

/** Makes the secrets ready that the host holds itself. One after another, since each may ask the person. */
export async function prepareHostSecretBindings(
  pluginId: string,
  secrets: SecretBindings,
  prepare: TerminalPluginCollaborators['prepareTerminalSecret'],
  currentPlugin: () => string | undefined,
  isHostLaunchSlot: (key: string) => boolean,
): Promise<void> {
  const assertSamePlugin = (): void => {
    if (currentPlugin() !== pluginId) throw new Error(t('ipcErrors.pluginPrincipalDenied'));
  };
  for (const [name, { key }] of Object.entries(secrets ?? {})) {
    if (!isHostLaunchSlot(key)) continue;
    assertSamePlugin();
    const isReady = await prepare(pluginId, key);
    // Checked again, because the plugin may have stopped or changed while `prepare` waited for the
    // person.
    assertSamePlugin();
    if (!isReady) throw new Error(`secret_missing: ${name}`);
  }
}

/** The variables that carry a plugin's secrets to its terminal. */
export async function processSecretEnvironment(
  pluginId: string | undefined,
  secrets: SecretBindings,
  resolve: TerminalPluginCollaborators['resolveTerminalSecret'],
): Promise<Environment> {
  const variables: [string, string][] = [];
  for (const [name, ref] of Object.entries(secrets ?? {})) {
    // Thrown only when there is a secret to resolve. With none, a terminal without a plugin gets
    // an empty result.
    if (pluginId === undefined) throw new Error('secret_missing: only a plugin terminal names secrets');
    const value = await resolve(pluginId, ref);
    // An empty value counts as missing, so no program starts with a blank secret.
    if (!value) throw new Error(`secret_missing: ${name}`);
    variables.push([name, value]);
  }
  return Object.fromEntries(variables);
}
