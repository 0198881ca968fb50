import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import {
  pluginCapabilityCandidates,
  pluginDeclaredCapabilities,
  pluginWorkerCapabilitiesFor,
} from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginConsentSubject } from './consent/contract.ts';
import type { PluginConsentJournal } from './consent/journal.ts';

/** What is read here of a plugin's executable runtime. */
export interface PluginRuntimeFacts {
  readonly manifest: PluginManifest;
  readonly admission: { readonly tier: PluginTrustTier };
}

export interface PluginCapabilityPorts {
  /** Null while the plugin may not run. */
  readonly runtime: (id: string) => PluginRuntimeFacts | null;
  readonly journal: () => PluginConsentJournal;
  /** Null when the package's digest is not known. */
  readonly subject: (id: string, manifest: PluginManifest, installationId: string) => PluginConsentSubject | null;
}

const EXPLICIT_WHEN_STANDARD: readonly string[] = ['exec', 'service', 'terminal-location'];

/** An explicit capability needs the person's grant; any other is usable until they refuse it, while that is known. */
function isExplicit({ manifest, admission }: PluginRuntimeFacts, capability: string): boolean {
  if (manifest.optionalCapabilities?.some((optional) => optional === capability)) return true;
  if (admission.tier !== 'standard') return false;
  const reachesPrivately = capability === 'http' && (manifest.privateHttp?.length ?? 0) > 0;
  return reachesPrivately || EXPLICIT_WHEN_STANDARD.includes(capability);
}

/** Joins the manifest, the trust tier and the consent journal into one answer for each capability. */
export class PluginCapabilityAuthority {
  readonly #ports: PluginCapabilityPorts;

  constructor(ports: PluginCapabilityPorts) {
    this.#ports = ports;
  }

  /** It is declared, and the plugin's tier is served it. */
  servesDeclared(id: string, capability: string, runtime = this.#ports.runtime(id)): boolean {
    if (!runtime) return false;
    const declared = pluginDeclaredCapabilities(runtime.manifest).find((name) => name === capability);
    return declared !== undefined && pluginWorkerCapabilitiesFor(runtime.admission.tier).includes(declared);
  }

  /** Whether exactly this declared capability may be used now. */
  allowsDeclared(id: string, capability: string, runtime = this.#ports.runtime(id)): boolean {
    if (!runtime || !this.servesDeclared(id, capability, runtime)) return false;
    const journal = this.#ports.journal();
    const explicit = journal.decisionsLost || isExplicit(runtime, capability);
    const installationId = journal.knownInstallation(id);
    if (installationId === null || !journal.tracks(installationId)) return !explicit;
    const subject = this.#ports.subject(id, runtime.manifest, installationId);
    if (!subject) return !explicit;
    return explicit ? journal.current(subject, capability)?.decision === 'grant' : journal.permits(subject, capability);
  }

  /** Whether any declaration that meets the need may be used: "files" meets every file scope, and the reverse. */
  allows(id: string, capability: string): boolean {
    const runtime = this.#ports.runtime(id);
    if (!runtime) return false;
    const candidates = pluginCapabilityCandidates(pluginDeclaredCapabilities(runtime.manifest), capability);
    return candidates.some((candidate) => this.allowsDeclared(id, candidate, runtime));
  }
}
