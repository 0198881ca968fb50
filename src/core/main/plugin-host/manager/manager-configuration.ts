/*
 * Gates a plugin's access to configuration targets and automations, then hands the work to the
 * package authority or the configuration port. Callers pass a plugin id; the manifest,
 * installation and package digest are derived here from current state, not taken from the caller.
 * Target mutation, lookup, recovery and protected opening go through one gate that demands a
 * product worker plugin with a matching declaration, while target inspection accepts a plugin that
 * is admitted and holds external-config. Automations pass through a record that is resolved again
 * on each call. The plugin is loaded into the authority before its targets or automations are
 * used.
 */
import { createHash } from 'node:crypto';
import type {
  PluginConfigAutomationConfigureResult,
  PluginConfigAutomationInspection,
} from '#contracts/plugin-api/configuration/automation.ts';
import type {
  PluginConfigMutationLookup,
  PluginConfigTargetInspection,
} from '#contracts/plugin-api/configuration/inspection.ts';
import type { PluginConfigTargetMutationResult } from '#contracts/plugin-api/configuration/mutation-result.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { ConfigAutomationSubject } from '../config/automation/consent-subject.ts';
import type { ConfigAutomationPresenter } from '../config/automation/consent.ts';
import type { CapturedConfigAutomation, ConfigHostSourceProvider } from '../config/catalog/contract.ts';
import type { ConfigTargetRequest } from '../services/authority/config-ports.ts';
import type { PluginPackageAuthority } from '../services/authority/package-authority.ts';
import { codedError } from '../services/contract.ts';
import { PluginManagerAuthority } from './manager-authority.ts';

/**
 * One resolved automation together with the state it was resolved in. The literal types of enabled
 * and revoked hold because a plugin that fails the checks gets null and no record. The record and
 * its runtime are frozen, and the next question builds new ones.
 */
export interface ConfigAutomationRecord {
  readonly subject: ConfigAutomationSubject;
  readonly runtime: {
    readonly enabled: true;
    readonly revoked: false;
    /**
     * True while no config publisher is available. A blocked automation still has a record, so it
     * can be inspected and configured.
     */
    readonly blocked: boolean;
    readonly blockedReason?: 'publisher-unavailable';
  };
  readonly manifest: PluginManifest;
  readonly automation: CapturedConfigAutomation;
}

const UNGRANTED = 'config_target_capability_ungranted';
const AUTOMATION_UNAVAILABLE = 'config_automation_unavailable';
/**
 * States accepted from the older plugin setting. Typed as unknown so that includes can be asked
 * about a stored value of whatever type.
 */
const LEGACY_STATES: readonly unknown[] = ['on', 'ask', 'off'];

/** What a plugin may do with other tools' configuration. Only the product's own plugins change any. */
export class PluginManagerConfiguration extends PluginManagerAuthority {
  configTargets(): ReturnType<PluginPackageAuthority['configTargets']> {
    return this.authority.configTargets();
  }

  /** The descriptor that stands behind a target's coordinate, or null. */
  configTargetProvider(coordinate: string): unknown {
    // Without a catalogue the answer is null too, so a caller can't tell that from an unknown
    // coordinate.
    return this.authority.configCatalogue()?.descriptorForCoordinate(coordinate) ?? null;
  }

  bindConfigHostSources(sources: readonly ConfigHostSourceProvider[]): void {
    this.ports.configuration.bindHostSources(sources);
  }

  bindProductConfigCodecFor(forProvider: Parameters<PluginPackageAuthority['bindProductConfigCodecFor']>[0]): void {
    this.authority.bindProductConfigCodecFor(forProvider);
  }

  protectedConfigDocuments(): unknown {
    return this.ports.configuration.protectedDocuments();
  }

  /** Nobody waits for it. */
  driveConfigAutomation(): void {
    // Promise.try turns a synchronous throw of driveAutomation into a rejection, so both kinds of
    // failure end in the report and neither reaches the caller.
    Promise.try(() => this.ports.configuration.driveAutomation()).catch((error: unknown) =>
      this.reportFailure({
        ownerId: 'main:plugins',
        operationId: 'plugin.config.automation',
        code: 'config_automation_failed',
        message: 'Configuration automation could not be driven',
        error,
      }),
    );
  }

