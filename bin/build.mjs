// Bundles host, bridge, workbench page, the shell's pages and every worker into dist/.
//   *.worker.ts below src/core/main       dist/host/workers/NAME.js
//   *.worker.ts below src/core/renderer   dist/page/workers/NAME.js
//   *.page.ts below src/shell             dist/shell/NAME.js
//   the rows of runtime-scripts.mjs       dist/runtime/NAME.js or .mjs
import { build } from 'esbuild';
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { publishJsDebug } from '../src/core/main/developer/debug/shipped-adapters.ts';
import { publishShellIntegration } from '../src/core/main/terminal/integration/manifest.ts';
import { bareChannelTable } from './bridge-table.mjs';
import { buildConfigFilePublisher } from './config-file-publisher.mjs';
import { buildRuntimeScripts } from './runtime-scripts.mjs';
import { writeBuiltinDeployment } from '../src/product/main/declarations/builtin-deployment.ts';
import { mendPackages } from './mended-packages.mjs';
import { keepStartTogether } from './start-chunk.mjs';
import { textsFromFiles, writeTexts } from './texts.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const target = join(root, 'dist');
/**
 * The process number keeps two builds at once out of each other's folder. It lies beside `dist`,
 * so the final rename stays within one file system.
 */
const staging = join(root, `dist.${process.pid}`);

/** Entry points by output name, which must be unique within one folder. */
function entries(pattern, folder = '') {
  const found = {};
  for (const file of globSync(pattern, { cwd: root })) {
    // With the folder 'workers/', a file `some/where/search.worker.ts` becomes `workers/search`.
    // Its own folders are dropped, so equal file names in different places collide, which the next
    // line refuses.
    const name = folder + basename(file).replace(/(\.worker|\.page)?\.ts$/, '');
    if (found[name]) throw new Error(`${file} and ${found[name]} would both become ${name}.js`);
    found[name] = file;
  }
  return found;
}

const common = {
  absWorkingDir: root,
  bundle: true,
  sourcemap: 'linked',
  target: 'esnext',
  logLevel: 'warning',
  legalComments: 'none',
  charset: 'utf8',
  loader: { '.svg': 'text', '.woff2': 'file', '.woff': 'empty', '.ttf': 'empty' },
};

/** The commit that the sources are, or "dev" when they are none. */
function sourceRevision() {
  // What git prints as an error is piped, not shown; a failure throws and ends as "dev" below.
  const git = (...parameters) => execFileSync('git', parameters, { cwd: root, encoding: 'utf8', stdio: 'pipe' }).trim();
  try {
    // The check for `.git` comes first because git would otherwise search the folders above and
    // could answer for another repository. `-uno` leaves out untracked files: only changes to
    // tracked ones make it "dev".
    const isCommit =
      existsSync(join(root, '.git')) && git('--no-optional-locks', 'status', '--porcelain', '-uno') === '';
    return isCommit ? git('rev-parse', 'HEAD') : 'dev';
  } catch {
    return 'dev';
  }
}

const buildFacts = {
  commit: sourceRevision(),
  packaged: process.env.VORN_BUILD_PACKAGED === '1',
  analyticsKey: process.env.VORN_BUILD_ANALYTICS_KEY?.trim() ?? '',
};

/** Packages with binaries are loaded from where npm put them. */
const withBinaries = ['@parcel/watcher', '@lydell/node-pty', 'esbuild'];

/**
 * `hostStart` and `hostWorkers` spread this object, which copies only its top level, so all three
 * share one `define`. What is added to that later reaches both builds; a new object in its place
 * would not. The banner supplies `require`, which ES modules lack, to bundled CommonJS code.
 */
const host = {
  ...common,
  platform: 'node',
  format: 'esm',
  splitting: true,
  external: withBinaries,
  define: { VORN_BUILD: JSON.stringify(buildFacts) },
  // Its main file requires its parts in a way that no bundle can follow.
  alias: { 'jsonc-parser': 'jsonc-parser/lib/esm/main.js' },
  outdir: join(staging, 'host'),
  banner: {
    js: "import { createRequire as hostRequire } from 'node:module'; const require = hostRequire(import.meta.url);",
  },
};
const hostStart = {
  ...host,
  entryPoints: { main: 'src/product/main/main.ts' },
  plugins: [
    keepStartTogether(join(root, 'src'), join(root, 'src/core/main/bootstrap/host.ts')),
    textsFromFiles('host'),
  ],
};
const hostWorkers = {
  ...host,
  entryPoints: entries('src/core/main/**/*.worker.ts', 'workers/'),
  plugins: [textsFromFiles('host')],
};
const modules = {
  ...common,
  platform: 'browser',
  format: 'esm',
  splitting: true,
  minify: true,
  keepNames: true,
  outdir: join(staging, 'page'),
};
/**
 * `preloadParts` reads the imports between the chunks from the metafile.
 */
