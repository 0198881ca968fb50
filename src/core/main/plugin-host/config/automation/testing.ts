/** An automation of the package "tool" that keeps its entry in one file of each project, for tests. */
import type { ConfigAutomationRecipe, ConfigOperationContract } from '../catalog/contract.ts';
import type { ConfigDescriptorRow } from '../catalog/descriptors.ts';
import { descriptorRow, operationContract, type SampleTarget } from '../catalog/testing.ts';

/**
 * Takes a single hex digit: "a" gives "sha256:" and 64 times "a", the length of a real SHA-256
 * digest. A longer string would give a longer digest.
 */
export const sampleDigest = (digit: string): string => `sha256:${digit.repeat(64)}`;

/** The operation of an automation, which takes the data of one host source. */
export function automationContract(source: {
  readonly slotId: string;
  readonly sourceId: string;
  readonly compatibility: string;
}): ConfigOperationContract {
  // The slot's id becomes the id of the binding, while sourceId says where its data comes from;
  // the two may differ.
  const { slotId: id, sourceId, compatibility } = source;
  return operationContract({
    id: 'upsert-owned-if-absent',
    params: { type: 'object', properties: {}, additionalProperties: false },
    bindings: [{ id, kind: 'host-source', required: true, compatibility, source: sourceId }],
  });
}

/**
 * The fields of target come last and replace whole values: a relativeFile given there takes the
 * place of both steps, and contracts would replace the contract passed first.
 */
export function projectRow(contract: ConfigOperationContract, target: SampleTarget = {}): ConfigDescriptorRow {
  return descriptorRow({
    coordinate: 'tool.project',
    contracts: [contract],
    scope: 'project',
    relativeFile: ['.tool', 'settings.json'],
    projectFile: ['.tool.json'],
    ...target,
  });
}

/** Over these targets, by the ids under which the plugin declares them. */
export function automationRecipe(
  rows: Readonly<Record<string, ConfigDescriptorRow>>,
  change: Partial<ConfigAutomationRecipe> = {},
): ConfigAutomationRecipe {
  // Coordinates and digests are read off the rows, so the recipe agrees with whatever contracts
  // they were built from. A test that wants a mismatch passes it in change, which is spread last.
  return {
    id: 'connect',
    coordinate: 'tool.connect',
    contractDigest: sampleDigest('a'),
    targets: Object.entries(rows).map(([localId, { entry }]) => ({
      localId,
      coordinate: entry.coordinate,
      targetDigest: entry.contractDigest,
      label: entry.label,
    })),
    operation: 'upsert-owned-if-absent',
    sourceClass: 'gateway',
    operationDigest: sampleDigest('b'),
    sourceClassDigest: sampleDigest('c'),
    legacySettingKey: 'autoConnect',
    ...change,
  };
}

export function automationManifest(
  rows: Readonly<Record<string, ConfigDescriptorRow>>,
  ...recipes: readonly ConfigAutomationRecipe[]
) {
  // The keys of rows become the ids of configTargets, and targetIds repeats each recipe's localId.
  // Both match when recipes were made by automationRecipe over the same rows; a recipe over other
  // rows names targets that this manifest doesn't declare.
  return {
    dependencies: {
      configTargets: Object.entries(rows).map(([id, { entry }]) => ({
        id,
        catalog: entry.coordinate,
        contractDigest: entry.contractDigest,
        operations: entry.operations,
        required: false,
      })),
      configAutomations: recipes.map(({ id, coordinate: catalog, contractDigest, targets }) => ({
        id,
        catalog,
        contractDigest,
        targetIds: targets.map(({ localId }) => localId),
        required: false,
      })),
    },
  };
}
