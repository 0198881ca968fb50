/** Says which catalogued contract a plugin's call of a host service runs against, or why there is none. */
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { pluginHostServiceContext } from '#contracts/plugin-api/packages/dependencies/block.ts';
import {
  PLUGIN_HOST_SERVICE_LIMITS,
  pluginHostServiceDependencyIssue,
  pluginHostServices,
  type PluginHostService,
  type PluginHostServiceContext,
} from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import { manifestProperty, manifestValues } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { hostRefusal, type PluginHostRefusal } from '#contracts/plugin-api/services/refusal.ts';
import {
  PluginHostServiceCatalogue,
  type PluginCatalogueAdmission,
} from '#core/shared/plugin-api/services/catalogue-admission.ts';
import {
  declaredText,
  GenerationTable,
  LIMIT_KEY,
  listOfRows,
  PackageGenerations,
  type LoadSummary,
} from './generation-tables.ts';

/**
 * Decides whether a plugin may run one operation of a host service, from rows its package declared
 * and a catalogue shared by all packages. Loading judges each manifest row, freezes those that
 * pass and holds them per package and generation, along with the catalogue generation of that
 * moment. Resolving then goes from package to generation, row, operation, capabilities and
 * catalogue, and stops at the first refusal. A package must therefore be loaded before its calls
 * can be resolved.
 */
export const MAX_RETAINED_HOST_SERVICE_GENERATIONS = 3;
/**
 * The order is a ranking that the table relies on: a key rejected with the first code takes no
 * further rows. With the two swapped, a malformed row would bar a good row of the same id, and
 * after two conflicting rows a third would be admitted.
 */
const REJECTION_CODES = ['host_service_ambiguous', 'host_service_malformed'] as const;
/**
 * A call with a foreign credential needs both of these. The refusal names the missing ones in this
 * order.
 */
const FOREIGN_CREDENTIAL_GRANTS = ['host-service', 'external-credential'];

export interface AdmittedHostService {
  readonly pluginId: string;
  readonly generation: number;
  readonly localId: string;
  readonly catalog: string;
  readonly contractDigest: string;
  readonly operations: readonly string[];
  readonly required: boolean;
  readonly address: string;
  readonly credential: string;
  readonly foreignSource: string | null;
  /** To one of the package's own declarations; of a row that names both, the configuration target. */
  readonly binding: { readonly slot: 'configTarget' | 'service'; readonly reference: string } | null;
}

/** What one call may do. */
export interface HostServiceGrant extends Omit<AdmittedHostService, 'operations'> {
  readonly ok: true;
  readonly operationId: string;
  readonly catalogueGeneration: number;
  readonly catalogueDigest: string;
  readonly contractVersion: number;
}
export type HostServiceResolution = HostServiceGrant | PluginHostRefusal;

export interface HostServiceRejection {
  readonly localId: string;
  readonly code: (typeof REJECTION_CODES)[number];
  readonly detail: string;
}

export interface HostServiceQuestion {
  /** The newest when absent. */
  readonly generation?: number | undefined;
  /** Names of capabilities. */
  readonly granted?: readonly string[] | undefined;
}

/**
 * The extra field is the catalogue generation at load time. It stays as it was when the catalogue
 * is replaced, which is how `resolve` can tell the catalogue what the package was admitted
 * against.
 */
type Table = GenerationTable<AdmittedHostService, HostServiceRejection> & {
  readonly catalogueGeneration: number | null;
};

export class PluginHostServiceBroker {
  readonly #catalogue: PluginHostServiceCatalogue;
  readonly #held = new PackageGenerations<Table>(MAX_RETAINED_HOST_SERVICE_GENERATIONS);

  constructor(plan?: unknown) {
    this.#catalogue = new PluginHostServiceCatalogue(plan);
  }

  /** Packages that are loaded fail from then on, until they are loaded again. */
  replaceCatalogue(next: unknown): PluginCatalogueAdmission | PluginHostRefusal {
    return this.#catalogue.replace(next);
  }

