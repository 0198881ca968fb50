/** What a container is opened for, frozen, with the check that it keeps asking while it runs. */
import {
  PLUGIN_SCOPED_FILE_CAPABILITIES,
  type PluginCapability,
  pluginDeclaredCapabilities,
} from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { isBuiltinServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import type { TrustedPluginManifest } from '../manifests/trusted-manifest.ts';
import type { FenceReasonObserver, PluginExecutableRuntime } from '../records.ts';
import type { CapturedExecutableRuntime } from './manager-verdict.ts';

/**
 * 'product' and 'standard' are the admission tier itself; 'dedicated' replaces either when the
 * package needs a container of its own.
 */
export type PluginContainmentClass = 'product' | 'standard' | 'dedicated';

/** These reach only what is the plugin's own or the project's. Any other gets a container to itself. */
export const SHARED_CONTAINMENT_CAPABILITIES: readonly PluginCapability[] = Object.freeze([
  ...PLUGIN_SCOPED_FILE_CAPABILITIES,
  'service',
  'terminal-location',
]);

export interface ContainerRuntimeSubject {
  readonly manifest: PluginManifest;
  readonly wires: TrustedPluginManifest['wires'];
  readonly product: boolean;
  readonly containment: PluginContainmentClass;
  /**
   * The id, an "@" and the digest, so the same plugin with another digest has another key.
   */
  readonly packageKey: string;
  readonly installationId: string;
  isCurrent(observer?: FenceReasonObserver): boolean;
}

export interface ContainerRuntimePorts {
  digest(id: string): string | null;
  trusted(id: string): TrustedPluginManifest | null | undefined;
  identity(id: string): CapturedExecutableRuntime['currentDirectory'];
  installation(id: string): string;
  /** Lets consent that was given to other bytes be retired before the subject exists. */
  prepareInstallation?(installationId: string, digest: string): void;
  current(
    id: string,
    captured: CapturedExecutableRuntime,
    installationId: string,
    observer?: FenceReasonObserver,
  ): boolean;
  /** For the package of a running development session: whether that session still runs. For any other, null. */
  developmentSession?(id: string): (() => boolean) | null;
}

/** Null when the package can't be put into any container. */
export function classifyPluginContainment(runtime: PluginExecutableRuntime): PluginContainmentClass | null {
  const { manifest, builtin, admission } = runtime;
  const { tier } = admission;
  // The three words must agree: a verdict in which only one or two of them say 'worker' gets no
  // container. Nor does one with a package error, or a product tier without the builtin flag.
  const isAdmitted = [admission.runtime, admission.contract, admission.reason].every((word) => word === 'worker');
  if (!isAdmitted || admission.packageError || !(tier === 'standard' || (tier === 'product' && builtin))) return null;

  // The defaults cover absent lists only. A null stays null, fails the array check below and so
  // refuses the package.
  const { processIsolation, capabilities = [], optionalCapabilities = [] } = manifest;
  const { privateHttp = [], nativeProfiles = [], sidecars = [] } = manifest;
  const native = [privateHttp, nativeProfiles, sidecars];
  if (processIsolation !== undefined && processIsolation !== 'dedicated') return null;
  if (![capabilities, optionalCapabilities, ...native].every(Array.isArray)) return null;
  const declared = pluginDeclaredCapabilities(manifest);
  // Two capabilities and one optional one must come out as three. If the helper drops or merges
  // one, the package is refused, since the classification below would not have seen all that was
  // declared.
  if (declared.length !== capabilities.length + optionalCapabilities.length) return null;

  // One ground is enough. `nativeOperations` counts as soon as it is present, even when empty,
  // while the three native lists count only with something in them. Optional capabilities weigh as
  // much as required ones.
  const isElevated =
    processIsolation === 'dedicated' ||
    declared.some((capability) => !SHARED_CONTAINMENT_CAPABILITIES.includes(capability)) ||
    manifest.nativeOperations !== undefined ||
    native.some((list) => list.length > 0);
  // A product package that is elevated becomes 'dedicated' too, so its tier can't be read from the
  // containment; the subject carries `product` for that.
  return isElevated ? 'dedicated' : tier;
}

/**
 * The refusals come first. The installation is asked for and prepared only for a package that has
 * passed them all.
 */
export function captureContainerRuntimeSubject(
  id: string,
  runtime: PluginExecutableRuntime | null,
  ports: ContainerRuntimePorts,
): ContainerRuntimeSubject | null {
  const containment = runtime && classifyPluginContainment(runtime);
  if (!runtime || !containment) return null;
  const digest = ports.digest(id);
  const trusted = ports.trusted(id);
  // The verdict and the wires must come from one read.
  if (!digest || trusted?.manifest !== runtime.manifest) return null;
  const product = runtime.admission.tier === 'product';
  // Outside the product tier, a package with a builtin service asset among its wires gets no
  // subject.
  if (!product && trusted.wires.values().some(isBuiltinServiceAsset)) return null;

  // Null for a product package or one without a session, undefined when the port is absent; both
  // mean that there is no session to follow.
  const isSessionCurrent = product ? null : ports.developmentSession?.(id);
  const installationId = ports.installation(id);
  ports.prepareInstallation?.(installationId, digest);
  // The checks keep the original runtime, while the subject gets a clone of the manifest and a
  // copy of the wires. A change made by the subject's user therefore doesn't reach the objects
  // behind the verdict.
  const captured = { runtime, currentDirectory: ports.identity(id) };
  // A package with a development session is put into a 'dedicated' container even if its own
  // classification is 'standard'.
  return Object.freeze({
    manifest: structuredClone(runtime.manifest),
    wires: new Map(trusted.wires),
    product,
    containment: isSessionCurrent ? 'dedicated' : containment,
    packageKey: `${id}@${digest}`,
    installationId,
    isCurrent(observer?: FenceReasonObserver) {
      if (!ports.current(id, captured, installationId, observer)) return false;
      // Without a session this compares undefined, with a running one true, and both pass. Only a
      // session that has ended gives false and is reported, and it is asked only after the package
      // itself was found current.
      if (isSessionCurrent?.() !== false) return true;
      observer?.('development-session-retired');
      return false;
    },
  });
}
