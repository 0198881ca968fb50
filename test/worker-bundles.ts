import { basename, join } from 'node:path';
import { build } from 'esbuild';
import type { Plugin } from 'vite';

const PARTS = '/worker-parts/';

/**
 * Gives page tests the workers' scripts in few pieces, as the application has them. Vite would serve each module by
 * itself, again for every worker that starts: seconds for one that draws a document.
 */
export function workerBundles(): Plugin {
  const parts = new Map<string, Uint8Array>();
  const entries = new Map<string, Promise<Uint8Array>>();

  async function bundle(file: string): Promise<Uint8Array> {
    const { outputFiles } = await build({
      entryPoints: { entry: file },
      bundle: true,
      splitting: true,
      minify: true,
      keepNames: true,
      write: false,
      outdir: PARTS,
      publicPath: PARTS,
      format: 'esm',
      target: 'esnext',
      logLevel: 'warning',
    });
    const isEntry = ({ path }: { readonly path: string }): boolean => basename(path) === 'entry.js';
    for (const file of outputFiles) if (!isEntry(file)) parts.set(PARTS + basename(file.path), file.contents);
    return outputFiles.find(isEntry)!.contents;
  }

  return {
    name: 'worker-bundles',
    configureServer({ config, middlewares, watcher }) {
      watcher.on('all', () => entries.clear());
      middlewares.use((request, response, next) => {
        const { pathname } = new URL(request.url ?? '/', 'http://localhost');
        const send = (script: Uint8Array): void => {
          response.setHeader('Content-Type', 'text/javascript');
          // Workers of one page share what the browser has kept.
          response.setHeader('Cache-Control', 'max-age=3600');
          response.end(script);
        };
        const part = parts.get(pathname);
        if (part) return send(part);
        if (request.headers['sec-fetch-dest'] !== 'worker' || !pathname.endsWith('.worker.ts')) return next();
        const file = join(config.root, pathname);
        if (!entries.has(file)) entries.set(file, bundle(file));
        entries.get(file)!.then(send, next);
      });
    },
  };
}
