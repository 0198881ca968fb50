/** What a plugin learns of the targets that it declares: whether its entry is there, never a text or a place. */
import type { PluginConfigMutationResult } from './mutation-result.ts';

export interface PluginConfigTargetFact {
  readonly id: string;
  readonly kind: 'boolean' | 'count' | 'label';
  readonly value: string | number | boolean;
}

export interface PluginConfigTargetStatus {
  readonly localId: string;
  readonly label: string;
  /** "configured": the plugin's own entry is there. A target without a file is "absent". */
  readonly state: 'configured' | 'different' | 'absent' | 'malformed' | 'too-large' | 'unavailable' | (string & {});
  /** The first says whether the plugin requires the target. */
  readonly facts: readonly PluginConfigTargetFact[];
  /** Another for any other text of the file. */
  readonly identityRevision?: string;
}

export interface PluginConfigTargetInspection {
  /** Another as soon as anything below is. */
  readonly revision: string;
  readonly targets: readonly PluginConfigTargetStatus[];
}

/** How an earlier change ended whose answer was lost. */
export type PluginConfigMutationLookup =
  | { readonly found: false }
  | { readonly found: true; readonly result: PluginConfigMutationResult };
