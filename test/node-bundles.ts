import { globSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build, type Plugin as BuildPlugin } from 'esbuild';
import type { Plugin } from 'vite';
import { BUNDLED_FOR_NODE } from './bundled.ts';

const ROOT = fileURLToPath(new URL('..', import.meta.url));

/** Each starts the whole host. A mocked module must be one of its own. */
function startsHost(code: string): boolean {
  return /\bstart\w*(?:Host|IdeTools)\(/.test(code) && !code.includes('vi.mock(');
}

const pathFromRoot = (file: string): string => relative(ROOT, file).replaceAll('\\', '/');

const asInFiles: BuildPlugin = {
  name: 'as-in-files',
  setup(building) {
    building.onResolve({ filter: /^vitest$/ }, ({ path }) => ({ path, namespace: 'given' }));
    building.onLoad({ filter: /.*/, namespace: 'given' }, () => ({ contents: 'module.exports = globalThis.vitest;' }));
    building.onLoad({ filter: /[/\\](?:src|test|bin)[/\\].*\.(?:ts|mjs)$/ }, async ({ path }) => {
      const code = await readFile(path, 'utf8');
      if (!code.includes('import.meta.')) return undefined;
      const facts = { ownUrl: pathToFileURL(path).href, ownFile: path, ownFolder: dirname(path) };
      const given = Object.entries(facts).map(([name, value]) => `const ${name} = ${JSON.stringify(value)};`);
      return { contents: given.join('') + code, loader: path.endsWith('.ts') ? 'ts' : 'js' };
    });
  },
};

/** Answers the path of the script. */
async function bundleHostTests(): Promise<string> {
  const cache = join(ROOT, 'node_modules/.cache');
  mkdirSync(cache, { recursive: true });
  const folder = mkdtempSync(join(cache, 'host-tests-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const rows = globSync('{src,test}/**/*.process.test.ts', { cwd: ROOT })
    .filter((file) => startsHost(readFileSync(join(ROOT, file), 'utf8')))
    .map((file) => `${JSON.stringify(pathFromRoot(join(ROOT, file)))}: () => import(${JSON.stringify(`./${file}`)}),`);
  const outfile = join(folder, 'host-tests.mjs');
  await build({
    ...BUNDLED_FOR_NODE,
    stdin: { contents: `export const tests = {\n${rows.join('\n')}\n};`, resolveDir: ROOT },
    outfile,
    sourcemap: 'linked',
    sourcesContent: false,
    minifyWhitespace: true,
    define: {
      'import.meta.url': 'ownUrl',
      'import.meta.filename': 'ownFile',
      'import.meta.dirname': 'ownFolder',
    },
    plugins: [asInFiles],
  });
  return outfile;
}

/** Half of all tests need the texts, which stand in a hundred files. */
async function bundleMessages(index: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [index],
    bundle: true,
    write: false,
    format: 'esm',
    minifyWhitespace: true,
  });
  return outputFiles[0]!.text;
}

/**
 * Vite loads each module by itself, again for every test file. Here the three thousand below a test that starts the
 * whole host come as one script, which evaluates nothing before a test asks for it, and so do all messages.
 */
export function nodeBundles(): Plugin {
  let isOn = false;
  let hostTests: Promise<string> | undefined;
  return {
    name: 'node-bundles',
    enforce: 'pre',
    configureVitest({ vitest }) {
      // Who changes tests while they run wants only what has changed again.
      isOn = !vitest.config.watch;
    },
    async load(id) {
      const file = id.split('?')[0]!;
      if (!isOn) return undefined;
      if (file.endsWith('/i18n/messages/index.ts')) return await bundleMessages(file);
      if (!file.endsWith('.process.test.ts') || !startsHost(await readFile(file, 'utf8'))) return undefined;
      const script = await (hostTests ??= bundleHostTests());
      return `import * as vitest from 'vitest';
globalThis.vitest = vitest;
const { tests } = await import(${JSON.stringify(pathToFileURL(script).href)});
await tests[${JSON.stringify(pathFromRoot(file))}]();`;
    },
  };
}
