/*
 * Bundles three libraries into one minified module and compares the host's scan of its source with
 * a full parse by acorn, which the scan may not exceed in time.
 */
import { parse } from 'acorn';
import { build } from 'esbuild';
import { pluginWorkerSourceViolation } from '#contracts/plugin-api/workers/linkage/sources.ts';
import type { Bench } from '../support/harness.ts';

/** Every module of every plugin is scanned before it runs, in the host and again in the window. */
const bench: Bench = async (compare) => {
  // Each library is exported as a whole namespace, m0 to m2, so that bundling cannot drop the
  // parts nobody imports.
  const contents = ['markdown-it', 'katex', 'yaml']
    .map((name, index) => `export * as m${index} from '${name}';`)
    .join('');
  const stdin = { contents, resolveDir: process.cwd() };
  const { outputFiles } = await build({ stdin, bundle: true, format: 'esm', minify: true, write: false });
  const source = outputFiles[0]!.text;
  if (pluginWorkerSourceViolation(source) !== null)
    throw new Error('The bundle is refused, so its scan would end early');
  await compare({
    name: "scanning a plugin's bundle for imports",
    run: () => void pluginWorkerSourceViolation(source),
    peer: { name: 'acorn', run: () => void parse(source, { ecmaVersion: 'latest', sourceType: 'module' }) },
    rounds: 11,
    atMost: { ratio: 1 },
  });
};
export default bench;
