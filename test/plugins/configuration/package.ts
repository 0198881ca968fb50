/*
 * Builds the packages that the configuration samples are made of. Descriptor rows and automation
 * recipes end up in two places, as dependencies in the manifest and as rows in `targets.json`, and
 * both are filled from the same objects so that coordinates and digests agree. Scripts are bundled
 * in memory and handed over as text, while the part for commands is laid over the manifest by the
 * caller.
 */
import { join } from 'node:path';
import { build } from 'esbuild';
import {
  PLUGIN_CONFIG_MATERIALIZE_OPERATION,
  PLUGIN_CONFIG_PLANNER_OPERATION,
  PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION,
} from '#contracts/plugin-api/configuration/product-tasks.ts';
import type { ConfigAutomationRecipe } from '#core/main/plugin-host/config/catalog/contract.ts';
import type { ConfigDescriptorRow } from '#core/main/plugin-host/config/catalog/descriptors.ts';
import { writePackage } from '#core/main/plugin-host/packages/admission/testing.ts';

export interface ConfigSample {
  readonly id?: string;
  /** By the id under which the plugin declares each. `descriptorRow` makes them. */
  readonly targets: Readonly<Record<string, ConfigDescriptorRow>>;
  readonly automations?: readonly ConfigAutomationRecipe[];
  /** Laid over the manifest. */
  readonly manifest?: object;
  readonly files?: Readonly<Record<string, string>>;
}

/** A script of this folder as one file. */
export async function bundledScript(name: string): Promise<string> {
  // With `write: false` esbuild keeps the result in memory, and the one entry point gives the one
  // output file that is read below.
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, name)],
    bundle: true,
    format: 'esm',
    write: false,
  });
  return outputFiles[0]!.text;
}

/** The manifest's part for commands with these titles. */
export function commandsOf(titles: Readonly<Record<string, string>>) {
  // Each title gives an activation event and a command under one name: `add` becomes
  // `onCommand:tool.add` and `tool.add`.
  return {
    activationEvents: Object.keys(titles).map((name) => `onCommand:tool.${name}`),
    contributes: {
      commands: Object.entries(titles).map(([name, literal]) => ({
        id: `tool.${name}`,
        title: { literal },
        actionSlots: ['dialog'],
      })),
    },
  };
}

/** A package that may change these targets when it is shipped as a builtin one. Answers its folder. */
export async function writeConfigSample(sample: ConfigSample): Promise<string> {
  const { id = 'tool', targets, automations = [], manifest = {}, files = {} } = sample;
  const operations = [
    PLUGIN_CONFIG_PRODUCT_PARSER_OPERATION,
    PLUGIN_CONFIG_PLANNER_OPERATION,
    PLUGIN_CONFIG_MATERIALIZE_OPERATION,
  ];
  // The record's key is the plugin's own id for the target, while `catalog` is the coordinate
  // under which the catalogue knows it.
  const configTargets = Object.entries(targets).map(([localId, { entry }]) => ({
    id: localId,
    catalog: entry.coordinate,
    contractDigest: entry.contractDigest,
    operations: entry.operations,
    required: false,
  }));
  const configAutomations = automations.map(({ id: localId, coordinate, contractDigest, targets: touched }) => ({
    id: localId,
    catalog: coordinate,
    contractDigest,
    targetIds: touched.map((target) => target.localId),
    required: false,
  }));
  // The caller's `manifest` replaces whole keys and isn't merged into them, so one that gives
  // `hostDescriptors` has to list `targets.json` again. In the same way, `files` can replace the
  // codec or the targets.
  return writePackage(
    id,
    {
      capabilities: ['external-config'],
      dependencies: { configTargets, ...(automations.length > 0 ? { configAutomations } : {}) },
      hostCodecs: [{ id: 'codec', entry: 'codec.mjs', operations }],
      hostDescriptors: [{ id: 'targets', entry: 'targets.json', schema: 'config-targets@1', codecId: 'codec' }],
      ...manifest,
    },
    {
      'codec.mjs': await bundledScript('codec.ts'),
      'targets.json': JSON.stringify({ generation: 1, rows: Object.values(targets), automations }),
      ...files,
    },
  );
}
