import { readFile } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { build, type Plugin as BuildPlugin } from 'esbuild';
import { globSync } from 'node:fs';
import type { Plugin, Rollup } from 'vite';

const BUNDLE = '/page-tests.js';
const PATTERN = 'src/**/*.page.test.ts';
/** Each page has these of its own, and hands them over before it loads a test. */
const GIVEN = ['vitest', 'vitest/browser'];

/**
 * Gives all page tests one script, which evaluates nothing before a test asks for it. Vite would serve each of the
 * hundreds of modules below a test by itself, again for every test file: three quarters of the time of page tests.
 */
export function pageTests(): Plugin {
  let root = '';
  let isOn = false;
  let bundle: Promise<Rollup.SourceDescription> | undefined;

  const pathFromRoot = (file: string): string => `/${relative(root, file).replaceAll('\\', '/')}`;

  const asInPages: BuildPlugin = {
    name: 'as-in-pages',
    setup(building) {
      building.onResolve({ filter: /^vitest(\/browser)?$/ }, ({ path }) => ({ path, namespace: 'given' }));
      building.onLoad({ filter: /.*/, namespace: 'given' }, ({ path }) => ({
        contents: `module.exports = globalThis.given[${JSON.stringify(path)}];`,
      }));
      building.onLoad({ filter: /\.page\.test\.ts$/ }, async ({ path }) => {
        const code = await readFile(path, 'utf8');
        const address = `(location.origin + ${JSON.stringify(pathFromRoot(path))})`;
        return { contents: code.replaceAll('import.meta.url', address), loader: 'ts' };
      });
      // Every style sheet takes effect where its module is evaluated.
      building.onLoad({ filter: /\.css$/ }, async ({ path }) => {
        const text = JSON.stringify(await styleSheet(path));
        return {
          contents: `document.head.append(Object.assign(document.createElement('style'), { textContent: ${text} }));`,
        };
      });
    },
  };

  /** With all that it imports; pictures and fonts stay where they are. */
  async function styleSheet(path: string): Promise<string> {
    const { outputFiles } = await build({
      entryPoints: [path],
      bundle: true,
      write: false,
      logLevel: 'warning',
      plugins: [
        {
          name: 'files-of-style-sheets',
          setup: (building) =>
            building.onResolve({ filter: /.*/ }, ({ path: asked, kind, importer }) =>
              kind === 'url-token'
                ? {
                    path: /^[a-z]+:|^[#/]/.test(asked) ? asked : pathFromRoot(resolve(dirname(importer), asked)),
                    external: true,
                  }
                : undefined,
            ),
        },
      ],
    });
    return outputFiles[0]!.text;
  }

  async function bundleTests(): Promise<Rollup.SourceDescription> {
    const files = globSync(PATTERN, { cwd: root });
    const rows = files.map(
      (file) => `${JSON.stringify(pathFromRoot(join(root, file)))}: () => import(${JSON.stringify(`./${file}`)}),`,
    );
    const { outputFiles } = await build({
      stdin: { contents: `export const tests = {\n${rows.join('\n')}\n};`, resolveDir: root },
      outfile: join(root, basename(BUNDLE)),
      bundle: true,
      write: false,
      sourcemap: 'external',
      format: 'esm',
      target: 'esnext',
      minifyWhitespace: true,
      loader: { '.svg': 'text' },
      logLevel: 'warning',
      plugins: [asInPages],
    });
    const textOf = (name: string): string => outputFiles.find(({ path }) => path.endsWith(name))!.text;
    const map = JSON.parse(textOf('.js.map')) as { sources: string[]; sourcesContent: (string | null)[] };
    map.sources = map.sources.map((source) => resolve(root, source));
    map.sourcesContent = map.sourcesContent.map((text) => text ?? '');
    return { code: textOf('.js'), map: map as unknown as Rollup.SourceMapInput };
  }

  return {
    name: 'page-tests',
    enforce: 'pre',
    configResolved(config) {
      ({ root } = config);
      // Who changes tests while they run wants only what has changed again.
      isOn = config.server.watch === null;
    },
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        if (new URL(request.url ?? '/', 'http://localhost').pathname !== BUNDLE) return next();
        // Errors are looked up in the map here. With the script each page would get it too.
        server.environments.client.transformRequest(BUNDLE).then((result) => {
          response.setHeader('Content-Type', 'text/javascript');
          response.setHeader('Cache-Control', 'max-age=3600');
          response.end(result!.code);
        }, next);
      });
    },
    resolveId: (id) => (id === BUNDLE ? id : undefined),
    async load(id) {
      if (id === BUNDLE) return await (bundle ??= bundleTests());
      const file = id.split('?')[0]!;
      if (!isOn || !file.endsWith('.page.test.ts')) return undefined;
      const imports = GIVEN.map((name, index) => `import * as given${index} from '${name}';`);
      const given = GIVEN.map((name, index) => `'${name}': given${index}`);
      return `${imports.join('\n')}
globalThis.given = { ${given.join(', ')} };
const { tests } = await import(/* @vite-ignore */ '${BUNDLE}');
await tests[${JSON.stringify(pathFromRoot(file))}]();`;
    },
  };
}
