import { globSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import type { Plugin } from 'vite';
import { BUNDLED_FOR_NODE } from './bundled.ts';
import { testFrom, testScript } from './test-script.ts';

const ROOT = fileURLToPath(new URL('..', import.meta.url));

/** Each starts the whole host. A mocked module must be one of its own. */
function startsHost(code: string): boolean {
  return /\bstart\w*(?:Host|IdeTools)\(/.test(code) && !code.includes('vi.mock(');
}

/** Answers the path of the script. */
async function bundleHostTests(): Promise<string> {
  const cache = join(ROOT, 'node_modules/.cache');
  mkdirSync(cache, { recursive: true });
  const folder = mkdtempSync(join(cache, 'host-tests-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const files = globSync('{src,test}/**/*.process.test.ts', { cwd: ROOT }).filter((file) =>
    startsHost(readFileSync(join(ROOT, file), 'utf8')),
  );
  const own = (path: string) => ({
    url: JSON.stringify(pathToFileURL(path).href),
    filename: JSON.stringify(path),
    dirname: JSON.stringify(dirname(path)),
  });
  const outfile = join(folder, 'host-tests.mjs');
  await build({
    ...BUNDLED_FOR_NODE,
    ...testScript(ROOT, files, own),
    outfile,
    sourcemap: 'linked',
    sourcesContent: false,
    minifyWhitespace: true,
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
      return testFrom(pathToFileURL(script).href, ROOT, file, ['vitest']);
    },
  };
}