  catalogueGeneration(): number | null {
    return this.#catalogue.generation();
  }

  load(pluginId: string, generation: number, manifest: unknown): LoadSummary<HostServiceRejection> {
    // The field is assigned onto the instance itself. A spread copy would lose the methods and the
    // private fields of the table.
    const table: Table = Object.assign(
      new GenerationTable<AdmittedHostService, HostServiceRejection>(generation, REJECTION_CODES),
      { catalogueGeneration: this.catalogueGeneration() },
    );
    const rows = manifestValues(manifestProperty(manifestProperty(manifest, 'dependencies'), 'hostServices'));
    const max = PLUGIN_HOST_SERVICE_LIMITS.services;
    // The count is judged before any row is read. One row too many and none is admitted; the
    // single rejection under `LIMIT_KEY` then appears in the summary and in `rejectionsOf`.
    if (rows.length > max) {
      const detail = `a package declares at most ${max} host services and this one declares ${rows.length}`;
      table.reject(LIMIT_KEY, { localId: '', code: 'host_service_malformed', detail });
    } else {
      const context = pluginHostServiceContext(manifest);
      for (const [index, row] of rows.entries()) admitRow(table, pluginId, row, index, context);
    }
    // An empty table is held too, so a package without services is known and its calls are refused
    // as undeclared, not as an unknown package. With generations 5, 6 and 7 held, loading 4 drops
    // 4 again at once, though its summary is still returned.
    this.#held.hold(pluginId, table);
    return table.summary(pluginId);
  }

  revoke(pluginId: string, generation?: number): number {
    return this.#held.revoke(pluginId, generation);
  }

