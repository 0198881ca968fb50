import type { LspEditedText } from '#contracts/shared/lsp/records.ts';
import {
  languageServerOwnsCapability,
  type LanguageServerCapability,
  type LanguageServerConfig,
} from '#core/shared/lsp/capabilities.ts';
import type { LanguageServerManagerOptions } from '../contract.ts';
import type { WatchedFiles } from '../client/watched-files.ts';
import { ownsDiagnosticCapability } from '../routing.ts';
import type { EslintIssue } from '../servers/eslint-issues.ts';
import type { ProviderStateEvent } from './provider-state.ts';

export type DiagnosticCapability = Extract<LanguageServerCapability, 'diagnostics' | 'lint'>;

export interface ProviderTrafficPorts {
  /** Whether this very start still stands in a living manager's pool. */
  readonly isCurrent: () => boolean;
  readonly publishProviderState: (event: ProviderStateEvent) => void;
  /** The newest text of an open document. */
  readonly heldText: (filePath: string) => string | undefined;
  /** Findings about a version of a document, as they stand in the present one. */
  readonly carried: (filePath: string, version: unknown, diagnostics: unknown) => unknown;
  /** Has an edit applied, with the texts that the server made it for. */
  readonly applying: (edit: unknown, apply: (texts: readonly LspEditedText[]) => Promise<boolean>) => Promise<boolean>;
  /** What the server wants to hear of the disk. */
  readonly files: Pick<WatchedFiles, 'register' | 'unregister'>;
  /** Asks the server anew for what it finds in its documents. */
  readonly refresh: () => void;
}

/** Ties what one started server says of its own accord to its manager. */
export interface ProviderTrafficContext extends ProviderTrafficPorts {
  readonly config: LanguageServerConfig;
  readonly rootPath: string;
  readonly options: LanguageServerManagerOptions;
  readonly ownsDiagnosticCapability: (filePath: string, capability: DiagnosticCapability) => boolean;
}

/** A server that was replaced or switched off is no longer current, and its states are dropped. */
export function createProviderTrafficContext(
  config: LanguageServerConfig,
  rootPath: string,
  options: LanguageServerManagerOptions,
  ports: ProviderTrafficPorts,
): ProviderTrafficContext {
  const isCurrent = (): boolean =>
    ports.isCurrent() && options.getConfigs().some(({ id, enabled }) => id === config.id && enabled);
  return {
    ...ports,
    config,
    rootPath,
    options,
    isCurrent,
    publishProviderState(event) {
      if (isCurrent()) ports.publishProviderState(event);
    },
    ownsDiagnosticCapability: (filePath, capability) =>
      ownsDiagnosticCapability(options.getConfigs(), config, filePath, capability),
  };
}

export function publishDegraded(context: ProviderTrafficContext, reason: Partial<EslintIssue>): void {
  context.publishProviderState({
    filePath: context.rootPath,
    serverId: context.config.id,
    state: 'degraded',
    ...reason,
  });
}

export function serverMayPublishDiagnostics(config: LanguageServerConfig): boolean {
  return languageServerOwnsCapability(config, 'diagnostics') || languageServerOwnsCapability(config, 'lint');
}

/** A plugin's server that names no capabilities has none: its findings stand under its id, beside all others. */
export function diagnosticCapabilityForServer(config: LanguageServerConfig): DiagnosticCapability | undefined {
  if (config.languages !== undefined && config.capabilities === undefined) return undefined;
  return languageServerOwnsCapability(config, 'diagnostics') ? 'diagnostics' : 'lint';
}
