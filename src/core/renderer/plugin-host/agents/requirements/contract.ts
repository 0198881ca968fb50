import type { PluginAgentRequirement } from '#contracts/plugin-api/agents/declarations.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import type { PluginRefRegistry } from '../../api/ref-registry.ts';
import type { AgentActionAdmissionHandle } from '../contributions/admissions.ts';
import type { AgentActionDependency, AgentContributionDescriptor } from '../contributions/contract.ts';

/** All that a plugin learns of a refusal is its code. */
export class AgentRequirementRefusedError extends Error {
  override readonly name = 'AgentRequirementRefusedError';
  readonly code: string;

  constructor(code: string, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

export function refuseRequirement(code: string, cause?: unknown): never {
  throw new AgentRequirementRefusedError(code, cause === undefined ? undefined : { cause });
}

export type AgentRequirementSelection = NonNullable<PluginAgentRequirement['selection']>;

/** What the window's registry offers now. */
export interface AgentRequirementSource {
  list(): readonly AgentContributionDescriptor[];
  subscribe(listener: () => void): Subscription;
  admit(canonicalId: string): AgentActionAdmissionHandle;
}

/** A plugin that requires contributions of others. */
export interface AgentRequirementConsumer {
  readonly pluginId: string;
  readonly requirements: readonly PluginAgentRequirement[];
  readonly refs: PluginRefRegistry;
}

export type AgentRequirementReason =
  | 'agent_requirement_unavailable'
  | 'agent_requirement_ambiguous'
  | 'agent_requirement_unselected';

/** What a requirement gives its plugin. The plugin never learns what else there is. */
export interface AgentRequirementProjection {
  readonly schemaVersion: 1;
  readonly requirementId: string;
  readonly selection: AgentRequirementSelection;
  readonly available: boolean;
  readonly reason: AgentRequirementReason | null;
  readonly selectionRevision: number;
  readonly availabilityRevision: number;
  readonly entries: readonly { readonly ref: PluginRef; readonly canonicalId: string; readonly kind: string }[];
}

/** What an admission has fixed of its action. */
export interface AgentAdmissionDecision {
  readonly requirementId: string;
  readonly canonicalId: string;
  readonly ownerGeneration: number;
  readonly dependencies: readonly AgentActionDependency[];
}

/** One page of those that the person may choose from. It is drawn by the window, and given to no plugin. */
export interface AgentChooserState {
  readonly requirementId: string;
  readonly selection: AgentRequirementSelection;
  readonly maxChoices: number;
  readonly candidates: readonly {
    readonly canonicalId: string;
    readonly pluginId: string;
    readonly title: LocalizedText;
    readonly tier: PluginTrustTier;
  }[];
  readonly page: number;
  readonly pages: number;
  readonly selected: readonly string[];
  readonly selectionRevision: number;
}

export interface AgentRequirementChoice {
  readonly selectionRevision: number;
  readonly changed: boolean;
}
