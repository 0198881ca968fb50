/** Which servers serve a document, which of them answers, and in which workspace root. */
import { existsSync } from 'node:fs';
import { dirname, isAbsolute, join, parse } from 'node:path';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { LspMethod, LspRoute } from '#contracts/shared/lsp/methods.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import {
  capabilityForMethod,
  languageServerForPathCapability,
  languageServerOwnsCapability,
  languageServersForPath,
  type LanguageServerCapability,
  type LanguageServerConfig,
} from '#core/shared/lsp/capabilities.ts';
import { GO_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { extensionOf } from '#core/shared/lsp/language-ids.ts';
import { isInsideFsPath } from '../platform/paths/comparable-path.ts';

type NamedDocument = Pick<LspDocument, 'filePath' | 'languageId'>;

/** The enabled servers that list the document's extension or declare its language; there may be none. */
export function servingConfigs(
  configs: readonly LanguageServerConfig[],
  { filePath, languageId }: NamedDocument,
): LanguageServerConfig[] {
  const language = languageId.trim().toLowerCase();
  const byExtension = languageServersForPath(configs, filePath);
  const declares = ({ enabled, languages = [] }: LanguageServerConfig): boolean =>
    enabled && languages.some((declared) => declared.toLowerCase() === language);
  return configs.filter((config) => byExtension.includes(config) || declares(config));
}

/** As `servingConfigs`, but a document without a server is a failure. */
export function configsForDocument(
  configs: readonly LanguageServerConfig[],
  document: NamedDocument,
): LanguageServerConfig[] {
  if (!isAbsolute(document.filePath)) throw new Error('Language server requires an absolute file path');
  if (document.languageId.trim() === '') throw new Error('Language server requires a language id');
  const serving = servingConfigs(configs, document);
  if (serving.length > 0) return serving;
  throw new Error(t('lspErrors.extensionUnconfigured', { extension: extensionOf(document.filePath) || '?' }));
}

export function serverForMethod(
  serving: readonly LanguageServerConfig[],
  method: LspMethod,
  route?: LspRoute,
): LanguageServerConfig {
  const capability = capabilityForMethod(method, route);
  const owner = serving.find((config) => languageServerOwnsCapability(config, capability));
  if (owner === undefined) throw new Error(`No language-server provider owns ${method}`);
  return owner;
}

export function ownsDiagnosticCapability(
  configs: readonly LanguageServerConfig[],
  config: LanguageServerConfig,
  filePath: string,
  capability: LanguageServerCapability,
): boolean {
  return languageServerForPathCapability(configs, filePath, capability)?.id === config.id;
}

/** The root that a server's process is pooled by. A file outside every folder uses the first folder's server. */
export function workspaceRootForLanguageServer(
  serverId: string,
  filePath: string,
  workspaceFolders: readonly string[],
): string {
  const holding = workspaceFolders.filter((folder) => isInsideFsPath(filePath, folder));
  const deepest = holding.toSorted((first, second) => second.length - first.length)[0];
  const goRoot = serverId === GO_LANGUAGE_SERVER_ID ? goRootOf(filePath, deepest ?? parse(filePath).root) : undefined;
  return goRoot ?? deepest ?? workspaceFolders[0] ?? dirname(filePath);
}

/** A "go.work" farther up wins over a nearer "go.mod". */
function goRootOf(filePath: string, boundary: string): string | undefined {
  const directories = directoriesUpTo(dirname(filePath), boundary);
  const holding = (name: string) => directories.find((directory) => existsSync(join(directory, name)));
  return holding('go.work') ?? holding('go.mod');
}

/** A directory and its ancestors, nearest first, as far as they lie inside the boundary. */
export function directoriesUpTo(start: string, boundary: string): string[] {
  const directories: string[] = [];
  for (let directory = start; isInsideFsPath(directory, boundary); directory = dirname(directory)) {
    directories.push(directory);
    if (dirname(directory) === directory) break;
  }
  return directories;
}
