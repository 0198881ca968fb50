/** Who makes a native call, and where it may run. */
import type { PluginNativeOperation } from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { NativeRunOptions } from '#contracts/plugin-api/workers/argument-primitives/native-calls.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { NativeOwner } from '../../plugin-host/runtime/native/contract.ts';
import { cwdRefused } from '../../plugin-host/runtime/native/declaration.ts';
import { rootedNativeOutputScrubber, type Fold } from '../../plugin-host/runtime/native/output/fold.ts';
import type { NativeCaller } from '../../plugin-host/runtime/native/start-dispatch.ts';
import type { NativeCallerPorts, NativeChannelPorts } from './native-contract.ts';

/**
 * `resolveCwd` waits for the operation's policy, so the folder is settled only when the run asks
 * for it. `foldOutput` is undefined when no root was named, and the output then stays as it is.
 */
export interface NativePlace {
  readonly resolveCwd: (policy: PluginNativeOperation['cwd']) => string | undefined;
  readonly foldOutput: Fold | undefined;
}

export function principalDenied(): Error {
  return new Error(t('ipcErrors.pluginPrincipalDenied'));
}

/**
 * A plugin with no installation is refused here, so the owner that callers receive has an
 * installation id that is not null.
 */
function ownerFor(window: Page, pluginId: string, ports: NativeCallerPorts): NativeOwner {
  const installationId = ports.installationFor(pluginId);
  if (installationId === null) throw principalDenied();
  return { pluginId, installationId, ownerId: ports.ownerOf(window) };
}

/** For what needs no capability: a plugin's own text streams, and ending what it has started. */
export function resolveIssuedCaller(window: Page, principal: PluginPrincipal, ports: NativeCallerPorts): NativeOwner {
  return ownerFor(window, ports.resolveIssuedPrincipal(window, principal), ports);
}

/**
 * Resolves the caller once for its identity, and gives it an `assertCurrent` that resolves
 * everything again and compares. If `installationFor` answered 'a' at the start and answers 'b' or
 * null later, the check throws, so work that awaits can call it before it acts further.
 */
export function resolveNativeCaller(window: Page, principal: PluginPrincipal, ports: NativeCallerPorts): NativeCaller {
  const resolve = (): NativeOwner => ownerFor(window, ports.authorizeExec(window, principal), ports);
  const caller = resolve();
  const assertCurrent = (): void => {
    const { pluginId, installationId, ownerId } = resolve();
    if (pluginId !== caller.pluginId || installationId !== caller.installationId || ownerId !== caller.ownerId) {
      throw principalDenied();
    }
  };
  return { ...caller, assertCurrent };
}

/** The folder of one of the window's terminals. */
export function locationCwd(
  ports: NativeChannelPorts,
  window: Page,
  principal: PluginPrincipal,
  location: TerminalLocationRef,
  pluginId: string,
): string {
  // Both authorisations must name the plugin that is running; one that names another plugin
  // refuses the call before the location is looked up.
  const named = [ports.authorizeTerminalLocation(window, principal), ports.authorizeTerminalLaunch(window, principal)];
  if (named.some((one) => one !== pluginId)) throw principalDenied();
  const grant = ports.resolveExecLocation(window, location);
  if (!grant.ok) throw new Error(t('ipcErrors.terminalLocationUnavailable', { code: grant.code }));
  return grant.cwd;
}

/** A call that names a place in one of its roots never learns where that root lies. */
export function nativePlaceOf(
  ports: NativeChannelPorts,
  window: Page,
  principal: PluginPrincipal,
  { pluginId, installationId }: NativeOwner,
  { cwd, location }: Pick<NativeRunOptions, 'cwd' | 'location'>,
): NativePlace {
  let foldOutput: Fold | undefined;
  try {
    // The empty relative path asks for the root itself, not the folder within it, because the
    // scrubber must know the whole root. A plain string or a missing `cwd` gives false here and
    // leaves `foldOutput` undefined.
    const rootPath = typeof cwd === 'object' && ports.resolveRootCwd(window, cwd.root, '', installationId, pluginId);
    if (rootPath) foldOutput = rootedNativeOutputScrubber({ rootPath, home: ports.homeDirectory });
  } catch {
    // The caught error is dropped, since its message could carry the path that the caller must not
    // learn.
    throw cwdRefused();
  }
  // Each policy accepts one shape of input: 'none' takes neither `cwd` nor `location`, 'location'
  // takes only a location, and what remains takes only a `cwd`. A surplus value throws instead of
  // being ignored.
  const resolveCwd: NativePlace['resolveCwd'] = (policy) => {
    if (policy === 'none') {
      if (cwd !== undefined || location) throw new Error('cwd not accepted');
      return undefined;
    }
    if (policy === 'location') {
      if (cwd !== undefined || !location) throw new Error('location required');
      return locationCwd(ports, window, principal, location, pluginId);
    }
    if (cwd === undefined || location) throw new Error('bound root required');
    // A string is a path to be checked for this plugin; an object is a root with a path relative
    // to it.
    if (typeof cwd === 'string') return ports.assertReadablePath(cwd, pluginId);
    return ports.resolveRootCwd(window, cwd.root, cwd.relativePath, installationId, pluginId);
  };
  return { resolveCwd, foldOutput };
}

/**
 * The lease alone fixes the folder, so there is no window or principal to ask, and the output is
 * folded against that folder in each case.
 */
export function leasedPlace(directory: string, home: string): NativePlace {
  return {
    foldOutput: rootedNativeOutputScrubber({ rootPath: directory, home }),
    resolveCwd(policy) {
      if (policy !== 'bound-root') throw new Error('a lease process runs in its bound root');
      return directory;
    },
  };
}
