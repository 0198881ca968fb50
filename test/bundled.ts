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

/** Runs once, before the first test. Bundles lie near the packages that they load. */
export default function setup({ provide }: TestProject): () => void {
  const parent = join(ROOT, 'node_modules/.cache');
  mkdirSync(parent, { recursive: true });
  const folder = mkdtempSync(join(parent, 'bundles-'));
  provide('bundles', folder);
  return () => rmSync(folder, { recursive: true, force: true });
}

/**
 * A script for a thread or a process of its own, in one piece as the application has it. From the sources Node would
 * read and strip all its modules at each start, which takes two to seven times the processor time.
 */
export function bundled(source: URL): URL {
  const path = fileURLToPath(source);
  const file = join(inject('bundles'), `${relative(ROOT, path).replaceAll(/[/\\]/g, '-')}.mjs`);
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
