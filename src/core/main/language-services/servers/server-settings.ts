/** What the product's own servers must be told before they work well. */
import { join } from 'node:path';
import type { LanguageServerConfig } from '#core/shared/lsp/capabilities.ts';
import {
  ESLINT_LANGUAGE_SERVER_ID,
  GO_LANGUAGE_SERVER_ID,
  HTML_LANGUAGE_SERVER_ID,
  JAVA_LANGUAGE_SERVER_ID,
  JSON_LANGUAGE_SERVER_ID,
  MARKDOWN_LANGUAGE_SERVER_ID,
  PYRIGHT_LANGUAGE_SERVER_ID,
  TYPESCRIPT_LANGUAGE_SERVER_ID,
  YAML_LANGUAGE_SERVER_ID,
} from '#core/shared/lsp/default-servers.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { LanguageServerLaunch, ProjectPythonExecutable } from '../contract.ts';
import { lspError } from '../errors.ts';
import { realFile } from '../launch/existing-paths.ts';
import { RESOURCE_MISSING } from '../launch/manifest.ts';
import { TYPESCRIPT_SDK_ENTRY } from '../launch/product-servers.ts';
import {
  JSON_SCHEMA_ASSOCIATIONS,
  SCHEMA_STORE_CATALOG_URL,
  yamlSchemaStoreAssociations,
  type SchemaContent,
} from './schemas.ts';

/** The server's own downloads are off: schemas come through the host. */
const YAML_SETTINGS = {
  validate: true,
  hover: true,
  completion: true,
  format: { enable: true },
  schemas: {},
  customTags: [],
  schemaStore: { enable: false },
  kubernetesCRDStore: { enable: false },
};

/** The server reads every branch of this tree without looking whether it is there. */
export function markdownServerSettings(): object {
  const warning = { enabled: 'warning' };
  return {
    markdown: {
      server: { log: 'off' },
      preferredMdPathExtensionStyle: 'auto',
      suggest: { paths: { enabled: true, includeWorkspaceHeaderCompletions: 'onDoubleHash' } },
      occurrencesHighlight: { enabled: true },
      validate: {
        enabled: true,
        referenceLinks: warning,
        fragmentLinks: warning,
        fileLinks: { ...warning, markdownFragmentLinks: 'inherit' },
        ignoredLinks: [],
        unusedLinkDefinitions: { enabled: 'hint' },
        duplicateLinkDefinitions: warning,
      },
    },
  };
}

/** What a server only registers later, once it has read the settings above. */
export function impliedCapabilities({ id }: LanguageServerConfig): object {
  if (id === MARKDOWN_LANGUAGE_SERVER_ID) return { completionProvider: {}, documentHighlightProvider: true };
  return {};
}

export function initializationOptionsFor(
  config: LanguageServerConfig,
  launch: LanguageServerLaunch,
  appPath: string,
): object {
  switch (config.id) {
    case JAVA_LANGUAGE_SERVER_ID:
      return launch.initializationOptions ?? {};
    case JSON_LANGUAGE_SERVER_ID:
      return { provideFormatter: true, handledSchemaProtocols: ['file'] };
    case MARKDOWN_LANGUAGE_SERVER_ID:
      return { markdownFileExtensions: config.extensions.map((extension) => extension.toLowerCase()) };
    case TYPESCRIPT_LANGUAGE_SERVER_ID: {
      // It is run, so it comes from the application, never from the directory in which that was started.
      const path = launch.typescriptSdkPath ?? join(appPath, 'node_modules', TYPESCRIPT_SDK_ENTRY);
      // Without one it would run the project's.
      if (realFile(path) === null)
        throw lspError(RESOURCE_MISSING, 'lspErrors.resourceMissing', { id: config.id, label: 'typescriptSdk', path });
      // While a project loads, a second process would answer from the one file alone: with wrong counts and places.
      const tsserver = { useSyntaxServer: 'never', [launch.mayRunProjectCode ? 'fallbackPath' : 'path']: path };
      // Otherwise opening a script makes the server install packages from the network, unasked.
      return { disableAutomaticTypingAcquisition: true, tsserver };
    }
    default:
      return {};
  }
}

/** The files of which a server wants to hear without ever saying so; nothing for one that says it by itself. */
export function watchedPatternsFor({ id, extensions }: LanguageServerConfig): readonly string[] | undefined {
  switch (id) {
    case TYPESCRIPT_LANGUAGE_SERVER_ID:
    case HTML_LANGUAGE_SERVER_ID:
      return [];
    case JSON_LANGUAGE_SERVER_ID:
    case YAML_LANGUAGE_SERVER_ID:
      return ['**/*.{json,jsonc,json5,yaml,yml}'];
    case MARKDOWN_LANGUAGE_SERVER_ID:
      return extensions.map((extension) => `**/*.${extension}`);
    case ESLINT_LANGUAGE_SERVER_ID:
      return ['**/eslint.config.*', '**/.eslintrc*', '**/.eslintignore', '**/package.json'];
    default:
      return undefined;
  }
}

/** Whether a configuration item asks for everything, for the named section, or for a part of it. */
export function isSectionOf(name: string, section: unknown): boolean {
  return !section || section === name || (typeof section === 'string' && section.startsWith(`${name}.`));
}

/** The value of one configuration item of any server but ESLint's; null when there is none. */
export function languageServerWorkspaceConfiguration(
  serverId: string,
  section: unknown,
  workspaceRoot: string,
  projectPythonExecutable?: ProjectPythonExecutable,
): object | null {
  if (serverId === YAML_LANGUAGE_SERVER_ID && section === 'yaml') return structuredClone(YAML_SETTINGS);
  if (serverId === GO_LANGUAGE_SERVER_ID && section === 'gopls') return { hints: { parameterNames: true } };
  if (serverId === HTML_LANGUAGE_SERVER_ID && section === 'js/ts')
    return { implicitProjectConfig: { strictNullChecks: true, experimentalDecorators: false } };
  if (serverId !== PYRIGHT_LANGUAGE_SERVER_ID || !isSectionOf('python', section)) return null;
  const pythonPath = projectPythonExecutable?.(workspaceRoot);
  return pythonPath ? { pythonPath } : null;
}

/** The first notifications after "initialized". The download of the schema catalogue delays nothing. */
export function sendInitialTraffic(
  { id }: LanguageServerConfig,
  schemaContent: SchemaContent | undefined,
  notify: (method: string, params: unknown) => void,
  onCatalogFailure: (message: string) => void,
): void {
  if (id === JSON_LANGUAGE_SERVER_ID) notify('json/schemaAssociations', [JSON_SCHEMA_ASSOCIATIONS]);
  if (id === MARKDOWN_LANGUAGE_SERVER_ID)
    notify('workspace/didChangeConfiguration', { settings: markdownServerSettings() });
  if (id !== YAML_LANGUAGE_SERVER_ID) return;
  notify('yaml/registerContentRequest', null);
  schemaContent?.(SCHEMA_STORE_CATALOG_URL)
    .then((catalogue) => notify('json/schemaAssociations', [yamlSchemaStoreAssociations(catalogue)]))
    .catch((error: unknown) => onCatalogFailure(failureText(error)));
}
