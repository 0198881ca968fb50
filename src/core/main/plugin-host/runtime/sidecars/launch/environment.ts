/** Where a plugin's process starts, and what it is told of this machine. */
import { chmodSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServiceStartOptions } from '#contracts/plugin-api/workers/argument-primitives/process-calls.ts';
import type { PreparedNativeLaunch } from '../../../../language-services/plugins/contract.ts';
import { environmentValue, type Environment } from '../../../../platform/process/environment.ts';
import type { NativeProfile } from './admission.ts';
import { temporaryPrefix } from '../../../../filesystem/temporary-folders.ts';

/**
 * The three folders are siblings directly under `root`, so removing `root` clears all of them.
 */
export type PrivateLaunchRoot = Readonly<Record<'root' | 'cwd' | 'home' | 'temp', string>>;

/** Secrets win over the caller's variables, and those over the parent's. */
export function serviceEnvironment(
  envUnset: readonly string[] | undefined,
  explicit: Environment | undefined,
  secrets: Environment | undefined,
  parent: Environment,
  platform: NodeJS.Platform,
): Environment {
  // Windows takes `Path` and `PATH` for one variable, so names are compared there in upper case.
  // The map holds whole entries, so the last writer's spelling survives: a parent's `Path` with an
  // explicit `PATH` yields `PATH` alone. Elsewhere the two stay separate variables.
  const keyOf = (name: string): string => (platform === 'win32' ? name.toUpperCase() : name);
  const variables = new Map(Object.entries(parent).map((entry) => [keyOf(entry[0]), entry]));
  // Removal comes before the overlay, so a name that is both unset and given explicitly ends up
  // set.
  for (const name of envUnset ?? []) variables.delete(keyOf(name));
  for (const entry of [...Object.entries(explicit ?? {}), ...Object.entries(secrets ?? {})]) {
    variables.set(keyOf(entry[0]), entry);
  }
  return Object.fromEntries(variables.values());
}

export function privateLaunchRoot(platform: NodeJS.Platform, purpose = 'native-service'): PrivateLaunchRoot {
  const root = mkdtempSync(join(tmpdir(), temporaryPrefix(purpose)));
  const folders = { cwd: join(root, 'cwd'), home: join(root, 'home'), temp: join(root, 'temp') };
  try {
    // The root is closed to other users before anything is made inside it.
    if (platform !== 'win32') chmodSync(root, 0o700);
    for (const folder of Object.values(folders)) mkdirSync(folder, { mode: 0o700 });
  } catch (error) {
    // The caller gets no path when this fails, so a half-made root has to be removed here.
    rmSync(root, { recursive: true, force: true });
    throw error;
  }
  return { root, ...folders };
}

/** A second call answers the first one's outcome. */
export function launchRootDisposal({ root }: PrivateLaunchRoot): () => Promise<void> {
  // The promise itself is kept, so calls during a removal share it, and a failed removal is
  // answered again rather than retried.
  let removal: Promise<void> | undefined;
  // Windows lets go of an ended process's folder a moment late.
  return () => (removal ??= rm(root, { recursive: true, force: true, maxRetries: 5 }));
}

/** It has no search path. */
export function minimalEnvironment(
  platform: NodeJS.Platform,
  home: string,
  temp: string,
  parent: Environment,
): Environment {
  if (platform !== 'win32') return { HOME: home, LANG: 'C.UTF-8', LC_ALL: 'C.UTF-8', TMPDIR: temp };
  // Programs on Windows commonly need these two to find system files. One that the parent lacks is
  // left out rather than passed on as undefined.
  const system = ['SystemRoot', 'windir'].map((name) => [name, environmentValue(parent, name, platform)] as const);
  const inherited = Object.fromEntries(system.filter(([, value]) => value !== undefined));
  return { ...inherited, HOME: home, USERPROFILE: home, TEMP: temp, TMP: temp };
}

/** Whoever asks disposes it, once the child is gone or the start is given up. */
export function prepareServiceNativeLaunch(
  profile: NativeProfile | undefined,
  launch: ServiceStartOptions,
  secrets: Environment,
  hostBindings: Environment = {},
  parent: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): PreparedNativeLaunch {
  // A refused profile is treated like an absent one: the caller's folder is used, with the minimal
  // environment.
  const admitted = profile?.ok ? profile : undefined;
  // This is checked before the folders are made, so the throw leaves nothing to clean up.
  if (admitted && !(admitted.authority && admitted.surface)) throw new Error('native_profile_incomplete');
  const root = privateLaunchRoot(platform);
  // The parent is empty here, so this holds just the secrets and the host's bindings, and a
  // binding wins over a secret of the same name.
  const hidden = serviceEnvironment([], secrets, hostBindings, {}, platform);
  // Without an admitted profile this is false, so inheriting the parent's variables takes an
  // explicit authority.
  const inherits = admitted?.authority?.launchEnvironment === 'interactive-user-profile';
  const base = inherits ? parent : minimalEnvironment(platform, root.home, root.temp, parent);
  // The private root exists even when the caller's own folder is used, because home and temp may
  // still point into it. `envUnset` counts only for an inherited environment; a minimal one
  // ignores it, though `launch.env` can still replace its values.
  return {
    cwd: admitted ? root.cwd : launch.cwd || undefined,
    env: serviceEnvironment(inherits ? launch.envUnset : [], launch.env, hidden, base, platform),
    dispose: launchRootDisposal(root),
  };
}
