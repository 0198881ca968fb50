// The scripts of src/runtime. Each becomes one file in dist/runtime that shares no chunk with another: a container
// serves only what is pinned, and a restricted process may read nothing but its entry.
import { build } from 'esbuild';
import { createHash } from 'node:crypto';
import { globSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const FORMS = {
  /** An ES module for a web worker. */
  module: { extension: '.mjs', platform: 'browser', format: 'esm', minify: true, keepNames: true },
  /** A plain script that the shell runs in a page. It may use the constant PLUGIN_RUNTIME_BUILD. */
  script: { extension: '.js', platform: 'browser', format: 'iife', minify: true, keepNames: true },
  /** A program for Node. */
  process: {
    extension: '.mjs',
    platform: 'node',
    format: 'esm',
    banner: {
      js: "import { createRequire as ownRequire } from 'node:module'; const require = ownRequire(import.meta.url);",
    },
  },
};

/** The fonts, character maps and image codecs that the PDF renderer would otherwise fetch, in base64 by file name. */
function pdfRendererAssets() {
  const cwd = fileURLToPath(new URL('../node_modules/pdfjs-dist', import.meta.url));
  const files = globSync(['standard_fonts/*.{pfb,ttf}', 'cmaps/*.bcmap', 'wasm/{jbig2,openjpeg,qcms_bg}.wasm'], {
    cwd,
  });
  return Object.fromEntries(files.sort().map((file) => [basename(file), readFileSync(join(cwd, file), 'base64')]));
}

const SCROLLBARS = 'src/core/renderer/ui/scrollbars';

/** One row for each script: its name in dist/runtime, its form, its entry below src/runtime, further esbuild options. */
const SCRIPTS = [
  ['plugin-worker', 'module', 'plugin-worker/worker/main.ts'],
  ['plugin-compute', 'module', 'plugin-worker/worker/compute.ts'],
  ['migration-bridge', 'script', 'migration/page/bridge.ts'],
  ['migration-page', 'script', 'migration/page/main.ts'],
  ['migration-realm', 'script', 'migration/worker/main.ts'],
  ['sqlite', 'process', 'sqlite/process/main.ts'],
  ['utility-worker', 'process', 'utility-worker/process/main.ts'],
  ['config-parser', 'process', 'config-parser/process/main.ts'],
  ['agent-keeper', 'process', 'agent-keeper/process/main.ts'],
  ['native-projector', 'process', '../product/main/native-projector.ts'],
  [
    'decoder',
    'script',
    'decoder/page/main.ts',
    { define: { PDF_RENDERER_ASSETS: JSON.stringify(pdfRendererAssets()), 'import.meta.url': '"about:blank"' } },
  ],
  [
    'visual-bridge',
    'script',
    'visual-bridge/page/main.ts',
    {
      inject: [`${SCROLLBARS}/visual-document.ts`],
      loader: { '.css': 'empty' },
      define: {
        SCROLLBAR_STYLES: JSON.stringify(
          readFileSync(new URL(`../${SCROLLBARS}/scrollbars.css`, import.meta.url), 'utf8'),
        ),
      },
    },
  ],
  ['container-loader', 'script', 'container-loader/page/main.ts'],
];

/** All that plugin containers need. */
export const CONTAINER_SCRIPTS = ['plugin-worker', 'plugin-compute', 'container-loader'];

/**
 * Builds scripts into a directory, all unless some are named. Answers the records by which containers know the runtimes
 * of their workers, which are among them.
 */
export async function buildRuntimeScripts(directory, names = SCRIPTS.map(([name]) => name)) {
  const bundle = (isMeant, define = {}) =>
    Promise.all(
      SCRIPTS.filter(([name, form]) => names.includes(name) && isMeant(form)).map(([name, form, entry, own]) => {
        const { extension, ...options } = FORMS[form];
        return build({
          absWorkingDir: fileURLToPath(new URL('..', import.meta.url)),
          entryPoints: [join('src/runtime', entry)],
          outfile: join(directory, name + extension),
          bundle: true,
          target: 'esnext',
          logLevel: 'warning',
          legalComments: 'none',
          ...options,
          ...own,
          define: { ...define, ...own?.define },
        });
      }),
    );
  const pin = (file) => {
    const bytes = readFileSync(join(directory, file));
    return { file, digest: createHash('sha256').update(bytes).digest('hex'), length: bytes.length };
  };
  await bundle((form) => form === 'module');
  const worker = pin('plugin-worker.mjs');
  const runtimes = { worker, compute: pin('plugin-compute.mjs'), relay: worker };
  await bundle((form) => form !== 'module', { PLUGIN_RUNTIME_BUILD: JSON.stringify(runtimes) });
  return runtimes;
}
