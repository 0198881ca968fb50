/** A product package's configuration targets, for tests. */
import { hash } from 'node:crypto';
import type { ConfigAutomationRecipe, ConfigOperationContract } from './contract.ts';
import {
  configDescriptorDigests,
  type ConfigDescriptorRow,
  type ConfigDescriptorSource,
  type ConfigTargetIdentity,
} from './descriptors.ts';

/**
 * `change` replaces whole fields and merges nothing: passing `params` drops the sample's `text`
 * property along with the rest.
 */
export function operationContract(change: Partial<ConfigOperationContract> = {}): ConfigOperationContract {
  return {
    id: 'replace-owned',
    params: { type: 'object', properties: { text: { type: 'string' } }, additionalProperties: false },
    bindings: [],
    ...change,
  };
}

/**
 * Besides the fields named here, any other field of a row may be given, such as `scope` or
 * `relativeFile`, and takes the place of the sample's value.
 */
export interface SampleTarget extends Partial<Omit<ConfigDescriptorRow, 'entry' | 'operations'>> {
  readonly coordinate?: string;
  readonly format?: ConfigDescriptorRow['entry']['format'];
  readonly selector?: readonly string[];
  readonly contracts?: readonly ConfigOperationContract[];
}

/** A row whose digests are right. */
export function descriptorRow(target: SampleTarget = {}): ConfigDescriptorRow {
  const { coordinate = 'tool.mcp', format = 'json', selector = ['mcp', 'vorn'], contracts, ...rest } = target;
  // The contracts all share one selector. Two with the same id leave only the later one, and an
  // empty list gives a row without operations, since the default steps in only when `contracts` is
  // undefined.
  const operations = Object.fromEntries(
    (contracts ?? [operationContract()]).map((contract) => [contract.id, { selector, contract }]),
  );
  // `rest` is spread last so that the caller's fields win. With the defaults the adapter id is
  // 'json.mcp.vorn'.
  const row = {
    // The sample codec reads the place of the entry from it.
    adapter: { id: [format, ...selector].join('.'), selector, ownership: 'owned-entry' },
    adapterIr: { version: 1 },
    projectionIr: { version: 1 },
    relativeFile: ['.tool', 'settings.json'],
    projectFile: null,
    scope: 'home',
    operations,
    ...rest,
  } as const;
  // Built after the overrides, so the digests are those of the finished row. Changing a row
  // afterwards leaves them behind.
  const entry = {
    coordinate,
    contractVersion: 1,
    operations: Object.keys(operations),
    label: 'Tool settings',
    format,
    facts: [],
    ...configDescriptorDigests(row),
  };
  return { ...row, entry };
}

/**
 * Reduces rows to the coordinate and contract digest by which a target is named.
 */
export function identitiesOf(rows: readonly ConfigDescriptorRow[]): ConfigTargetIdentity[] {
  return rows.map(({ entry: { coordinate, contractDigest } }) => ({ coordinate, contractDigest }));
}

export interface SampleSource extends ConfigDescriptorSource {
  /** As an update of its package does. */
  retire(): void;
}

export function descriptorSource(
  rows: readonly ConfigDescriptorRow[],
  change: {
    readonly generation?: number;
    readonly automations?: readonly ConfigAutomationRecipe[];
    readonly id?: string;
    readonly pluginId?: string;
    readonly schema?: string;
  } = {},
): SampleSource {
  const { generation = 1, automations = [], id = 'targets', pluginId = 'tool', schema = 'config-targets@1' } = change;
  // The digest is taken from these same bytes, so it changes with the generation, the rows and the
  // automations, but not with `id`, `pluginId` or `schema`.
  const bytes = Buffer.from(JSON.stringify({ generation, rows, automations }));
  let isRetired = false;
  return {
    pluginId,
    installationId: `${pluginId}-installation`,
    digest: hash('sha256', bytes),
    descriptor: { id, schema, entry: 'targets.json', codecId: 'codec' },
    bytes,
    retire: () => void (isRetired = true),
    // Does nothing until `retire` is called and throws on every call after that. The bytes and the
    // digest stay readable.
    assertCurrent() {
      if (isRetired) throw new Error('held_product_artifact_retired');
    },
  };
}
