/*
 * Answers what a plugin is permitted to do by joining its current runtime and manifest with the
 * decisions kept in the consent journal. Capability questions go through one authority object that
 * asks back for the runtime, the journal and the subject. Agent task sharing reads the journal
 * rows itself and counts those made for the present package digest. The remaining methods project
 * permissions onto paths, terminal locations, HTTP targets and listeners, and ask again on each
 * call, so their callers should not keep the answers.
 */
import {
  AGENT_TASK_CONSENT_CAPABILITY,
  type AgentTaskAccessReview,
  type AgentTaskConsent,
  type AgentTaskShareAnswer,
  type AgentTaskShareRequest,
  EMPTY_AGENT_TASK_CONSENT,
  projectAgentTaskConsent,
} from '#contracts/plugin-api/agents/tasks/consent.ts';
import { collectPermittedPrivateHttpTargets } from '#contracts/plugin-api/http/origins.ts';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest, PluginPrivateHttpTarget } from '#contracts/plugin-api/packages/manifest.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import { canExecutePlugin } from '#core/shared/plugin-api/activation/code-preparation.ts';
import type { PluginPathDeclaration } from '../../filesystem/access/access-contract.ts';
import type { DeclaredTerminalLocation } from '../../terminal/locations/contract.ts';
import { PluginCapabilityAuthority } from '../permissions/capability-authority.ts';
import type { PluginConsentRow, PluginConsentSubject } from '../permissions/consent/contract.ts';
import { authoritySetDigest, WHOLE_SCOPE_KEY } from '../permissions/consent/scopes.ts';
import { collectDeclaredPluginPaths, collectTerminalLocationProviders } from '../permissions/projections.ts';
import { reviewAgentTaskShare, reviewAgentTaskSharedProfile } from '../permissions/questions.ts';
import { productHomeLocation } from './data-locations.ts';
import { PluginManagerListing } from './manager-listing.ts';

/** What the person decided, as the plugin may see it. */
export interface PluginConsentState {
  /**
   * Zero when the journal knows no installation for the plugin.
   */
  readonly generation: number;
  readonly reviewed: boolean;
  readonly decisions: readonly Pick<PluginConsentRow, 'capability' | 'decision' | 'grantedAt' | 'expiresAt'>[];
}

export function noExecutableRuntime(id: string): Error {
  return new Error(`Plugin ${id} has no executable runtime`);
}

/** What a plugin may do. Callers name the plugin alone: its verdict is taken anew, and every coordinate derived here. */
export class PluginManagerConsent extends PluginManagerListing {
  /**
   * The callbacks read this manager when they are called, not when the field is set up, so a
   * verdict follows a changed runtime or journal.
   */
  readonly capabilities = new PluginCapabilityAuthority({
    runtime: (id) => this.executableRuntime(id),
    journal: () => this.consent,
    subject: (id, manifest, installationId) => this.consentSubject(id, manifest, installationId),
  });

  allows(id: string, capability: string): boolean {
    return this.capabilities.allows(id, capability);
  }

  allowsDeclared(id: string, capability: string): boolean {
    return this.capabilities.allowsDeclared(id, capability);
  }

  /** Whether the person has yet to allow something that the plugin needs. */
  lacksPermission(id: string): boolean {
    const runtime = this.executableRuntime(id);
    const needed = runtime?.manifest.capabilities ?? [];
    // Without a runtime the list is empty and the answer false. Capabilities that are not served
    // are passed over, since no decision could satisfy them. The same runtime goes into both
    // questions, so they can't judge two different verdicts. If a and b are needed and served and
    // a alone is allowed, the answer is true.
    return needed.some(
      (name) =>
        this.capabilities.servesDeclared(id, name, runtime) && !this.capabilities.allowsDeclared(id, name, runtime),
    );
  }

