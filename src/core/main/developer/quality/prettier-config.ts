/*
 * Decides whether a document can be formatted and which configuration file governs it. Both
 * questions start from the real path of the workspace root, and without one neither gets further.
 * The search climbs from the document's folder up to the root and stops at the first file that
 * counts, so a nearer folder beats a farther one whatever its file is called.
 */
import path from 'node:path';
import type { FormatApplicability } from '#contracts/shared/developer/quality.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { MAX_CONFIG_WALK_DEPTH, PACKAGE_JSON_LIMIT } from './limits.ts';
import { existingRealDirectory, existingRealFile, readManifest } from './project-files.ts';

const SCRIPT_EXTENSIONS = ['js', 'ts', 'mjs', 'mts', 'cjs', 'cts'];

/** In the order in which Prettier itself prefers them. */
const CONFIG_FILE_NAMES = [
  'package.json',
  '.prettierrc',
  ...['json', 'yaml', 'yml', 'json5'].map((extension) => `.prettierrc.${extension}`),
  ...SCRIPT_EXTENSIONS.flatMap((extension) => [`.prettierrc.${extension}`, `prettier.config.${extension}`]),
  '.prettierrc.toml',
];

const SUPPORTED_EXTENSIONS: ReadonlySet<string> = new Set(
  [
    ...SCRIPT_EXTENSIONS,
    ...'jsx tsx json jsonc json5 css scss less html htm vue md markdown mdx yaml yml graphql gql'.split(' '),
  ].map((extension) => `.${extension}`),
);

/** The real root, when Prettier knows the file's type and the file lies inside; else null. */
export function formattableRoot(workspaceRoot: string, filePath: string): string | null {
  const root = existingRealDirectory(workspaceRoot);
  // `x.JS` gives `.js` and is known. A name without an extension, which for `extname` includes
  // `.prettierrc`, gives nothing that the set holds.
  const isKnown = SUPPORTED_EXTENSIONS.has(path.extname(filePath).toLowerCase());
  return root !== null && isKnown && isInsideFsPath(filePath, root) ? root : null;
}

export function prettierApplicability(workspaceRoot: string, filePath: string): FormatApplicability {
  if (formattableRoot(workspaceRoot, filePath) === null) return 'inapplicable';
  // A `fallback` document is still formatted: the run then gets `--no-config`.
  return findPrettierConfig(workspaceRoot, filePath) === null ? 'fallback' : 'applicable';
}

/** The real path of the nearest configuration. None outside the root counts: a configuration may be a script. */
export function findPrettierConfig(workspaceRoot: string, filePath: string): string | null {
  const root = existingRealDirectory(workspaceRoot);
  let folder = path.dirname(path.resolve(filePath));
  // For `a/b/x.js` the folders are `a/b`, `a` and the root itself. The depth bound also ends the
  // climb at the top of a disk, where `dirname` returns the same folder again.
  for (let depth = 0; root !== null && depth < MAX_CONFIG_WALK_DEPTH && isInsideFsPath(folder, root); depth += 1) {
    for (const name of CONFIG_FILE_NAMES) {
      const file = existingRealFile(path.join(folder, name), root);
      // A package.json that declares nothing doesn't end the search: the other names in the same
      // folder come next.
      if (file !== null && (name !== 'package.json' || packageJsonDeclaresPrettier(file))) return file;
    }
    folder = path.dirname(folder);
  }
  return null;
}

function packageJsonDeclaresPrettier(file: string): boolean {
  // An unreadable manifest arrives as `{}` and so declares nothing, as does `prettier: null`. Any
  // other value counts, even `false`.
  return (readManifest(file, PACKAGE_JSON_LIMIT)['prettier'] ?? null) !== null;
}