  /**
   * The gate is wider than that of the mutations: no product tier and no declared target is
   * demanded here. Since the method is not async, a refusal is thrown at the call itself and does
   * not arrive as a rejected promise.
   */
  inspectConfigTargets(id: string, localIds: readonly string[]): Promise<PluginConfigTargetInspection> {
    const manifest = this.admittedManifest(id);
    if (!manifest || !this.allows(id, 'external-config')) {
      throw codedError(UNGRANTED, `${id} does not hold the external-config capability`);
    }
    this.#load(id, manifest);
    return this.configTargets().inspect(id, manifest, localIds);
  }

  /** Gives a caller who lost the answer of a mutation that answer back. */
  getConfigTargetMutation(id: string, idempotencyKey: string): PluginConfigMutationLookup {
    // The lookup uses the installation derived from the id together with the caller's key. The
    // gate runs again, so a plugin that has lost the capability is refused even an answer it once
    // had.
    const { installationId } = this.#requireTargets(id, 'config-target lookup');
    return this.ports.configuration.getMutation(installationId, idempotencyKey);
  }

  /**
   * Being async, it turns a refusal by the gate into a rejection. The manifest, installation and
   * digest handed on are those of this moment, and the options pass through unread.
   */
  async applyConfigTargets(
    id: string,
    requests: readonly ConfigTargetRequest[],
    options?: unknown,
  ): Promise<PluginConfigTargetMutationResult> {
    const { manifest, installationId } = this.#requireTargets(id, 'config-target mutation');
    const packageDigest = this.packageDigest(id);
    // The digest names the package on whose behalf the change is made, so without one the call
    // stops before the authority is asked to apply anything.
    if (packageDigest === null) throw codedError('config_target_unavailable', 'Plugin package digest is unavailable');
    return await this.authority.applyConfigTargets(id, manifest, { installationId, packageDigest }, requests, options);
  }

  async openConfigTargetRecovery(id: string, presenter: unknown): Promise<unknown> {
    const { installationId } = this.#requireTargets(id, 'config recovery');
    const surface = await this.authority.openConfigRecovery(installationId, presenter);
    if (!surface) throw codedError('config_recovery_surface_unavailable', 'Config recovery surface is unavailable');
    return surface;
  }

  /** The document, its bytes and its place never reach the plugin. */
  openProtectedConfigTarget(id: string, localId: string, owner: unknown, presenter: unknown): unknown {
    // Passing localId narrows the gate from any declared target to this one, so a plugin that
    // declares other targets is still refused.
    const { manifest } = this.#requireTargets(id, 'protected config', localId);
    return this.authority.openProtectedConfig(id, manifest, owner, localId, presenter);
  }

  /**
   * Resolves from cheap checks to dearer ones and answers null at the first that fails: product
   * manifest, declared automation id, package digest, captured automation, subject. Callers that
   * need an error use #requireAutomation.
   */
  configAutomationSubject(id: string, automationId: string): ConfigAutomationRecord | null {
    const manifest = this.#productManifest(id);
    const packageDigest = this.packageDigest(id);
    if (!manifest?.dependencies?.configAutomations?.some((row) => row.id === automationId) || !packageDigest)
      return null;
    const automation = this.authority.configDescriptors().automationFor(id, automationId);
    if (!automation) return null;
    const installationId = this.consent.installationFor(id);
    const { configuration } = this.ports;
    const subject = configuration.resolveAutomationSubject(
      manifest,
      installationId,
      packageDigest,
      automationId,
      automation,
    );
    if (!subject) return null;
    // Loading waits until the subject is resolved, so a question that ends in null does not load
    // the plugin through this method.
    this.#load(id, manifest);
    const blocked = !this.authority.configPublisherAvailable();
    // Spreading false adds no key. Unblocked gives { enabled: true, revoked: false, blocked: false
    // }; blocked gives blocked: true and the reason beside it.
    const reason = blocked && ({ blockedReason: 'publisher-unavailable' } as const);
    const runtime = Object.freeze({ enabled: true, revoked: false, blocked, ...reason } as const);
    return Object.freeze({ subject, runtime, manifest, automation });
  }

