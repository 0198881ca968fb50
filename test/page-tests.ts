import { basename, dirname, join, relative, resolve } from 'node:path';
import { build, type Plugin as BuildPlugin } from 'esbuild';
import { globSync } from 'node:fs';
import type { Plugin, Rollup } from 'vite';
import { testFrom, testScript } from './test-script.ts';

const BUNDLE = '/page-tests.js';
const PATTERN = 'src/**/*.page.test.ts';

/**
 * Gives all page tests one script, which evaluates nothing before a test asks for it. Vite would serve each of the
 * hundreds of modules below a test by itself, again for every test file: three quarters of the time of page tests.
 */
export function pageTests(): Plugin {
  let root = '';
  let isOn = false;
  let bundle: Promise<Rollup.SourceDescription> | undefined;

  const pathFromRoot = (file: string): string => `/${relative(root, file).replaceAll('\\', '/')}`;

  const styleSheets: BuildPlugin = {
    name: 'style-sheets',
    setup(building) {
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
    const own = (path: string) => ({ url: `location.origin + ${JSON.stringify(pathFromRoot(path))}` });
    const { plugins, ...script } = testScript(root, globSync(PATTERN, { cwd: root }), own);
    const { outputFiles } = await build({
      ...script,
      outfile: join(root, basename(BUNDLE)),
      bundle: true,
      write: false,
      sourcemap: 'external',
      format: 'esm',
      target: 'esnext',
      minifyWhitespace: true,
      loader: { '.svg': 'text' },
      logLevel: 'warning',
      plugins: [...plugins, styleSheets],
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
      return testFrom(BUNDLE, root, file, ['vitest', 'vitest/browser']);
    },
  };
}
