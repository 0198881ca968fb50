/** ESLint's own signals of a broken set-up, as issues with a code and words for the person. */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { pathOfServerUri } from '../document-uri.ts';
import { MAX_ESLINT_LOG_CHARS } from '../limits.ts';
import { memberOf } from '../member-of.ts';

/**
 * Maps what the ESLint server reports to one issue shape: a stable code, translated words and
 * sometimes a file. Requests, notifications and log text each have their own translator, which
 * returns null when the input signals no known trouble. They all end in `eslintIssue`, which the
 * configuration lookup also calls directly. Paths that come from the server pass through
 * `fileInside` first, so an issue drops a file outside the root but is still reported.
 */
const MESSAGE_KEYS = {
  VORN_LSP_ESLINT_CONFIG_INVALID: 'lspErrors.eslintConfigInvalid',
  VORN_LSP_ESLINT_CONFIG_MISSING: 'lspErrors.eslintConfigMissing',
  VORN_LSP_ESLINT_CONFIG_OUTSIDE_ROOT: 'lspErrors.eslintConfigOutsideRoot',
  VORN_LSP_ESLINT_LIBRARY_MISSING: 'lspErrors.eslintLibraryMissing',
  VORN_LSP_ESLINT_PLUGIN_EXIT: 'lspErrors.eslintPluginExit',
  VORN_LSP_ESLINT_PLUGIN_MISSING: 'lspErrors.eslintPluginMissing',
  VORN_LSP_ESLINT_PROBE_FAILED: 'lspErrors.eslintProbeFailed',
  VORN_LSP_ESLINT_VALIDATION_FAILED: 'lspErrors.eslintValidationFailed',
} as const satisfies Record<string, MessageKey>;

export type EslintIssueCode = keyof typeof MESSAGE_KEYS;

export interface EslintIssue {
  readonly code: EslintIssueCode;
  readonly detail: string;
  readonly filePath?: string;
}

/** With the member of its parameters that names the document. */
const REQUEST_ISSUES = new Map<string, readonly [EslintIssueCode, string]>([
  ['eslint/noLibrary', ['VORN_LSP_ESLINT_LIBRARY_MISSING', 'source']],
  ['eslint/noConfig', ['VORN_LSP_ESLINT_CONFIG_MISSING', 'document']],
  ['eslint/probeFailed', ['VORN_LSP_ESLINT_PROBE_FAILED', 'textDocument']],
]);

const STATUS_ERROR = 3;

/** The first that matches counts. */
const LOG_ISSUES: readonly (readonly [RegExp, EslintIssueCode])[] = [
  [/Failed to load plugin|Cannot find (?:module|package).*eslint-plugin/i, 'VORN_LSP_ESLINT_PLUGIN_MISSING'],
  [/No ESLint configuration found|Could not find config file|eslint\/noConfig/i, 'VORN_LSP_ESLINT_CONFIG_MISSING'],
  [
    /Cannot read config file|Failed to load config|Configuration for rule|Error while loading rule|eslint\.config/i,
    'VORN_LSP_ESLINT_CONFIG_INVALID',
  ],
  [
    /Failed to load eslint library|doesn't export (?:an ESLint|neither a CLIEngine)/i,
    'VORN_LSP_ESLINT_LIBRARY_MISSING',
  ],
];

/**
 * The words are translated when the issue is made, so they keep the language of that moment. An
 * undefined path leaves the `filePath` key out altogether instead of storing undefined. The path
 * is taken as given, so a caller that has it from the server must filter it beforehand.
 */
export function eslintIssue(code: EslintIssueCode, filePath?: string): EslintIssue {
  return { code, detail: t(MESSAGE_KEYS[code]), ...(filePath !== undefined && { filePath }) };
}

export function eslintIssueForRequest(method: string, params: unknown, root: string): EslintIssue | null {
  const known = REQUEST_ISSUES.get(method);
  return known ? eslintIssue(known[0], fileInside(memberOf(params, known[1], 'uri'), root)) : null;
}

export function eslintIssueForNotification(method: string, params: unknown, root: string): EslintIssue | null {
  if (method === 'eslint/exitCalled') return eslintIssue('VORN_LSP_ESLINT_PLUGIN_EXIT');
  if (method !== 'eslint/status' || memberOf(params, 'state') !== STATUS_ERROR) return null;
  return eslintIssue('VORN_LSP_ESLINT_VALIDATION_FAILED', fileInside(memberOf(params, 'uri'), root));
}

export function eslintIssueForLog(text: string): EslintIssue | null {
  const line = text.slice(0, MAX_ESLINT_LOG_CHARS).replaceAll(/[\0-\x1f\x7f]/g, ' ');
  const code = LOG_ISSUES.find(([pattern]) => pattern.test(line))?.[1];
  return code ? eslintIssue(code) : null;
}

/**
 * Both a URI that yields no path and a path outside the root give undefined, which `eslintIssue`
 * turns into an absent key.
 */
function fileInside(uri: unknown, root: string): string | undefined {
  const filePath = pathOfServerUri(uri);
  return filePath !== null && isInsideFsPath(filePath, root) ? filePath : undefined;
}
