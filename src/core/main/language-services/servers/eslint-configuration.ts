/**
 * An ESLint configuration is code that gets run. So the host finds it itself, only inside the
 * workspace root, and names it to the server; without one, validation stays off.
 */
import { dirname, join, resolve } from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { pathOfServerUri } from '../document-uri.ts';
import { readJsonRecord, realDirectory, realFile } from '../launch/existing-paths.ts';
import { MAX_PACKAGE_JSON_BYTES } from '../limits.ts';
import { memberOf } from '../member-of.ts';
import { workspaceFolderOf } from '../protocol/server-requests.ts';
import { directoriesUpTo } from '../routing.ts';
import { eslintIssue, type EslintIssue } from './eslint-issues.ts';
import { isSectionOf } from './server-settings.ts';

/** Both in ESLint's own order of precedence. */
const FLAT_CONFIG_NAMES = ['js', 'mjs', 'cjs', 'ts', 'mts', 'cts'].map((extension) => `eslint.config.${extension}`);
const LEGACY_CONFIG_NAMES = ['.js', '.cjs', '.yaml', '.yml', '.json', ''].map((extension) => `.eslintrc${extension}`);

type EslintConfig =
  | { readonly kind: 'flat' | 'legacy-file'; readonly filePath: string }
  | { readonly kind: 'package'; readonly eslintConfig: Record<string, unknown> };

export interface EslintAnswer {
  readonly settings: Readonly<Record<string, unknown>>;
  /** Why validation is off. */
  readonly issue?: EslintIssue;
}

/** The complete settings for one configuration item, or null for an item that is not ESLint's. */
export function eslintWorkspaceConfiguration(workspaceRoot: string, item: unknown): EslintAnswer | null {
  if (!isSectionOf('eslint', memberOf(item, 'section'))) return null;
  const root = realDirectory(workspaceRoot);
  if (root === null) {
    const given = resolve(workspaceRoot);
    return { settings: disabledSettings(given), issue: eslintIssue('VORN_LSP_ESLINT_CONFIG_INVALID', given) };
  }
  const scope = scopeOf(memberOf(item, 'scopeUri'), root);
  const found = scope === null ? eslintIssue('VORN_LSP_ESLINT_CONFIG_OUTSIDE_ROOT') : discoverConfig(root, scope);
  if ('code' in found) return { settings: disabledSettings(root), issue: found };
  // At the top level: inside `experimental` it makes the server load an entry that ESLint 10 no longer has.
  const useFlatConfig = found.kind === 'flat';
  return { settings: { ...disabledSettings(root), validate: 'on', useFlatConfig, options: optionsOf(found) } };
}

function scopeOf(scopeUri: unknown, root: string): string | null {
  if (scopeUri == null) return root;
  const named = pathOfServerUri(scopeUri);
  const scope = named === null ? null : realPathOrParent(named);
  return scope !== null && isInsideFsPath(scope, root) ? scope : null;
}

function optionsOf(config: EslintConfig): object {
  if (config.kind === 'package') return { overrideConfig: config.eslintConfig, useEslintrc: false };
  return { overrideConfigFile: config.filePath, ...(config.kind === 'legacy-file' && { useEslintrc: false }) };
}

/** The nearest directory decides; within it flat files come first, then legacy ones, then "package.json". */
function discoverConfig(root: string, scope: string): EslintConfig | EslintIssue {
  for (const directory of directoriesUpTo(realDirectory(scope) ?? dirname(scope), root)) {
    for (const name of [...FLAT_CONFIG_NAMES, ...LEGACY_CONFIG_NAMES]) {
      const filePath = existingConfig(root, join(directory, name));
      if (typeof filePath === 'string')
        return { kind: FLAT_CONFIG_NAMES.includes(name) ? 'flat' : 'legacy-file', filePath };
      if (filePath !== null) return filePath;
    }
    const inPackage = packageConfig(root, join(directory, 'package.json'));
    if (inPackage !== null) return inPackage;
  }
  return eslintIssue('VORN_LSP_ESLINT_CONFIG_MISSING', scope);
}

function existingConfig(root: string, candidate: string): string | EslintIssue | null {
  const real = realFile(candidate);
  if (real === null || isInsideFsPath(real, root)) return real;
  return eslintIssue('VORN_LSP_ESLINT_CONFIG_OUTSIDE_ROOT', candidate);
}

function packageConfig(root: string, candidate: string): EslintConfig | EslintIssue | null {
  const real = existingConfig(root, candidate);
  if (typeof real !== 'string') return real;
  const manifest = readJsonRecord(real, MAX_PACKAGE_JSON_BYTES);
  const eslintConfig = manifest?.['eslintConfig'];
  if (manifest !== null && eslintConfig === undefined) return null;
  if (!isPlainRecord(eslintConfig)) return eslintIssue('VORN_LSP_ESLINT_CONFIG_INVALID', candidate);
  return { kind: 'package', eslintConfig };
}

function disabledSettings(root: string): Record<string, unknown> {
  return {
    validate: 'off',
    // No package manager has this name, so the server looks in no global folder.
    packageManager: 'vorn-project-only',
    useESLintClass: true,
    useRealpaths: true,
    experimental: { useFlatConfig: false },
    codeAction: {
      disableRuleComment: { enable: true, location: 'separateLine', commentStyle: 'line' },
      showDocumentation: { enable: true },
    },
    codeActionOnSave: { mode: 'all', rules: [] },
    format: false,
    quiet: false,
    onIgnoredFiles: 'off',
    options: {},
    rulesCustomizations: [],
    run: 'onType',
    problems: { shortenToSingleLine: false },
    nodePath: join(root, 'node_modules'),
    workspaceFolder: workspaceFolderOf(root),
    workingDirectory: { directory: root, '!cwd': false },
  };
}
