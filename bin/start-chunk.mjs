import { relative } from 'node:path';

const NAMESPACE = 'on-demand';

/**
 * The bundler puts two modules into one file only when the same entry points reach both, and each `import()` is an
 * entry point: every feature that loads on demand would cut what a window needs at its start into more files. So each
 * of our own is made to reach all of the start, which has run by then anyway.
 */
export function keepStartTogether(sources, start) {
  const isOurs = (path) => path.startsWith(sources) && path.endsWith('.ts');
  return {
    name: 'keep-start-together',
    setup(build) {
      build.onResolve({ filter: /^[.#].*\.ts$/ }, async ({ path, kind, importer, resolveDir }) => {
        if (kind !== 'dynamic-import' || !isOurs(importer)) return undefined;
        const found = await build.resolve(path, { kind: 'import-statement', importer, resolveDir });
        return isOurs(found.path) ? { path: relative(sources, found.path), namespace: NAMESPACE } : undefined;
      });
      build.onLoad({ filter: /./, namespace: NAMESPACE }, ({ path }) => ({
        contents: `import ${JSON.stringify(start)}; export * from ${JSON.stringify(`./${path}`)};`,
        resolveDir: sources,
      }));
    },
  };
}
