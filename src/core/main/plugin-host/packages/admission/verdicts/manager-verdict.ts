/** Whether a plugin may execute now. A refusal is an answer, never an exception. */
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { isMachinePluginPackage } from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type {
  FenceReasonObserver,
  PackageAttestation,
  PluginAdmissionVerdict,
  PluginExecutableRuntime,
} from '../records.ts';

export interface PluginExecutableVerdict {
  /**
   * Null unless `availability` is 'executable'.
   */
  readonly runtime: PluginExecutableRuntime | null;
  /** "unavailable": its folder can't be looked at just now. */
  readonly availability: 'executable' | 'refused' | 'unavailable';
  readonly fenceReason?: string;
}

/**
 * The runtime of an earlier verdict, with a way to ask whether its directory still stands.
 */
export interface CapturedExecutableRuntime {
  readonly runtime: PluginExecutableRuntime;
  /** Null once the lease that was captured is retired. */
  currentDirectory(observer?: FenceReasonObserver): string | null;
}

interface PackagePorts {
  heldDirectory(id: string): string | null;
  directory(id: string): string;
  manifest(id: string, directory: string): PluginManifest | null;
  admit(directory: string, manifest: PluginManifest, builtin: boolean): PluginAdmissionVerdict;
  enabled(id: string, builtin: boolean): boolean;
}

export interface PluginVerdictPorts extends PackagePorts {
  valid(id: string): boolean;
  builtin(id: string): boolean;
  /** A migration of its data holds it back. */
  held(id: string, manifest: PluginManifest): boolean;
  capturedAdmissionCurrent(runtime: PluginExecutableRuntime, directory: string): boolean;
}

export interface PluginManagerVerdictPorts extends PackagePorts {
  isBuiltin(id: string): boolean;
  /** Null when no migration holds that data. */
  hold(key: string): unknown;
  projectKey(): string;
  attest(manifest: PluginManifest, directory: string): PackageAttestation;
  /**
   * Optional; only an explicit false counts as not available.
   */
  available?(): boolean;
  observe?(id: string, task: () => PluginExecutableVerdict): PluginExecutableVerdict;
}

function refused(fenceReason: string): PluginExecutableVerdict {
  return { runtime: null, availability: 'refused', fenceReason };
}

/**
 * Runs the checks in order and answers with the first that fails. With `captured`, the manifest,
 * the builtin flag and the admission are those of the capture, while the directory, the switch,
 * the hold and the attestation are looked at anew. Without it, everything comes from the ports.
 */
export function pluginExecutableVerdict(
  id: string,
  ports: PluginVerdictPorts,
  captured?: CapturedExecutableRuntime,
): PluginExecutableVerdict {
  if (!ports.valid(id)) return refused('invalid-id');
  // Stands unless the observer below hears a more exact reason before `currentDirectory` throws.
  let fenceReason = 'directory-unavailable';
  let directory: string | null;
  try {
    directory = captured ? captured.currentDirectory((reason) => (fenceReason = reason)) : ports.heldDirectory(id);
  } catch {
    return { runtime: null, availability: 'unavailable', fenceReason };
  }
  // A retired capture is not moved to another directory. Only a verdict without a capture falls
  // back to `ports.directory` when nothing is held.
  if (captured && directory === null) return refused('captured-lease-retired');
  try {
    directory ??= ports.directory(id);
  } catch {
    return refused('directory-refused');
  }
  const builtin = captured?.runtime.builtin ?? ports.builtin(id);
  const manifest = captured?.runtime.manifest ?? ports.manifest(id, directory);
  if (!manifest) return refused('manifest-absent');
  if (!ports.enabled(id, builtin)) return refused('disabled');
  const admission = captured?.runtime.admission ?? ports.admit(directory, manifest, builtin);
  if (admission.runtime === 'blocked') return refused('admission-blocked');
  if (ports.held(id, manifest)) return refused('schema-held');
  const runtime = { manifest, builtin, admission };
  if (captured && !ports.capturedAdmissionCurrent(runtime, directory)) return refused('attestation-changed');
  return { runtime, availability: 'executable' };
}

export function createPluginManagerVerdict(
  ports: PluginManagerVerdictPorts,
): (id: string, captured?: CapturedExecutableRuntime) => PluginExecutableVerdict {
  // The spread copies own properties only, so `ports` has to be a plain object; methods on a class
  // prototype would be lost.
  const verdictPorts: PluginVerdictPorts = {
    ...ports,
    valid: isPluginId,
    builtin: (id) => ports.isBuiltin(id),
    // A machine plugin is held under its bare id, another one for each project apart: with the
    // project key 'project', "a" is looked up as 'a' or as 'a@project'. Undefined counts as no
    // hold, just like null.
    held: (id, manifest) => ports.hold(isMachinePluginPackage(manifest) ? id : `${id}@${ports.projectKey()}`) != null,
    // An installed package passes without a new attestation. A builtin has to show the status that
    // fits the tier it was captured with: 'verified' for product, 'unattested' otherwise.
    capturedAdmissionCurrent: ({ builtin, manifest, admission }, directory) =>
      !builtin ||
      ports.attest(manifest, directory).status === (admission.tier === 'product' ? 'verified' : 'unattested'),
  };
  // While the ports are not available, the answer is the one for an absent manifest, and `observe`
  // isn't called. Otherwise `observe`, if given, surrounds the whole evaluation and its result is
  // what the caller gets.
  return (id, captured) => {
    if (ports.available?.() === false) return refused('manifest-absent');
    const task = (): PluginExecutableVerdict => pluginExecutableVerdict(id, verdictPorts, captured);
    return ports.observe ? ports.observe(id, task) : task();
  };
}
