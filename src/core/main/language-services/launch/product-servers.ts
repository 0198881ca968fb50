/** The servers that the product knows how to get. Paths lie below the application's "node_modules". */
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import {
  CSS_LANGUAGE_SERVER_ID,
  DEFAULT_LANGUAGE_SERVERS,
  ESLINT_LANGUAGE_SERVER_ID,
  GO_LANGUAGE_SERVER_ID,
  HTML_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  PYRIGHT_LANGUAGE_SERVER_ID,
  TYPESCRIPT_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';

/** The last TypeScript that has a "tsserver.js"; it serves projects of later versions too. */
export const TYPESCRIPT_SDK_ENTRY = 'typescript-lsp-sdk/lib/tsserver.js';

export const ESLINT_SERVER_PACKAGE = 'vscode-langservers-extracted';
export const ESLINT_SERVER_ENTRY = `bin/${ESLINT_LANGUAGE_SERVER_ID}`;
export const MANAGED_ESLINT_SERVER_VERSION = '4.10.0';

export interface CataloguedServer {
  readonly command: string;
  readonly args: readonly string[];
  readonly typescriptSdkEntry?: string;
}

export const MANAGED_SERVER_CATALOG: ReadonlyMap<string, CataloguedServer> = new Map(
  DEFAULT_LANGUAGE_SERVERS.map(({ id, command, args }) => [
    id,
    { command, args, ...(id === TYPESCRIPT_LANGUAGE_SERVER_ID && { typescriptSdkEntry: TYPESCRIPT_SDK_ENTRY }) },
  ]),
);

export const DEV_SERVER_ENTRIES: ReadonlyMap<string, string> = new Map([
  [TYPESCRIPT_LANGUAGE_SERVER_ID, 'typescript-language-server/lib/cli.mjs'],
  ...[JSON_LANGUAGE_SERVER_ID, CSS_LANGUAGE_SERVER_ID, HTML_LANGUAGE_SERVER_ID, ESLINT_LANGUAGE_SERVER_ID].map(
    (id) => [id, `${ESLINT_SERVER_PACKAGE}/bin/${id}`] as const,
  ),
  [MARKDOWN_LANGUAGE_SERVER_ID, 'vscode-markdown-languageserver/dist/node/workerMain.js'],
  [YAML_LANGUAGE_SERVER_ID, 'yaml-language-server/bin/yaml-language-server'],
  [PYRIGHT_LANGUAGE_SERVER_ID, 'pyright/langserver.index.js'],
]);

/** They take only data from a project, and are told to load none of its code. */
const WITHOUT_PROJECT_CODE: ReadonlySet<string> = new Set([
  TYPESCRIPT_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  CSS_LANGUAGE_SERVER_ID,
  HTML_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
  PYRIGHT_LANGUAGE_SERVER_ID,
  GO_LANGUAGE_SERVER_ID,
]);

/** A linter's rules, a build's scripts, or nobody knows what: such a server waits for the person's permission. */
export function runsProjectCode(config: LanguageServerConfig): boolean {
  return !isProductLanguageServerConfig(config) || !WITHOUT_PROJECT_CODE.has(config.id);
}

/** Whoever names another command means that one, and gets no copy of the product's in its place. */
export function isProductLanguageServerConfig({ id, command, languages }: LanguageServerConfig): boolean {
  return languages === undefined && MANAGED_SERVER_CATALOG.get(id)?.command === command;
}
