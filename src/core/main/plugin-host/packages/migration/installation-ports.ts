/** The schema runtime as the installer and the listing reach it. */
import path from 'node:path';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import {
  isPluginSchemaVersion,
  PLUGIN_SCHEMA_ABSENT,
  PLUGIN_SCHEMA_DOMAINS,
  type PluginStoredSchemas,
} from '#contracts/plugin-api/updates/migrations.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import type { PluginSchemaHolds } from '../../manager/ports.ts';
import type { PluginInstallMigrations } from '../installation/installer.ts';
import type { SchemaSubject } from './contract.ts';
import { pluginSchemaHoldMessage, type PluginSchemaRuntime } from './schema-runtime.ts';

export interface SchemaJoinPorts {
  /** In the asking window's project. */
  subjectOf(manifest: PluginManifest): SchemaSubject;
  /** In the projects of all windows. The others are migrated when they are next opened. */
  openSubjectsOf(manifest: PluginManifest): readonly SchemaSubject[];
  /** The installed package's code, verified. */
  sourceOf(manifest: PluginManifest): Promise<string>;
  /** Runs work in the installer's turn if that is free now. */
  whenIdle(work: () => unknown): Promise<unknown>;
  report(error: unknown): void;
}

export function joinSchemaRuntime(
  runtime: PluginSchemaRuntime,
  ports: SchemaJoinPorts,
): {
  readonly migrations: PluginInstallMigrations;
  readonly schemas: PluginSchemaHolds;
  /** Of all the data that an update migrates at once, the oldest version in each domain. */
  storedSchemas(manifest: PluginManifest): PluginStoredSchemas;
} {
  /** By plugin id: a window may change its project while an update runs. */
  const prepared = new Map<string, readonly SchemaSubject[]>();
  let publishing: Promise<unknown> = Promise.resolve();

  function taken(pluginId: string): readonly SchemaSubject[] | undefined {
    const subjects = prepared.get(pluginId);
    prepared.delete(pluginId);
    return subjects;
  }

  const migrations: PluginInstallMigrations = {
    async prepare(opId, manifest, staging) {
      const source = () =>
        readRegularFileBoundedSync(path.join(staging, manifest.main), MAX_PLUGIN_FILE_READ).toString('utf8');
      const subjects = ports.openSubjectsOf(manifest);
      prepared.set(manifest.id, subjects);
      for (const subject of subjects) {
        const code = await runtime.prepare(opId, subject, manifest, source);
        if (code !== null) return code;
      }
      return null;
    },
    commit(manifest) {
      const publish = async (): Promise<void> => {
        for (const subject of taken(manifest.id) ?? ports.openSubjectsOf(manifest))
          await runtime.commit(subject, manifest);
      };
      const published = publish();
      publishing = published.catch(() => undefined);
      return published;
    },
    async discard(pluginId) {
      for (const subject of taken(pluginId) ?? []) await runtime.discard(subject);
    },
  };

  const schemas: PluginSchemaHolds = {
    async recover() {
      // The windows list as soon as an update is released. Held now, the plugin would count as failed to start.
      await publishing;
      if (runtime.needsRecovery) await ports.whenIdle(() => runtime.recover()).catch(ports.report);
    },
    hold: (key) => runtime.hold(key),
    holdEntries: (entries) =>
      entries.map((entry) => {
        const { enabled, manifest } = entry;
        const hold =
          enabled && manifest && runtime.admit(ports.subjectOf(manifest), manifest, () => ports.sourceOf(manifest));
        return hold ? { ...entry, enabled: false, runtime: 'blocked', error: pluginSchemaHoldMessage(hold) } : entry;
      }),
  };
  function storedSchemas(manifest: PluginManifest): PluginStoredSchemas {
    const stored = [ports.subjectOf(manifest), ...ports.openSubjectsOf(manifest)].map((each) => runtime.stored(each));
    const oldest = PLUGIN_SCHEMA_DOMAINS.map((domain) => {
      const versions = stored.map((each) => each[domain]).filter(isPluginSchemaVersion);
      return [domain, versions.length > 0 ? Math.min(...versions) : PLUGIN_SCHEMA_ABSENT] as const;
    });
    return Object.fromEntries(oldest);
  }

  return { migrations, schemas, storedSchemas };
}
