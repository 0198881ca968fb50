import path from 'node:path';
import { isMachinePluginPackage } from '#contracts/plugin-api/packages/contributions/settings.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { listOf, shape, text } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import { SharedJournal } from '../../../../filesystem/durable/shared-journal.ts';
import { ScopedHttpError } from '../errors.ts';
import { MAX_ORIGIN_GRANTS_BYTES, MAX_ORIGIN_GRANTS_PER_SCOPE } from '../limits.ts';

const FILE_NAME = 'plugin-http-origin-grants.v2.json';
const SCHEMA_VERSION = 2;
const MACHINE = 'machine';

/** Where a person's answer holds: a plugin, "machine" or one project, and a scope of the plugin's manifest. */
export type OriginGrantPlace = readonly [pluginId: string, partition: string, scopeId: string];

interface OriginGrantRow {
  readonly pluginId: string;
  readonly partition: string;
  readonly scopeId: string;
  readonly origins: readonly string[];
}

const name = text(1, 1024);
const isRow = shape({ pluginId: name, partition: name, scopeId: name, origins: listOf(name, 0, Infinity) });
const isRows = listOf(isRow, 0, Infinity);

function isAt(row: OriginGrantRow, [pluginId, partition, scopeId]: OriginGrantPlace): boolean {
  return row.pluginId === pluginId && row.partition === partition && row.scopeId === scopeId;
}

/** The origins that people have added to plugins' scopes. Nothing is kept in memory: other instances change them too. */
export class PluginHttpOriginGrants {
  readonly #journal: SharedJournal<readonly OriginGrantRow[]>;
  readonly #reportFailure: (error: unknown) => void;

  constructor(userData: string, reportFailure: (error: unknown) => void) {
    this.#reportFailure = reportFailure;
    this.#journal = new SharedJournal<readonly OriginGrantRow[]>({
      file: path.join(userData, FILE_NAME),
      maxBytes: MAX_ORIGIN_GRANTS_BYTES,
      mode: 0o600,
      empty: [],
      serialize: (grants) => `${JSON.stringify({ schemaVersion: SCHEMA_VERSION, grants }, null, 2)}\n`,
      schema: {
        version: SCHEMA_VERSION,
        parse(stored) {
          const document: unknown = JSON.parse(stored);
          const grants = isRecord(document) ? document['grants'] : null;
          return isRows(grants) ? grants : null;
        },
      },
    });
  }

  /** None while the file can't be read: nobody has agreed to anything then. */
  list(...place: OriginGrantPlace): readonly string[] {
    try {
      return this.#journal.read().find((row) => isAt(row, place))?.origins ?? [];
    } catch (error) {
      this.#reportFailure(error);
      return [];
    }
  }

  has(...[pluginId, partition, scopeId, origin]: [...OriginGrantPlace, origin: string]): boolean {
    return this.list(pluginId, partition, scopeId).includes(origin);
  }

  /** Durable when it returns. */
  grant(...[pluginId, partition, scopeId, origin]: [...OriginGrantPlace, origin: string]): void {
    this.#change((rows) => {
      const place = [pluginId, partition, scopeId] as const;
      const origins = rows.find((row) => isAt(row, place))?.origins ?? [];
      if (origins.includes(origin)) return rows;
      if (origins.length >= MAX_ORIGIN_GRANTS_PER_SCOPE) throw new RangeError('The scope has as many as it may');
      const others = rows.filter((row) => !isAt(row, place));
      return [...others, { pluginId, partition, scopeId, origins: [...origins, origin] }];
    });
  }

  /** Whether there was one. */
  revoke(...[pluginId, partition, scopeId, origin]: [...OriginGrantPlace, origin: string]): boolean {
    let removed = false;
    this.#change((rows) => {
      const place = [pluginId, partition, scopeId] as const;
      const held = rows.find((row) => isAt(row, place));
      removed = held?.origins.includes(origin) === true;
      if (!held || !removed) return rows;
      const origins = held.origins.filter((one) => one !== origin);
      const others = rows.filter((row) => row !== held);
      return origins.length === 0 ? others : [...others, { ...held, origins }];
    });
    return removed;
  }

  forgetPlugin(pluginId: string): void {
    this.#change((rows) =>
      rows.some((row) => row.pluginId === pluginId) ? rows.filter((row) => row.pluginId !== pluginId) : rows,
    );
  }

  /** A failure's own text names the file, and plugins hear of it. */
  #change(decide: (rows: readonly OriginGrantRow[]) => readonly OriginGrantRow[]): void {
    try {
      this.#journal.change(decide);
    } catch (error) {
      this.#reportFailure(error);
      throw new ScopedHttpError('http_origin_grants_unavailable', 'the allowed origins cannot be changed', {
        cause: error,
      });
    }
  }
}

export interface OriginGrantPlugins {
  admittedManifest(pluginId: string): unknown;
  readonly locations: { readonly projectKey: () => string };
  onUninstallStateCleanup: ((pluginId: string) => void) | undefined;
}

/** `schedules` are a plugin's background runs, which an uninstall forgets too. */
export function createPluginOriginGrantState(
  userData: string,
  plugins: OriginGrantPlugins,
  reportFailure: (error: unknown) => void,
  schedules?: { forgetPlugin(pluginId: string): void },
) {
  const originGrants = new PluginHttpOriginGrants(userData, reportFailure);
  plugins.onUninstallStateCleanup = (pluginId) => {
    for (const holder of [originGrants, schedules]) {
      try {
        holder?.forgetPlugin(pluginId);
      } catch (error) {
        // The other one is to be forgotten all the same.
        if (!(error instanceof ScopedHttpError)) reportFailure(error);
      }
    }
  };
  return {
    originGrants,
    /** What the person agreed to in one project holds in no other, unless the package belongs to the machine. */
    originGrantPartition: (pluginId: string): string =>
      isMachinePluginPackage(plugins.admittedManifest(pluginId)) ? MACHINE : plugins.locations.projectKey(),
  };
}
