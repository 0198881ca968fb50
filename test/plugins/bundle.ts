import { build } from 'esbuild';
import { createHash } from 'node:crypto';
import { cpSync, globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { compileBuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';

export interface BundledSample {
  readonly folder: string;
  readonly manifest: PluginManifest;
}

/**
 * Makes the sample in `test/plugins/<name>` a package in the folder `<parent>/<its id>`, with `changes` laid over its
 * manifest. Each "x.js" or "x.mjs" that the manifest names is bundled from "x.ts"; all but TypeScript is copied.
 * In the manifest, "{{sha256 PATH}}" becomes the digest of a file of the package, and "{{bytes PATH}}" its length.
 * "{{service PATH}}" becomes the digest of a service's contract, whose file may stand beside another sample.
 */
export async function bundleSamplePlugin(
  name: string,
  parent: string,
  changes: Partial<PluginManifest> = {},
): Promise<BundledSample> {
  const sample = join(import.meta.dirname, name);
  const declared = { ...(JSON.parse(readFileSync(join(sample, 'plugin.json'), 'utf8')) as PluginManifest), ...changes };
  const template = JSON.stringify(declared, null, 2);
  const folder = join(parent, declared.id);
  cpSync(sample, folder, { recursive: true, filter: (path) => !path.endsWith('.ts') });

  const modules = globSync('**/*.ts', { cwd: sample }).flatMap((source) =>
    ['.js', '.mjs']
      .map((extension) => source.replaceAll('\\', '/').replace(/\.ts$/, extension))
      .filter((output) => template.includes(JSON.stringify(output)))
      .map((output) => ({ entryPoints: [join(sample, source)], outfile: join(folder, output) })),
  );
  // Node's own modules are for sidecars: an entry that keeps an import is refused.
  const options = { bundle: true, format: 'esm', target: 'esnext', logLevel: 'warning' } as const;
  await Promise.all(modules.map((module) => build({ ...options, ...module, external: ['node:*'] })));

  const read = (path: string): Buffer => readFileSync(join(folder, path));
  const text = template
    .replaceAll(/\{\{sha256 ([^}]+)\}\}/g, (_, path: string) => createHash('sha256').update(read(path)).digest('hex'))
    .replaceAll(/\{\{service ([^}]+)\}\}/g, (_, path: string) => {
      const contract = JSON.parse(readFileSync(join(sample, path), 'utf8')) as { readonly profile?: string };
      return (contract.profile ? compileBuiltinServiceAsset(contract) : compileServiceWireContract(contract)).digest;
    })
    .replaceAll(/"\{\{bytes ([^}]+)\}\}"/g, (_, path: string) => String(read(path).length));
  writeFileSync(join(folder, 'plugin.json'), `${text}\n`);
  return { folder, manifest: JSON.parse(text) as PluginManifest };
}
