import { readFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { BuildOptions, Plugin } from 'esbuild';

const pathFromRoot = (root: string, file: string): string => `/${relative(root, file).replaceAll('\\', '/')}`;

/**
 * One script that holds many test files, and evaluates nothing before one of them is asked for. `own` answers, as code,
 * what `import.meta` says in a source: in the script it would tell of that.
 */
export function testScript(
  root: string,
  files: readonly string[],
  own: (path: string) => Readonly<Partial<Record<'url' | 'filename' | 'dirname', string>>>,
): Required<Pick<BuildOptions, 'stdin' | 'define' | 'plugins'>> {
  const rows = files.map(
    (file) => `${JSON.stringify(pathFromRoot(root, join(root, file)))}: () => import(${JSON.stringify(`./${file}`)}),`,
  );
  const asInFiles: Plugin = {
    name: 'as-in-files',
    setup(building) {
      building.onResolve({ filter: /^vitest(\/browser)?$/ }, ({ path }) => ({ path, namespace: 'given' }));
      building.onLoad({ filter: /.*/, namespace: 'given' }, ({ path }) => ({
        contents: `module.exports = globalThis.given[${JSON.stringify(path)}];`,
      }));
      building.onLoad({ filter: /[/\\](?:src|test|bin)[/\\].*\.(?:ts|mjs)$/ }, async ({ path }) => {
        const code = await readFile(path, 'utf8');
        if (!code.includes('import.meta.')) return undefined;
        const facts = Object.entries(own(path)).map(([name, value]) => `const own_${name} = ${value};`);
        return { contents: facts.join('') + code, loader: path.endsWith('.ts') ? 'ts' : 'js' };
      });
    },
  };
  return {
    stdin: { contents: `export const tests = {\n${rows.join('\n')}\n};`, resolveDir: root },
    define: Object.fromEntries(['url', 'filename', 'dirname'].map((name) => [`import.meta.${name}`, `own_${name}`])),
    plugins: [asInFiles],
  };
}

/** What stands in the place of a test's source. Each runner has the packages `given` of its own, and hands them over. */
export function testFrom(address: string, root: string, file: string, given: readonly string[]): string {
  const imports = given.map((name, index) => `import * as given${index} from '${name}';`);
  return `${imports.join('\n')}
globalThis.given = { ${given.map((name, index) => `'${name}': given${index}`).join(', ')} };
const { tests } = await import(/* @vite-ignore */ ${JSON.stringify(address)});
await tests[${JSON.stringify(pathFromRoot(root, file))}]();`;
}