  /** Whether the person keeps a plugin of the product from running agents. It is known before the code is admitted. */
  deniesAgents(id: string, manifest: PluginManifest | null): boolean {
    if (!manifest || !this.isBuiltin(id) || !pluginDeclaredCapabilities(manifest).includes('agent-orchestration')) {
      return false;
    }
    // The decision is about the package's bytes.
    this.configPackageDigest(id);
    // No runtime exists yet at this point, so one is put together from the given manifest and the
    // product tier. That tier is justified by the isBuiltin check above.
    return !this.capabilities.allowsDeclared(id, 'agent-orchestration', { manifest, admission: { tier: 'product' } });
  }

  /** The key of all that the host keeps for a plugin. It survives updates. Throws for a plugin that may not run. */
  installationIdentity(id: string, listed?: PluginPackageEntry): string {
    // With a listed entry the verdict comes from that entry, and both its own id and its
    // manifest's id must match. Without one the current state is asked. The check comes before
    // installationFor, so no identity is handed out for a plugin that may not run.
    const isExecutable = listed
      ? listed.id === id && listed.manifest?.id === id && listed.enabled && canExecutePlugin(listed)
      : this.isEnabledExecutable(id);
    if (!isExecutable) throw noExecutableRuntime(id);
    return this.consent.installationFor(id);
  }

  /** Null when no digest of the package is known. */
  consentSubject(id: string, manifest: PluginManifest, installationId: string): PluginConsentSubject | null {
    const packageDigest = this.packageDigest(id);
    if (packageDigest === null) return null;
    // Checked at run time in spite of the type, so a version that is not text never enters the
    // subject.
    const pluginVersion = typeof manifest.version === 'string' ? manifest.version : '';
    return { installationId, pluginId: id, pluginVersion, packageDigest, authorityDigests: [] };
  }

  consentState(id: string): PluginConsentState {
    // This lookup can answer null, which lets the state be read for a plugin that has no
    // installation yet.
    const installationId = this.consent.knownInstallation(id);
    if (installationId === null) return { generation: 0, reviewed: false, decisions: [] };
    // Copies four fields, so the digests and scope keys of the journal rows stay out of what the
    // plugin sees.
    const decisions = this.consent
      .snapshot(installationId)
      .map(({ capability, decision, grantedAt, expiresAt }) => ({ capability, decision, grantedAt, expiresAt }));
    // A refusal is a row as well, so reviewed says that something was decided, not that something
    // was granted.
    return { generation: this.consent.generation(installationId), reviewed: decisions.length > 0, decisions };
  }

  /** What was decided for other bytes does not count. */
  agentTaskConsent(id: string): AgentTaskConsent {
    const runtime = this.executableRuntime(id);
    const declaration = runtime?.manifest.contributes?.agentTaskAccess;
    // The manifest must declare agent task access and the package digest must be known; otherwise
    // the empty consent is returned, without a generation from the journal.
    const subject = declaration && this.consentSubject(id, runtime.manifest, this.consent.installationFor(id));
    if (!subject) return EMPTY_AGENT_TASK_CONSENT;
    // Rows must match this digest as well as the package digest. It is computed from the subject's
    // list, which consentSubject leaves empty.
    const authorities = authoritySetDigest(subject.authorityDigests);
    const rows = this.consent
      .snapshot(subject.installationId)
      .filter((row) => row.capability === AGENT_TASK_CONSENT_CAPABILITY && row.packageDigest === subject.packageDigest)
      .filter((row) => row.authoritySetDigest === authorities);
    const generation = this.consent.generation(subject.installationId);
    // A refusal of the whole scope outweighs narrower grants: with one grant for a single scope
    // and a deny for the whole, the result is empty. It still carries the generation, so the
    // caller sees the journal's current count.
    const isDenied = rows.some(({ scopeKey, decision }) => scopeKey === WHOLE_SCOPE_KEY && decision === 'deny');
    if (isDenied) return { ...EMPTY_AGENT_TASK_CONSENT, generation };
    // The product tier counts as trust only while the journal still has its decisions. Once they
    // are lost, an earlier refusal may be among them, so trust can't be presumed.
    const productTrusted = runtime.admission.tier === 'product' && !this.consent.decisionsLost;
    return projectAgentTaskConsent({ declaration, productTrusted, rows, generation });
  }

