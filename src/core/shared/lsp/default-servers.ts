import type { ConfiguredLanguageServer } from '#contracts/shared/settings/snapshot.ts';
import { LANGUAGE_SERVER_CAPABILITIES } from './capabilities.ts';

export const TYPESCRIPT_LANGUAGE_SERVER_ID = 'typescript-language-server';
export const JSON_LANGUAGE_SERVER_ID = 'vscode-json-language-server';
export const CSS_LANGUAGE_SERVER_ID = 'vscode-css-language-server';
export const HTML_LANGUAGE_SERVER_ID = 'vscode-html-language-server';
export const ESLINT_LANGUAGE_SERVER_ID = 'vscode-eslint-language-server';
export const MARKDOWN_LANGUAGE_SERVER_ID = 'vscode-markdown-language-server';
export const YAML_LANGUAGE_SERVER_ID = 'yaml-language-server';
export const PYRIGHT_LANGUAGE_SERVER_ID = 'pyright-langserver';
export const RUFF_LANGUAGE_SERVER_ID = 'ruff';
/** The two that take their interpreter from the developer environment, and restart when it changes. */
export const PYTHON_ANALYSIS_SERVER_ID = PYRIGHT_LANGUAGE_SERVER_ID;
export const PYTHON_QUALITY_SERVER_ID = RUFF_LANGUAGE_SERVER_ID;
export const GO_LANGUAGE_SERVER_ID = 'gopls';
export const JAVA_LANGUAGE_SERVER_ID = 'jdtls';

const SCRIPT_EXTENSIONS = ['ts', 'tsx', 'mts', 'cts', 'js', 'jsx', 'mjs', 'cjs'];

/** For servers that can't format: they leave it to whoever can. */
const WITHOUT_FORMAT = LANGUAGE_SERVER_CAPABILITIES.filter((name) => name !== 'format' && name !== 'lint');

function server(
  id: string,
  extensions: readonly string[],
  rest: Partial<ConfiguredLanguageServer> = {},
): ConfiguredLanguageServer {
  return { id, command: id, args: ['--stdio'], extensions, enabled: true, ...rest };
}

/**
 * The first enabled owner of a capability wins, so the order counts. ESLint and Ruff are off: they
 * run a project's own code, which merely opening a repository must not bring about.
 */
export const DEFAULT_LANGUAGE_SERVERS: readonly ConfiguredLanguageServer[] = [
  server(TYPESCRIPT_LANGUAGE_SERVER_ID, SCRIPT_EXTENSIONS),
  server(ESLINT_LANGUAGE_SERVER_ID, SCRIPT_EXTENSIONS, { enabled: false, capabilities: ['lint', 'code-actions'] }),
  server(JSON_LANGUAGE_SERVER_ID, ['json', 'jsonc']),
  server(CSS_LANGUAGE_SERVER_ID, ['css', 'scss', 'less'], { capabilities: WITHOUT_FORMAT }),
  server(HTML_LANGUAGE_SERVER_ID, ['html', 'htm'], { capabilities: WITHOUT_FORMAT }),
  server(MARKDOWN_LANGUAGE_SERVER_ID, ['md', 'markdown'], { capabilities: WITHOUT_FORMAT }),
  server(YAML_LANGUAGE_SERVER_ID, ['yaml', 'yml']),
  server(RUFF_LANGUAGE_SERVER_ID, ['py', 'pyi'], {
    args: ['server'],
    enabled: false,
    capabilities: ['lint', 'format', 'code-actions', 'organize-imports'],
  }),
  server(PYRIGHT_LANGUAGE_SERVER_ID, ['py', 'pyi'], { capabilities: WITHOUT_FORMAT }),
  server(GO_LANGUAGE_SERVER_ID, ['go'], { args: [] }),
  server(JAVA_LANGUAGE_SERVER_ID, ['java'], { args: [] }),
];