  inspectConfigAutomations(id: string, localIds: readonly string[]): PluginConfigAutomationInspection {
    let packageDigest = '';
    const automations = localIds.map((localId) => {
      // One id that can't be resolved throws and fails the whole inspection; there is no partial
      // answer.
      const { subject, runtime, automation } = this.#requireAutomation(id, localId);
      // The recipe names the setting that held the state before. A value outside the known states,
      // such as true, is passed on as undefined instead of being read as consent.
      const stored = this.store.get().plugins[id]?.config?.[automation.recipe.legacySettingKey];
      const legacy = LEGACY_STATES.includes(stored) ? stored : undefined;
      const status = this.authority.inspectConfigAutomation(subject, runtime, legacy);
      if (!status) throw codedError(AUTOMATION_UNAVAILABLE, 'Config automation consent storage is unavailable');
      packageDigest = subject.packageDigest;
      return status;
    });
    // The revision is derived from the package digest and the statuses, so it moves when either
    // changes. The order counts as well: asking for a and b gives another revision than b and a
    // when their statuses differ.
    const revision = createHash('sha256')
      .update(`vorn.config-automation.inspect.v1\0${packageDigest}${JSON.stringify(automations)}`)
      .digest('base64url');
    return Object.freeze({ revision, automations: Object.freeze(automations) });
  }

  async configureConfigAutomation(
    id: string,
    localId: string,
    presenter: ConfigAutomationPresenter,
  ): Promise<PluginConfigAutomationConfigureResult> {
    const { subject, runtime } = this.#requireAutomation(id, localId);
    // Lets the authority ask again, while it is at work, whether the subject still stands. It
    // answers null when the plugin has stopped qualifying or when its id now belongs to another
    // installation, so an answer can't land on a successor.
    const resolveCurrent = (installationId: string, automationId: string): ConfigAutomationSubject | null => {
      const current = this.configAutomationSubject(id, automationId)?.subject;
      return current?.installationId === installationId ? current : null;
    };
    const result = await this.authority.configureConfigAutomation(subject, runtime, presenter, resolveCurrent);
    if (!result) throw codedError(AUTOMATION_UNAVAILABLE, 'Config automation configuration is unavailable');
    // Turning an automation on starts a drive at once. The result does not wait for it, and a
    // failed drive is reported without undoing the configuration.
    if (result.outcome === 'configured' && result.status.state === 'on') this.driveConfigAutomation();
    return result;
  }

  /**
   * Null unless the plugin has an executable runtime under the worker contract, is of the product
   * tier and is allowed external-config. The permission is asked on each call, so taking it away
   * works from the next call on.
   */
  #productManifest(id: string): PluginManifest | null {
    const runtime = this.executableRuntime(id);
    const isProduct = runtime?.admission.contract === 'worker' && runtime.admission.tier === 'product';
    return isProduct && this.allows(id, 'external-config') ? runtime.manifest : null;
  }

  /** Answers the installation under which it was loaded. */
  #load(id: string, manifest: PluginManifest): string {
    const installationId = this.consent.installationFor(id);
    this.authority.ensureLoaded(id, this.installGeneration(), manifest, installationId);
    return installationId;
  }

  /** The plugin must declare that target, or without one any. */
  #requireTargets(
    id: string,
    authority: string,
    localId?: string,
  ): { manifest: PluginManifest; installationId: string } {
    const manifest = this.#productManifest(id);
    // Without a localId each target is compared with its own id, so one declared target is enough.
    // With targets a and b, localId b passes, c is refused, and no localId passes. An absent or
    // empty list is refused either way.
    if (!manifest?.dependencies?.configTargets?.some((target) => target.id === (localId ?? target.id))) {
      throw codedError(UNGRANTED, `Plugin does not hold ${authority} authority`);
    }
    // Loads after the check, so a refused plugin is not loaded from here.
    return { manifest, installationId: this.#load(id, manifest) };
  }

  /**
   * Turns each cause of a null record into the same error, so the code does not tell a missing
   * declaration from, say, a missing digest.
   */
  #requireAutomation(id: string, localId: string): ConfigAutomationRecord {
    const record = this.configAutomationSubject(id, localId);
    if (record) return record;
    throw codedError('config_automation_undeclared', 'Plugin does not hold this config-automation authority');
  }
}