  reviewAgentTaskShare(
    id: string,
    request: AgentTaskShareRequest,
    window: ShellWindow | null,
  ): Promise<AgentTaskShareAnswer> {
    const manifest = this.localizedManifest(id, this.#agentTaskManifest(id));
    return reviewAgentTaskShare({ pluginId: id, manifest, request, window, show: this.options.show });
  }

  reviewAgentTaskAccess(id: string, window: ShellWindow | null): Promise<AgentTaskAccessReview> {
    const declared = this.#agentTaskManifest(id);
    // The subject is built from the manifest as declared, while the localized one is what the
    // review is given as its manifest. Null passes through both when the plugin declares no agent
    // task access.
    const subject = declared && this.consentSubject(id, declared, this.consent.installationFor(id));
    const manifest = this.localizedManifest(id, declared);
    return reviewAgentTaskSharedProfile({ journal: this.consent, subject, manifest, window, show: this.options.show });
  }

  /** The plugins that may run in the asking window's project. The code of no other is published for this. */
  executablePluginIds(): string[] {
    return this.pluginIds().filter((id) => this.isSwitchedOn(id) && this.isEnabledExecutable(id));
  }

  declaredPaths(): PluginPathDeclaration[] {
    // The whole id list is passed and the second callback does the filtering. Unlike
    // executablePluginIds, it does not ask isSwitchedOn, so the paths don't depend on that switch.
    return collectDeclaredPluginPaths(
      this.pluginIds().map((id) => ({ id, builtin: this.isBuiltin(id) })),
      (id) => this.packageDigest(id) !== null && this.isEnabledExecutable(id),
      (id) => this.readManifest(id),
      (id) => this.pluginDataDir(id),
      (id, declared) => this.homeLocation(id, declared),
      (id, capability) => this.allowsDeclared(id, capability),
    );
  }

  /** Only builtin packages have paths in the person's home. */
  homeLocation(id: string, declared: string): string | null {
    return this.isBuiltin(id) ? productHomeLocation(this.options.directories.home, declared) : null;
  }

  terminalLocationProviders(): DeclaredTerminalLocation[] {
    return collectTerminalLocationProviders(
      this.executablePluginIds(),
      (id) => this.executableRuntime(id),
      (id) => this.allows(id, 'terminal-location'),
    );
  }

  privateHttpTargets(id: string): PluginPrivateHttpTarget[] {
    const permitted = this.allows(id, 'http');
    // Grants from the host's options are not in the manifest but still need the http permission.
    // Without it this list is empty. With grants for notes and for another plugin, asking for
    // notes yields its own alone. A target that is both declared and granted is not deduplicated
    // here.
    const granted = (this.options.privateHttpGrants ?? []).filter(({ pluginId }) => permitted && pluginId === id);
    return [
      ...collectPermittedPrivateHttpTargets(this.admittedManifest(id), permitted),
      ...granted.map(({ target }) => target),
    ];
  }

  /** Taking "private-network" away closes the listener. The answer lets go without closing. */
  registerDerivedListener(pluginId: string, close: () => unknown): () => void {
    const installationId = this.consent.installationFor(pluginId);
    // Both resources hang on the same grant, so they fall together when it is taken away.
    const grant = { installationId, capability: 'private-network', scopeKey: WHOLE_SCOPE_KEY };
    const releases = [
      this.consent.registerDerived({ ...grant, resourceClass: 'listener-credential', close }),
      this.consent.registerDerived({ ...grant, resourceClass: 'listener-binding', close() {} }),
    ];
    // Both registrations must be released; one left behind would keep a resource on record for a
    // listener that the caller has given up.
    return () => releases.forEach((release) => release());
  }

  #agentTaskManifest(id: string): PluginManifest | null {
    const manifest = this.admittedManifest(id);
    return manifest?.contributes?.agentTaskAccess ? manifest : null;
  }
}
