/*
 * Carries out what changes a plugin's standing: permission decisions, the switch, new bytes and
 * removal. The steps themselves mostly lie in imported functions; the class hands them callbacks
 * onto its own state, so that they read it when they need it. Decisions and switches share the
 * `drain` ports, whose exclusive turn comes from the same `installs` port that a removal uses.
 * Three kinds of state have to be kept in step: consent, kept by installation; authority, which
 * windows act on; and caches, kept by plugin id. The order in which these are dropped matters,
 * because some are found through others.
 */
import path from 'node:path';
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginRetentionChoice } from '#contracts/shared/channels/plugins/plugins.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ShellWindow } from '#contracts/shared/shell/index.ts';
import { endObservationTurn } from '../../platform/paths/observations.ts';
import { disposePluginPackageAttestation } from '../packages/admission/builtins/attestation-composition.ts';
import { pluginPackageInventorySteps } from '../packages/admission/cache/content/directory-inventory.ts';
import { runCacheReadAsync } from '../packages/admission/cache/reads/program.ts';
import { PluginDeclarationDeploymentLifecycle } from '../packages/admission/declarations/deployment-lifecycle.ts';
import type { PluginDrainRow } from '../packages/updates/drain-plan.ts';
import { switchPlugin } from '../permissions/enabled-state.ts';
import {
  type PluginInstallReview,
  pluginInstallReview,
  reviewPluginCandidatePermissions,
} from '../permissions/install-review.ts';
import {
  createPluginPermissionReview,
  type PluginPermissionReview,
  tellDecisionUnsaved,
} from '../permissions/permission-review.ts';
import { pluginDrainPorts } from '../permissions/quiesced-change.ts';
import type { PluginManagerOptions } from './manager-base.ts';
import { PluginManagerConfiguration } from './manager-configuration.ts';
import type { PluginUninstallOptions } from './ports.ts';

/**
 * The host's one owner of plugins. Its questions stand in the classes that it extends, a file each: admission, listing,
 * consent, authority, configuration. Here are the changes: permissions, the switch, a replaced package, removal.
 */
