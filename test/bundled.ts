import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { type BuildOptions, buildSync } from 'esbuild';
import { inject } from 'vitest';
import type { TestProject } from 'vitest/node';

const ROOT = fileURLToPath(new URL('..', import.meta.url));

export const BUNDLED_FOR_NODE = {
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'esnext',
  mainFields: ['module', 'main'],
  external: ['@parcel/watcher', '@lydell/node-pty', 'esbuild'],
  banner: {
    js: "import { createRequire as bundleRequire } from 'node:module'; const require = bundleRequire(import.meta.url);",
  },
  logLevel: 'warning',
} satisfies BuildOptions;

declare module 'vitest' {
  interface ProvidedContext {
    /** Where the bundles of this run lie. */
    bundles: string;
  }
}

/** Runs once, before the first test. */
export default function setup({ provide }: TestProject): () => void {
  const folder = makeBundlesFolder();
  provide('bundles', folder);
  return () => rmSync(folder, { recursive: true, force: true });
}

/** Bundles lie near the packages that they load. */
function makeBundlesFolder(): string {
  const parent = join(ROOT, 'node_modules/.cache');
  mkdirSync(parent, { recursive: true });
  return mkdtempSync(join(parent, 'bundles-'));
}

/** Of a measurement, which runs without a test runner. */
let ownFolder: string | undefined;
function bundlesFolder(): string {
  if (process.env['VITEST'] !== undefined) return inject('bundles');
  if (ownFolder === undefined) {
    const folder = makeBundlesFolder();
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    ownFolder = folder;
  }
  return ownFolder;
}

/**
 * A script for a thread or a process of its own, in one piece as the application has it. From the sources Node would
 * read and strip all its modules at each start, which takes two to seven times the processor time.
 */
export function bundled(source: URL): URL {
  const path = fileURLToPath(source);
  const file = join(bundlesFolder(), `${relative(ROOT, path).replaceAll(/[/\\]/g, '-')}.mjs`);
  if (!existsSync(file)) {
    // Another test may be at it too.
    const own = `${file}.${randomUUID()}.mjs`;
    buildSync({
      ...BUNDLED_FOR_NODE,
      entryPoints: [path],
      outfile: own,
      sourcemap: 'inline',
    });
    renameSync(own, file);
  }
  return pathToFileURL(file);
}
