/*
 * Builds the runtime that migrates plugin data and connects it to both sides: the installation
 * receives its migrations, the manager its schemas. A manifest is first turned into a subject,
 * which stands for the machine's data or for that of one project folder. From then on the data
 * ports go by the subject and not by the active workspace, so a running migration keeps its
 * target. Writes and other work that must outlast the calling window run through
 * `contexts.outside`.
 */
import path from 'node:path';
import { isMachinePluginPackage } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { targetFrom } from '#contracts/plugin-api/packages/data-schema.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { isSecretKey } from '#contracts/shared/settings/secret-keys.ts';
import { admitLegacyCredentialPathRows } from '#core/shared/plugin-api/native/legacy-credential-paths.ts';
import { dataDirectory } from '../../../plugin-host/manager/data-locations.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import type { SchemaSubject, SubjectDataPorts } from '../../../plugin-host/packages/migration/contract.ts';
import { joinSchemaRuntime } from '../../../plugin-host/packages/migration/installation-ports.ts';
import { PluginSchemaRuntime } from '../../../plugin-host/packages/migration/schema-runtime.ts';
import { MigrationCallRefusal } from '../../../plugin-host/packages/migration/stage.ts';
import { createPluginSchemaStateStore } from '../../../plugin-host/packages/migration/state-store.ts';
import {
  openPluginMigrationContainer,
  pluginMigrationContainerFiles,
} from '../../../plugin-host/runtime/migration/container.ts';
import { createSecretMigrationPort } from '../../../settings/secrets/secret-migration.ts';
import type { SecretLocation } from '../../../settings/secrets/secrets-store.ts';
import { stateKey } from '../../../workspace/store/state-directory.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** A migration names its project itself: it must not be fenced when the window that started it moves on. */
function subjectData({ manager, settings, secrets, contexts }: PluginHostServices): SubjectDataPorts {
  // Only undefined means the machine. A project plugin whose workspace is null still counts as
  // 'project', so the two must not be merged into one check for emptiness.
  const scopeOf = ({ folder }: SchemaSubject) => (folder === undefined ? 'machine' : 'project');
  return {
    // The part after '@' picks the project's directory: key 'notes@ab12' gives 'ab12', and the
    // machine key 'notes' gives null. This relies on plugin ids that contain no '@'.
    dataDirectory: ({ pluginId, key }) => dataDirectory(path.dirname(manager.dir), pluginId, key.split('@')[1] ?? null),
    settings: (subject) => settings.pluginConfigFor(subject.folder ?? null, subject.pluginId, scopeOf(subject)),
    writeSettings: (subject, config) =>
      contexts.outside(() =>
        settings.setPluginConfigFor(subject.folder ?? null, subject.pluginId, config, scopeOf(subject)),
      ),
    // The location is fixed when the port is made. Reads build a new map from key to blob each
    // time, so they see what earlier transactions stored.
    secrets({ folder }) {
      const location: SecretLocation = folder === undefined ? { scope: 'machine' } : { scope: 'project', folder };
      return createSecretMigrationPort(
        () => new Map(secrets.storedEntries(location, '').map(({ key, blob }) => [key, blob])),
        (mutate) => contexts.outside(() => secrets.transactAt(location, mutate)),
      );
    },
    // Builds the same 'plugin:key' form that plugins' own secret calls use, and refuses a key that
    // the host owns, so a migration can't reach further than that.
    secretKey(pluginId, key) {
      const stored = `${pluginId}:${key}`;
      if (!isSecretKey(stored) || manager.ports.isHostOwnedSecret(stored))
        throw new MigrationCallRefusal('secret_key_refused');
      return stored;
    },
    now: () => Date.now(),
  };
}

/** Carries plugins' data over to the schema of their packages, at an update and before a start. */
export function composeMigration(
  host: PluginHostServices,
  installation: PluginInstallation,
): HostFeature & { readonly runtime: PluginSchemaRuntime } {
  const { manager, settings, contexts, registry, shell } = host;
  const { installs } = installation;
  const report = (pluginId: string, code: string, error: unknown): void =>
    host.reportFailure({
      ownerId: `main:plugins:${pluginId}`,
      operationId: 'plugin.migration',
      code,
      message: 'The data of a plugin could not be migrated',
      error: error ?? new Error(code),
    });
  const files = pluginMigrationContainerFiles(path.join(host.built, 'runtime'));
  const runtime = new PluginSchemaRuntime(createPluginSchemaStateStore(path.dirname(manager.dir)), {
    ...subjectData(host),
    installationId: (id) => manager.consent.installationFor(id),
    // The manifest is read only for an id that the manager lists; for others the answer is null
    // and not an error.
    installedTarget(id) {
      const manifest = manager.pluginIds().includes(id) ? manager.readManifest(id) : null;
      return manifest && targetFrom(manifest.dataSchema);
    },
    open: () => contexts.outside(() => openPluginMigrationContainer(shell, files)),
    legacyCredentialPaths: admitLegacyCredentialPathRows(manager.composition.legacyCredentialPathRows),
    // Takes its turn among the installs and turns the outcome into a boolean. False covers a
    // failure of the work as well as of getting the turn, and the error itself is dropped here.
    inTurn: (work) =>
      contexts
        .outside(() => installs.exclusive(work))
        .then(
          () => true,
          () => false,
        ),
    report,
    released: () => contexts.outside(() => manager.announceChange()),
  });

  // Depends on the context it is called in, because the active workspace is read there. Plugin
  // 'notes' gets the key 'notes' as a machine package, and otherwise 'notes@' followed by the
  // state key of the folder.
  function subjectOf(manifest: PluginManifest): SchemaSubject {
    const [pluginId, folder] = [manifest.id, settings.activeWorkspace];
    return isMachinePluginPackage(manifest)
      ? { pluginId, key: pluginId }
      : { pluginId, key: `${pluginId}@${stateKey(folder)}`, folder };
  }
  const { migrations, schemas, storedSchemas } = joinSchemaRuntime(runtime, {
    subjectOf,
    // Each window is asked in its own context, so that its own workspace counts. The map then
    // keeps one subject per key: windows on folders A, A and B give two subjects, and a machine
    // plugin gives one.
    openSubjectsOf(manifest) {
      const subjects = registry.list().map(({ page }) => contexts.run(page, () => subjectOf(manifest)));
      return [...new Map(subjects.map((subject) => [subject.key, subject])).values()];
    },
    // Missing text is an error here, since a migration can't run without the package's code.
    async sourceOf({ id, main }) {
      const source = await manager.readPackageText(id, main);
      if (source === null) throw new Error('plugin_package_unavailable');
      return source;
    },
    whenIdle: (work) => installs.whenIdle(work),
    report: (error) => report('all', 'migration_host_failed', error),
  });
  installation.usePorts({ migrations, storedSchemas: (_id, manifest) => storedSchemas(manifest) });
  manager.usePorts({ schemas });
  return { runtime, shutdown: { lifecycle: () => runtime.dispose() } };
}