export class PluginManager extends PluginManagerConfiguration {
  /**
   * The ports are read inside the functions, at each use, so those handed over after construction
   * count. Without an update graph the rows come from the services in the manifests.
   */
  readonly drain = pluginDrainPorts(
    this,
    { installations: () => this.ports.updateGraph?.installations() ?? this.#serviceRows() },
    { exclusive: (operation) => this.ports.installs.exclusive(operation) },
    this.reportFailure,
  );
  /**
   * Undefined when packages are unavailable or there is no declaration deployment;
   * `disposePublication` then skips it.
   */
  readonly deploymentLifecycle: PluginDeclarationDeploymentLifecycle | undefined;

  constructor(options: PluginManagerOptions) {
    super(options);
    const deployment = this.packagesAvailable ? this.composition.declarationDeployment : undefined;
    this.deploymentLifecycle =
      deployment &&
      new PluginDeclarationDeploymentLifecycle(
        deployment,
        () => {
          // Set before authority is revoked, so whatever the revocation sets off already finds the
          // manager retired.
          this.retired = true;
          endObservationTurn();
          this.authority.revokeAll();
        },
        () => this.onProductDeclarationRetired?.(),
        this.reportFailure,
      );
  }

  /** Made anew at every read: decisions live in the journal. */
  get permissions(): PluginPermissionReview {
    return createPluginPermissionReview({
      ...this.drain,
      journal: this.consent,
      capabilities: this.capabilities,
      manifest: (id) => this.localizedManifest(id),
      consentSubject: (id, manifest, installationId) => this.consentSubject(id, manifest, installationId),
      credentialsToAllow: (id) => this.credentialsToAllow(id),
      authorizeCredential: (id, localId, window) => this.authorizeHostServiceCredential(id, localId, window),
      assertCurrent: () => this.store.captureWorkspaceFrame(),
      // Looked up when a notice is sent, so a handler that was set after this review was made
      // still receives it, and without one nothing happens.
      quiesce: (notice) => this.onQuiesce?.(notice),
      show: this.options.show,
      reportFailure: this.reportFailure,
    });
  }

  /** Asks the person about a staged package. Pass its manifest with the texts resolved. Rejects when they decline. */
  async reviewPermissions(
    manifest: PluginManifest,
    staging: string,
    window: () => ShellWindow | null,
  ): Promise<PluginInstallReview> {
    const { show } = this.options;
    // Staged and installed packages are measured by the same inventory steps, which makes their
    // digests comparable.
    const digestOf = async (directory: string): Promise<string> =>
      (await runCacheReadAsync(pluginPackageInventorySteps(directory))).digest;
    const answer = await reviewPluginCandidatePermissions(manifest, staging, window(), { show, digestOf });
    return pluginInstallReview(manifest, answer, {
      journal: this.consent,
      // Measured when the review asks and not now, since the installed package may change while
      // the person is answering.
      installedDigest: () => digestOf(path.join(this.dir, manifest.id)),
      // The window is asked for anew, as the earlier one may have closed by then. Nobody waits for
      // this message, so its failure has to be caught and reported here.
      onUnsaved: () =>
        void tellDecisionUnsaved(show, window()).catch((error: unknown) => this.#reportUnsaved(manifest.id, error)),
    });
  }

  /** For the asking window's project. */
  async setEnabled(id: string, enabled: boolean): Promise<void> {
    // Both checks come before the switch begins, so an unavailable host or an unknown id changes
    // nothing.
    this.discovery.assertAvailable();
    if (!this.pluginIds().includes(id)) throw new Error(t('pluginErrors.notInstalled', { id }));
    await switchPlugin(id, enabled, {
      ...this.drain,
      afterAdmission: (task) =>
        this.packageListing.afterSwitches(async () => {
          // Only switching on needs published code. A failed publication is swallowed in
          // `preparePackage`, so `task` runs for a refused package too, and the reason is found
          // through `refusal`, which reads the entry.
          if (enabled) await this.preparePackage(id);
          await task();
        }),
      forgetSidecar: () => this.sidecarLaunches.forget(id),
      refusal: () => this.entry(id, this.isBuiltin(id)).error ?? null,
      journal: this.consent,
      capturePackage: () => this.packageRuntimeCache.captureMutationIdentity(id),
      workspace: () => {
        this.store.captureWorkspaceFrame();
        return this.store.activeWorkspace;
      },
      installationGeneration: () => this.installGeneration(),
      quiesce: this.onQuiesce,
      revokeAuthority: () => this.authority.revoke(id),
      write: (value) => {
        this.store.setPluginEnabled(id, value);
        // Raised only after the store has taken the value; when the write throws, the revision
        // stays as it was.
        this.enabledRevision += 1;
      },
      changed: () => this.announceChange(),
      reportUnsaved: (error) => this.#reportUnsaved(id, error),
    });
  }

  /** Publishes the package's code, however busy the cache is. One that is refused says so in its entry. */
  async preparePackage(id: string): Promise<void> {
    const cache = this.packageRuntimeCache;
    await cache.withStartupReservation([id], () => cache.prepublishStartup([id])).catch(() => undefined);
  }

  /**
   * New bytes are in place. The installation stays, and what was granted to the displaced bytes becomes denials. Without
   * their digest the package is read for it.
   */
  forgetCachedPackage(id: string, packageDigest?: string): void {
    // The caches go first: without a given digest, `configPackageDigest` below must read the new
    // bytes and not what was remembered of the old.
    this.#forgetPackage(id);
    try {
      const installationId = this.consent.knownInstallation(id);
      if (installationId !== null) {
        // Grants for this digest stand, so putting the same bytes back costs nothing. Grants for
        // other bytes become denials, and remain so if those bytes return later.
        this.consent.revoke(installationId, { validPackageDigest: packageDigest ?? this.configPackageDigest(id) });
      }
    } finally {
      // In `finally`, because reading the digest can fail, and what windows hold for the old bytes
      // has to end even then.
      this.authority.revoke(id);
    }
  }

  /** Answers whether the package was removed. */
  async uninstall(
    id: string,
    secrets: PluginRetentionChoice = 'retain',
    buffers: PluginRetentionChoice = 'retain',
    bufferExportPath?: string,
    secretExportPath?: string,
  ): Promise<boolean> {
    this.discovery.assertAvailable();
    if (!isPluginId(id)) throw new Error(t('pluginErrors.invalidPluginId', { id }));
    if (this.isBuiltin(id)) throw new Error(t('pluginErrors.builtinRemove', { id }));
    const { installs, privateListeners, uninstallEvidence, uninstallPluginPackage } = this.ports;
    // Done before the exclusive turn, as it may wait for the person and would hold up other
    // changes meanwhile. When they step back, nothing has been touched yet.
    if (!(await this.ports.settlePrivateListeners(id))) return false;
    privateListeners.assertUnattendedMutationAllowed(id);
    // The options carry `installs` into the turn. Code in there must not wait for another
    // exclusive turn: with the default port that one would queue behind the turn now running, and
    // neither would end.
    return await installs.exclusive(() => {
      // A plugin without a recorded installation is removed under its own id, so retention and the
      // workspace guard still have something to go by.
      const installationId = this.consent.knownInstallation(id) ?? id;
      return uninstallPluginPackage({
        id,
        destination: path.join(this.dir, id),
        dataDirs: () => this.locations.allDataDirectories(id),
        installs,
        holdRemoteStaging: () => this.onRemoteStagingMutation?.(id, 'uninstall'),
        // Without a guard no agent workspace counts as outstanding, and the removal goes ahead.
        hasOutstandingAgentWorkspace: () => this.onUninstallWorkspaceGuard?.(id, installationId) ?? false,
        ...this.#forgetting(id),
        retention: {
          attended: true,
          choice: { secrets, 'buffer-recovery': buffers },
          bufferExportPath,
          secretExportPath,
          tombstoneRoot: path.join(this.options.directories.userData, 'plugin-tombstones'),
          installationId,
          inspect: () => uninstallEvidence.inspect(id, installationId),
        },
      });
    });
  }

  /** A recovery has finished the plugin's uninstall. */
  forgetUninstalled(id: string): void {
    // Runs the steps in the order in which `#forgetting` writes them: state, consent, runtime.
    for (const step of Object.values(this.#forgetting(id))) step();
  }

  /** At the application's end. */
  disposePublication(): Promise<unknown> {
    this.deploymentLifecycle?.dispose();
    // Each disposal is handed the outcome of the one before: declarations, then attestation, then
    // the package cache, whose promise is what the caller waits for.
    const declarations = disposePluginPackageAttestation(this.attestation, this.declarations.dispose());
    return this.packageRuntimeCache.disposePublication(declarations);
  }

  /**
   * Shared by a removal and by a recovery that completes one, so both forget the same things. A
   * step has to cope with a plugin that is partly forgotten already.
   */
  #forgetting(id: string): Pick<PluginUninstallOptions, 'removeState' | 'forgetConsent' | 'forgetRuntime'> {
    return {
      removeState: () => {
        this.store.removePluginState(id);
        this.onUninstallStateCleanup?.(id);
      },
      forgetConsent: () => {
        // First, since what the windows hold for the plugin is found by its installation.
        this.authority.revoke(id);
        // Automations are kept by installation, and after `consent.forget` the id can no longer be
        // looked up. A null means there are none to forget.
        const installationId = this.consent.knownInstallation(id);
        if (installationId !== null) this.ports.configuration.forgetAutomations(installationId);
        this.consent.forget(id);
      },
      forgetRuntime: () => {
        this.#forgetPackage(id);
        this.authority.revoke(id);
      },
    };
  }

  /**
   * Drops what is remembered of a package's bytes under its id, and leaves consent and authority
   * to the callers. A new cache by plugin id belongs here, or it would outlive both an update and
   * a removal.
   */
  #forgetPackage(id: string): void {
    this.sidecarLaunches.forget(id);
    this.packageRuntimeCache.forget(id);
    this.manifestCache.delete(id);
    this.manifestText.forget(id);
    this.machineKeys.delete(id);
    this.attestation.forget(id);
    this.contributions.forget(id);
    endObservationTurn();
  }

  /**
   * Offers and needs pass through the same canonical form, so that two spellings of one service
   * meet. A plugin without a readable manifest or services still gets a row, with both lists
   * empty.
   */
  #serviceRows(): PluginDrainRow[] {
    const service = (name: string) => ({ kind: 'service', id: canonicalPluginServiceName(name) });
    return this.pluginIds().map((pluginId) => {
      const { provides = [], requires = [] } = this.declarationManifest(pluginId)?.services ?? {};
      const needs = requires.map(({ name, optional }) => ({ ...service(name), optional }));
      return { pluginId, offers: provides.map(({ name }) => service(name)), needs };
    });
  }

  #reportUnsaved(id: string, error: unknown): void {
    this.reportFailure({
      ownerId: `main:plugins:${id}`,
      operationId: 'plugin.consent',
      code: 'plugin_permission_unsaved',
      message: 'A change of consent is in force but could not be saved',
      error,
    });
  }
}
