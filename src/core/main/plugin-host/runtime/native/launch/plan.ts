/** From a plugin's native profile to the folder and the variables that its program starts with. */
import { isNativeProfileAbsent } from '#contracts/plugin-api/native/profile-launch.ts';
import { PLUGIN_NATIVE_INTERACTIVE_HELPERS } from '#contracts/plugin-api/native/profile-vocabulary.ts';
import { isNativeExecOperation } from '#contracts/plugin-api/workers/argument-primitives/processes.ts';
import type { PreparedNativeLaunch } from '../../../../language-services/plugins/contract.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import type { NativeProfile } from '../../sidecars/launch/admission.ts';
import {
  launchRootDisposal,
  minimalEnvironment,
  privateLaunchRoot,
  serviceEnvironment,
} from '../../sidecars/launch/environment.ts';
import { PluginNativeRunError } from '../contract.ts';

type Helper = (typeof PLUGIN_NATIVE_INTERACTIVE_HELPERS)[number];

export type NativeLaunchPlan =
  | { readonly kind: 'unsigned' }
  | {
      readonly kind: 'signed';
      readonly environment: 'minimal' | 'user-profile';
      readonly workingDirectory: 'private' | 'caller';
      readonly disabledHelpers: readonly Helper[];
    };

export const NATIVE_EXEC_OPERATION_PREFIX = 'process.exec.';

const PROFILE_SURFACES: Readonly<Record<'process.exec' | 'terminal.launch', readonly unknown[]>> = {
  'process.exec': ['tool', 'process', 'native-child'],
  'terminal.launch': ['terminal'],
};

/** An editor that fails makes a tool give up, where one that succeeds would have it go on with an unread text. */
const HELPERS_OFF: Readonly<Record<Helper, Environment>> = {
  pager: { PAGER: 'cat', GIT_PAGER: 'cat' },
  editor: { EDITOR: 'false', VISUAL: 'false', GIT_EDITOR: 'false', GIT_SEQUENCE_EDITOR: 'false' },
  askpass: { GIT_ASKPASS: '', SSH_ASKPASS: '', SSH_ASKPASS_REQUIRE: 'never', GIT_TERMINAL_PROMPT: '0' },
};

export function nativeExecProfileId(operation?: string): string {
  return operation === undefined ? 'process.exec' : NATIVE_EXEC_OPERATION_PREFIX + operation;
}

/** The row that a declared operation runs under: the one it names, else the one of its name, else the plugin's own. */
export function signedNativeRowCoordinate(
  { id, profile }: { readonly id: string; readonly profile?: string | undefined },
  resolve: (coordinate: string) => NativeProfile,
): string {
  const own = nativeExecProfileId(id);
  return profile ?? (isNativeExecOperation(id) && !isNativeProfileAbsent(resolve(own)) ? own : nativeExecProfileId());
}

/** Only a plugin of the product may launch without a profile, and only where none was asked for by name (`signed`). */
export function requireNativeLaunch(
  resolution: NativeProfile | undefined,
  operation: keyof typeof PROFILE_SURFACES,
  cwd: string | undefined,
  signed: boolean,
): NativeLaunchPlan {
  if (isNativeProfileAbsent(resolution) && !signed && !resolution?.requiresSignature) return { kind: 'unsigned' };
  const refusal = (detail: string): Error => new PluginNativeRunError('native_profile_refused', detail);
  if (!resolution?.ok) throw refusal(resolution?.code ?? 'native_profile_unavailable');
  const { authority, surface } = resolution;
  if (!authority) throw refusal('native_profile_incomplete');
  if (!PROFILE_SURFACES[operation].includes(surface))
    throw refusal(`a profile of the surface ${surface} admits no ${operation}`);
  if (cwd !== undefined && authority.workingDirectory === 'private') {
    throw refusal('the profile starts in a private directory, and this launch names another');
  }
  return {
    kind: 'signed',
    environment: authority.launchEnvironment === 'minimal-headless' ? 'minimal' : 'user-profile',
    // Never the host's own folder by default.
    workingDirectory: cwd === undefined ? 'private' : 'caller',
    disabledHelpers: PLUGIN_NATIVE_INTERACTIVE_HELPERS.filter(
      (name) => authority.interactiveHelpers?.[name] !== 'user',
    ),
  };
}

export function withHelpersDisabled(
  env: Environment,
  helpers: readonly Helper[],
  platform: NodeJS.Platform,
): Environment {
  return helpers.reduce((result, helper) => serviceEnvironment([], HELPERS_OFF[helper], {}, result, platform), env);
}

export function prepareNativeLaunch(
  plan: NativeLaunchPlan,
  cwd: string | undefined,
  userEnvironment: () => Environment,
  literal: Environment = {},
  parent: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): PreparedNativeLaunch {
  const nothing = (): Promise<void> => Promise.resolve();
  if (plan.kind === 'unsigned') return { cwd, env: userEnvironment(), dispose: nothing };
  const quiet = (env: Environment): Environment => withHelpersDisabled(env, plan.disabledHelpers, platform);
  // Before the root is made, so that a failure leaves none behind.
  const user = plan.environment === 'user-profile' ? quiet(userEnvironment()) : undefined;
  if (user && plan.workingDirectory === 'caller') return { cwd, env: user, dispose: nothing };
  const root = privateLaunchRoot(platform, 'native-process');
  const minimal = minimalEnvironment(platform, root.home, root.temp, parent);
  return {
    cwd: plan.workingDirectory === 'private' ? root.cwd : cwd,
    env: user ?? quiet(serviceEnvironment([], literal, {}, minimal, platform)),
    dispose: launchRootDisposal(root),
  };
}

/** The person's variables for a plugin's program. The search path keeps the one spelling that it has there. */
export function execEnvironment(
  machinePath: string,
  derived: Environment = {},
  requested: Environment = {},
  parent: Environment = process.env,
): Environment {
  const isPath = (name: string): boolean => name.toUpperCase() === 'PATH';
  const pathName = Object.keys(parent).find(isPath) ?? 'PATH';
  const layers = [{ PATH: machinePath }, derived, requested].flatMap((layer) => Object.entries(layer));
  return { ...parent, ...Object.fromEntries(layers.map(([name, value]) => [isPath(name) ? pathName : name, value])) };
}