const page = {
  ...modules,
  metafile: true,
  entryPoints: { workbench: 'src/product/renderer/main.ts' },
  plugins: [
    keepStartTogether(join(root, 'src'), join(root, 'src/core/renderer/bootstrap/start.ts')),
    textsFromFiles('page'),
    mendPackages(),
  ],
};
const pageWorkers = { ...modules, entryPoints: entries('src/core/renderer/**/*.worker.ts', 'workers/') };
/**
 * A script of this format holds all its code in one file and needs no module loading.
 */
const scripts = { ...common, platform: 'browser', format: 'iife', minify: true, keepNames: true };
const bridge = {
  ...scripts,
  outdir: join(staging, 'bridge'),
  entryPoints: { bridge: 'src/core/bridge/bridge.ts' },
  plugins: [bareChannelTable(join(root, 'src'))],
};
const shell = { ...scripts, outdir: join(staging, 'shell'), entryPoints: entries('src/shell/**/*.page.ts') };

/** Has the browser fetch every part of a script at once, not only when it has read the script. */
function preloadParts(document, script, { outputs }) {
  // The set is the result and also the guard against visiting a part twice, which ends cycles.
  // Parts behind a dynamic `import()` have another kind and are left out, so they still load only
  // when needed.
  const parts = new Set();
  const collect = (path) => {
    for (const { path: part, kind } of outputs[path].imports) {
      if (kind !== 'import-statement' || parts.has(part)) continue;
      parts.add(part);
      collect(part);
    }
  };
  collect(Object.keys(outputs).find((path) => basename(path) === script));
  // The bare file name is enough, as the chunks lie beside the document.
  const links = [...parts].map((part) => `<link rel="modulepreload" href="${basename(part)}" />`);
  const text = readFileSync(document, 'utf8');
  writeFileSync(document, text.replace('<script ', `${links.join('\n    ')}\n    <script `));
}

try {
  mkdirSync(staging, { recursive: true });
  // The host loads the shells' scripts only if they are what its own code says.
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const identity = publishShellIntegration(
    join(root, 'resources/shell-integration'),
    join(staging, 'shell-integration'),
    version,
  );
  // These three definitions have to be set before the builds below start, since esbuild writes
  // them into the host's code as constants.
  host.define.SHELL_INTEGRATION_BUILD = JSON.stringify(identity);
  host.define.PLUGIN_RUNTIME_BUILD = JSON.stringify(await buildRuntimeScripts(join(staging, 'runtime')));
  host.define.CONFIG_FILE_PUBLISHER_DIGEST = JSON.stringify(await buildConfigFilePublisher(staging));
  // `page` stands first because the destructuring takes the metafile from the first result.
  const [{ metafile }] = await Promise.all([page, pageWorkers, hostStart, hostWorkers, bridge, shell].map(build));
  // Brings `index.html` into the staging folder, where `preloadParts` rewrites it, so the copy has
  // to come before that.
  cpSync(join(root, 'resources/page'), join(staging, 'page'), { recursive: true });
  writeTexts(join(staging, 'page'));
  publishJsDebug({ appPath: root, built: staging });
  writeBuiltinDeployment(staging, []);
  preloadParts(join(staging, 'page/index.html'), 'workbench.js', metafile);
  // The old `dist` goes only now that every step has succeeded; a build that fails earlier leaves
  // it as it was.
  rmSync(target, { recursive: true, force: true });
  mkdirSync(dirname(target), { recursive: true });
  renameSync(staging, target);
} finally {
  // After a success the folder has been renamed and `force` passes over its absence; after a
  // failure this clears the half-built one.
  rmSync(staging, { recursive: true, force: true });
}
