/** What only an automated run may change. No other run reads these variables. */
import path from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { listOf, oneOf, shape, wholeNumber } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { isAutomationRun } from '#contracts/shared/channels/bridge-arguments.ts';

export const E2E_PRIVATE_HTTP_GRANTS = 'VORN_E2E_PRIVATE_HTTP_GRANTS';
/** One for each server of a test. */
const MAX_GRANTS = 16;

export interface E2EPrivateHttpGrant {
  readonly pluginId: string;
  readonly target: { readonly protocol: 'http:'; readonly hostname: '127.0.0.1'; readonly port: number };
}

function automationValue(name: string, argv: readonly string[], environment: NodeJS.ProcessEnv): string {
  return isAutomationRun(argv, environment) ? (environment[name]?.trim() ?? '') : '';
}

export function selectMachineSecretsFile(
  userDataPath: string,
  argv: readonly string[],
  environment: NodeJS.ProcessEnv,
): string {
  const file = automationValue('VORN_E2E_MACHINE_SECRETS_FILE', argv, environment);
  if (file === '') return path.join(userDataPath, 'secrets.json');
  if (!path.isAbsolute(file)) throw new Error('E2E machine secrets file must be absolute');
  return path.normalize(file);
}

const areGrants = listOf(
  shape({ pluginId: isPluginId, protocol: oneOf('http:'), hostname: oneOf('127.0.0.1'), port: wholeNumber(1, 65_535) }),
  0,
  MAX_GRANTS,
);

/** Loopback ports that the named plugins may reach over plain HTTP. One malformed part refuses the whole value. */
export function selectE2EPrivateHttpGrants(
  argv: readonly string[],
  environment: NodeJS.ProcessEnv,
): E2EPrivateHttpGrant[] {
  const value = automationValue(E2E_PRIVATE_HTTP_GRANTS, argv, environment);
  const grants: unknown = value === '' ? [] : JSON.parse(value);
  if (!areGrants(grants)) throw new Error(`${E2E_PRIVATE_HTTP_GRANTS} is malformed`);
  return grants.map(({ pluginId, ...target }) => Object.freeze({ pluginId, target: Object.freeze(target) }));
}
