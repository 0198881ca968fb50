/** The one manager of the agent runtime in this process, or what stands in for it in an automated run. */
import { readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { MANAGED_OPENCODE_ALIAS } from '#contracts/shared/lsp/managed-runtime.ts';
import type { ManagedRuntimeHost, ManagedRuntimeIdentity } from '#core/main/ipc/plugins/packages/package-contract.ts';
import {
  createManagedRuntimeManager,
  managedRuntimeFetchForEnvironment,
  managedRuntimePaths,
  type ManagedRuntimeOptions,
} from './manager.ts';

/** The file that describes a runtime which is there already. It counts only in an automated run with its own home. */
const IDENTITY_VARIABLE = 'VORN_E2E_MANAGED_RUNTIME_IDENTITY';

export interface ManagedRuntimePlaces {
  readonly packaged: boolean;
  readonly appPath: string;
  readonly resourcesPath: string;
  readonly userData: string;
  /** The isolated home of an automated run; empty in any other. */
  readonly automationHome: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly platform?: NodeJS.Platform;
}

/**
 * Works on the path from home to candidate. With home /h, the candidate /h/a/b gives a/b and
 * passes, /h itself gives an empty path and fails, and /x gives ../x and fails. A folder named ..a
 * passes, because the separator is part of the prefix. The last test is for Windows, where a path
 * on another drive comes back absolute.
 */
function isInside(home: string, candidate: string): boolean {
  const below = path.relative(home, candidate);
  return below !== '' && below !== '..' && !below.startsWith(`..${path.sep}`) && !path.isAbsolute(below);
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && path.isAbsolute(value);
}

/**
 * Null means an ordinary run: no isolated home, or no absolute path in the variable. Once both are
 * there, any fault throws instead, so that a broken fixture does not quietly turn into a real
 * installation.
 */
export function fixtureIdentity(
  automationHome: string,
  environment: NodeJS.ProcessEnv = process.env,
): ManagedRuntimeIdentity | null {
  const file = environment[IDENTITY_VARIABLE];
  if (automationHome === '' || !isAbsolutePath(file)) return null;
  // Must come before the read, so that no file outside the home is opened.
  if (!isInside(automationHome, file)) {
    throw new Error('E2E managed runtime identity must stay inside the isolated home');
  }
  const identity = JSON.parse(readFileSync(file, 'utf8')) as ManagedRuntimeIdentity;
  const { alias, version, target } = identity;
  const places = ['root', 'manifestPath', 'executable'] as const;
  const isValid =
    alias === MANAGED_OPENCODE_ALIAS &&
    typeof version === 'string' &&
    /^\d+\.\d+\.\d+$/.test(version) &&
    typeof target === 'string' &&
    /^[a-z0-9]+-[a-z0-9]+$/.test(target) &&
    places.every((field) => isAbsolutePath(identity[field]));
  if (!isValid) throw new Error('E2E managed runtime identity is invalid');
  // The fields are known to be absolute strings by now, which both calls below rely on. A path
  // that does not exist makes statSync throw its own error, before the message about availability.
  for (const field of places) {
    if (!isInside(automationHome, identity[field])) {
      throw new Error(`E2E managed runtime ${field} is outside the isolated home`);
    }
    const status = statSync(identity[field]);
    if (!(field === 'root' ? status.isDirectory() : status.isFile())) {
      throw new Error(`E2E managed runtime ${field} is unavailable`);
    }
  }
  // One object goes to all callers of the fixture host, so none of them may change it.
  return Object.freeze(identity);
}

export function fixtureHost(identity: ManagedRuntimeIdentity): ManagedRuntimeHost {
  const { version, target } = identity;
  return {
    inspectOpenCode: () => Promise.resolve(identity),
    ensureOpenCode(progress?: Parameters<ManagedRuntimeHost['ensureOpenCode']>[0]) {
      // Progress is told before the promise is returned, and goes straight to ready, since there
      // is nothing to fetch or unpack.
      progress?.(
        Object.freeze({ alias: MANAGED_OPENCODE_ALIAS, version, target, state: 'ready', detail: 'e2e-fixture' }),
      );
      return Promise.resolve(identity);
    },
  };
}

/** Answers one manager to all callers. A build of it that failed stays failed until the next start. */
export function createManagedRuntimeHost(
  places: ManagedRuntimePlaces,
  options: Partial<ManagedRuntimeOptions> = {},
): () => Promise<ManagedRuntimeHost> {
  const { automationHome, environment, platform = process.platform } = places;
  // Read here and not in build, so a bad fixture fails the creation of the host and not its first
  // use.
  const fixture = fixtureIdentity(automationHome, environment);
  let host: Promise<ManagedRuntimeHost> | undefined;

  function build(): Promise<ManagedRuntimeHost> {
    if (fixture) return Promise.resolve(fixtureHost(fixture));
    const localData = platform === 'win32' ? environment['LOCALAPPDATA'] : undefined;
    // The automation home wins on every platform. Otherwise Windows with LOCALAPPDATA at C:\L
    // gives C:\L\Vorn, and an unset or empty variable falls back to the given userData.
    const userData = automationHome || (localData ? path.join(localData, 'Vorn') : places.userData);
    const offline = managedRuntimeFetchForEnvironment(environment);
    // Later spreads win: the options may replace the paths, and a fetch chosen by the environment
    // replaces even one from the options.
    return createManagedRuntimeManager({
      ...managedRuntimePaths({ ...places, userData }),
      ...options,
      ...(offline && { fetch: offline }),
    });
  }
  // The promise is kept, not its result, so callers that arrive while the first build is still
  // running share it.
  return () => (host ??= build());
}