  resolve(
    pluginId: string,
    localId: string,
    operationId: string,
    options: HostServiceQuestion = {},
  ): HostServiceResolution {
    // Without `granted` the caller counts as having no capabilities, so a row with a foreign
    // credential is refused.
    const { generation, granted = [] } = options;
    // Asked first because `tableOf` answers undefined both for an unknown package and for a
    // generation that is gone, and the two get different codes.
    if (!this.#held.packages.has(pluginId)) {
      return hostRefusal('host_service_package_unknown', `no host services are held for ${pluginId}`);
    }
    const table = this.#held.tableOf(pluginId, generation);
    if (!table) {
      return hostRefusal(
        'host_service_generation_revoked',
        `generation ${generation} of ${pluginId} is no longer held`,
      );
    }
    const row = table.admitted.get(localId);
    if (!row) return notAdmitted(table, pluginId, localId);
    // The list of operations is split off so that the grant names just the one operation asked
    // for.
    const { operations, ...declared } = row;
    if (!operations.includes(operationId)) {
      return hostRefusal('host_service_operation_undeclared', `${localId} does not name the operation ${operationId}`);
    }
    // With only 'host-service' granted, this leaves 'external-credential', and a 'foreign-app' row
    // is refused. For other credentials the list has no effect.
    const missing = FOREIGN_CREDENTIAL_GRANTS.filter((capability) => !granted.includes(capability));
    if (row.credential === 'foreign-app' && missing.length > 0) {
      const detail = `${localId} carries a foreign credential and lacks ${missing.join(', ')}`;
      return hostRefusal('host_service_credential_ungranted', detail);
    }
    const stocked = this.#catalogue.resolve({
      admittedGeneration: table.catalogueGeneration,
      coordinate: row.catalog,
      contractDigest: row.contractDigest,
      operationId,
    });
    if (!stocked.ok) return stocked;
    // The capability check above went by the credential the row declares. This comparison ties it
    // to the catalogued contract: a row that declares another class, and so needed no
    // capabilities, is refused here.
    if (stocked.address !== row.address || stocked.credential !== row.credential) {
      const detail = `${localId} does not match the address and credential classes of its catalogued contract`;
      return hostRefusal('host_service_catalogue_class_mismatch', detail);
    }
    // `generation` comes from the row and is the package's own; `catalogueGeneration` is the one
    // the catalogue has just answered with.
    return Object.freeze({
      ok: true,
      ...declared,
      operationId,
      catalogueGeneration: stocked.generation,
      catalogueDigest: stocked.digest,
      contractVersion: stocked.contractVersion,
    });
  }

  /** Each as a call of its first operation. */
  inspect(pluginId: string, localIds: readonly string[], options: HostServiceQuestion = {}): HostServiceResolution[] {
    // The table may be undefined here. Each name then gets 'host_service_undeclared', also for a
    // package or generation that isn't held, where `resolve` would give a more exact code.
    const table = this.#held.tableOf(pluginId, options.generation);
    return localIds.map((localId) => {
      const row = table?.admitted.get(localId);
      // A row without operations is asked for the empty name, which its list doesn't contain, so
      // `resolve` refuses it as an undeclared operation.
      return row
        ? this.resolve(pluginId, localId, row.operations[0] ?? '', options)
        : notAdmitted(table, pluginId, localId);
    });
  }

  liveGeneration(pluginId: string): number | null {
    return this.#held.liveGeneration(pluginId);
  }

  servicesOf(pluginId: string, generation?: number): readonly AdmittedHostService[] {
    return listOfRows(this.#held.tableOf(pluginId, generation)?.admitted);
  }

  rejectionsOf(pluginId: string, generation?: number): readonly HostServiceRejection[] {
    return listOfRows(this.#held.tableOf(pluginId, generation)?.rejected);
  }
}

/**
 * Prefers the reason recorded at load, so the caller learns why a declared row was turned down and
 * not merely that it is absent.
 */
function notAdmitted(table: Table | undefined, pluginId: string, localId: string): PluginHostRefusal {
  const rejection = table?.rejected.get(localId);
  if (rejection) return hostRefusal(rejection.code, rejection.detail);
  return hostRefusal('host_service_undeclared', `${pluginId} declares no host service named ${localId}`);
}

function admitRow(
  table: Table,
  pluginId: string,
  row: unknown,
  index: number,
  context: PluginHostServiceContext,
): void {
  const localId = declaredText(manifestProperty(row, 'id'));
  // A row without a usable id is filed by position, the third as `#2`, so that nameless rows don't
  // collide and get taken for one ambiguous service.
  const key = localId || `#${index}`;
  const reject = (detail: string): void => table.reject(key, { localId, code: 'host_service_malformed', detail });
  // The row goes to the rule in a list of its own, so a faulty neighbour can't cause its refusal.
  // Clashes between rows are invisible to the rule this way and are left to `table.admit`.
  const issue = pluginHostServiceDependencyIssue([row], context);
  if (issue) return reject(`the declaration rule refused this row: ${issue.key}`);
  const [read] = pluginHostServices({ dependencies: { hostServices: [row] } });
  if (!read) return reject('the declaration rule admitted a row the reader could not read');

  const { catalog, contractDigest, required, address, credential, foreignSource = null } = read;
  // The operations are copied so that the admitted row has a list of its own, and freezing it
  // leaves the one from the reader alone.
  const admitted: AdmittedHostService = freezeTree({
    pluginId,
    generation: table.generation,
    localId,
    catalog,
    contractDigest,
    operations: [...read.operations],
    required,
    address,
    credential,
    foreignSource,
    binding: bindingOf(read),
  });
  // Compares the whole row in canonical form, so the order of properties doesn't matter. Two equal
  // rows leave one admitted and add 1 to `duplicates`; if they differ only in `required`, neither
  // stays.
  table.admit(key, admitted, (held) =>
    canonicalJson(held) === canonicalJson(admitted)
      ? null
      : { localId, code: 'host_service_ambiguous', detail: `two rows claim this name: ${held.catalog} and ${catalog}` },
  );
}

function bindingOf({ configTarget, service }: PluginHostService): AdmittedHostService['binding'] {
  if (configTarget !== undefined) return { slot: 'configTarget', reference: configTarget };
  return service === undefined ? null : { slot: 'service', reference: service };
}
