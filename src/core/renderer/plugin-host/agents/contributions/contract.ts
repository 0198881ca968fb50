import type { AgentActionDefinition } from '#contracts/shared/ai-tasks/actions.ts';
import type { LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type {
  PluginAgentContribution,
  PluginAgentContributionKind,
} from '#contracts/plugin-api/agents/declarations.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginManifestRecord } from '#contracts/plugin-api/packages/manifest-reading.ts';

export class AgentContributionError extends Error {
  override readonly name = 'AgentContributionError';
  readonly code: string;

  constructor(code: string, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** Which generation of which contribution serves one reference of an action. */
export interface AgentActionDependency {
  readonly canonicalId: string;
  readonly pluginId: string;
  readonly generation: number;
}

/** One contribution, as the window offers it. */
export interface AgentContributionDescriptor {
  /** "owner/local-id". */
  readonly canonicalId: string;
  readonly pluginId: string;
  readonly localId: string;
  readonly kind: PluginAgentContributionKind;
  readonly generation: number;
  readonly title: LocalizedText;
  readonly tier: PluginTrustTier;
  readonly config?: PluginManifestRecord;
  /** Of an action alone, like the next. */
  readonly actionDefinition?: AgentActionDefinition;
  readonly dependencyGenerations?: readonly AgentActionDependency[];
}

export interface AgentContributionCallOptions {
  readonly signal?: AbortSignal | undefined;
}

export type AgentContributionInvoke = (
  localId: string,
  operation: string,
  input: unknown,
  options: AgentContributionCallOptions,
) => unknown;

/** What one owner offers, in one generation. */
export interface AgentContributionOwner {
  readonly pluginId: string;
  readonly generation: number;
  /** It stands for a plugin that has not started. */
  readonly declared: boolean;
  readonly descriptors: Map<string, AgentContributionDescriptor>;
  readonly calls: Set<AbortController>;
  admissionOpen: boolean;
  revoked: boolean;
  /** The started plugin that took the place of its own declaration. */
  supersededByLive: AgentContributionOwner | null;
  readonly invoke: AgentContributionInvoke;
  readonly start?: AgentContributionPublication['start'];
}

export interface AgentContributionPublication {
  readonly pluginId: string;
  readonly generation: number;
  readonly declared?: boolean;
  /** As the manifest has them. */
  readonly contributions: readonly PluginAgentContribution[];
  readonly tier: PluginTrustTier;
  readonly invoke: AgentContributionInvoke;
  /** Starts the plugin, which a call does as well. A plugin that runs has none. */
  readonly start?: ((localId: string) => Promise<unknown>) | undefined;
}

export interface AgentContributionReceipt {
  readonly value: unknown;
  /** Of the owner that served the call. */
  readonly generation: number;
}
