/** How a change of several targets is prepared, published and taken back. The coordinator knows nothing of files. */
import type { PluginConfigTargetRequest } from '#contracts/plugin-api/configuration/apply-many.ts';
import type { ConfigApplyContext, ConfigRefusal } from '../../services/authority/config-ports.ts';
import type { ConfigChange } from '../catalog/contract.ts';
import type { PluginConfigRecoveryImage } from './images.ts';
import type { ConfigFilePublication } from './native/publisher.ts';
import type {
  PluginConfigNativeEffectReceipt,
  PluginConfigRecoveryIntentReceipt,
  PluginConfigRecoveryRecord,
} from './receipts.ts';

export type { ConfigApplyContext, ConfigRefusal };

/** One file of a directory that belongs to the plugin's targets alone. */
export interface OwnedDirectoryEntry {
  /** Of its stage; `ownerOfStage` answers the request's target. */
  readonly id: string;
  readonly path: string;
  /** Null for a file that is to go. */
  readonly text: string | null;
}

export interface ConfigStagePreview {
  /** The request's target. */
  readonly localId: string;
  readonly label: string;
  readonly change: ConfigChange;
  /** Whether what is written holds a secret. */
  readonly secret: boolean;
}

export interface ConfigStageSpec {
  readonly request: PluginConfigTargetRequest;
  readonly entry?: OwnedDirectoryEntry;
}

/** A change that lies ready beside its target. */
export interface ConfigStage extends ConfigStageSpec {
  readonly preview: ConfigStagePreview;
  readonly before: PluginConfigRecoveryImage;
  readonly staged: PluginConfigRecoveryImage;
  /** Null when nothing changes. */
  readonly recovery: PluginConfigRecoveryRecord | null;
}

export interface ConfigStageQuestion extends ConfigStageSpec {
  readonly context: ConfigApplyContext;
  readonly manifest: unknown;
  readonly mutationRevision: string;
  /** Hears the name of each staged file before there is one. */
  readonly noteStaged: (stagedPath: string) => void;
}

interface StageSubject {
  readonly context: ConfigApplyContext;
  readonly manifest: unknown;
  readonly stage: ConfigStage;
}

export type ConfigStageAnswer = { readonly ok: true; readonly stage: ConfigStage } | ConfigRefusal;
export type ConfigStageEnd = 'unchanged' | 'applied' | 'rolled-back';

export interface ConfigPreparationPorts {
  /** Null entries stand for an ordinary target of one file. */
  expand?(question: {
    readonly context: ConfigApplyContext;
    readonly manifest: unknown;
    readonly request: PluginConfigTargetRequest;
  }): Promise<{ readonly ok: true; readonly entries: readonly OwnedDirectoryEntry[] | null } | ConfigRefusal>;
  stage(question: ConfigStageQuestion): Promise<ConfigStageAnswer>;
  /** Whether the stage still says what would be written. */
  revalidate(subject: StageSubject): Promise<boolean>;
  /** Before the target is touched. */
  announce?(subject: Pick<StageSubject, 'stage'>): void;
  /** Once it is certain what became of the stage. */
  settled?(subject: Pick<StageSubject, 'stage'>, end: ConfigStageEnd): void;
  cleanup?(stage: ConfigStage): Promise<void>;
}

export interface ConfigApplyManyPorts extends ConfigPreparationPorts {
  publish(
    stage: ConfigStage,
    intent: PluginConfigRecoveryIntentReceipt,
    context: ConfigApplyContext,
  ): Promise<ConfigFilePublication>;
  rollback(stage: ConfigStage, effect: PluginConfigNativeEffectReceipt): Promise<'rolled-back' | 'recovery-required'>;
  /** Removes what a settled change has displaced. */
  tidy(stage: ConfigStage): Promise<void>;
}

export function stageIdOf({ request, entry }: ConfigStageSpec): string {
  return entry?.id ?? request.localId;
}

/** No local id holds a "/". */
export function ownerOfStage(stageId: string): string {
  return stageId.split('/', 1)[0]!;
}

export function configTargetRefusal(
  code: 'config_target_unavailable' | 'config_target_stale' | 'config_target_capacity' | 'config_mutation_key_conflict',
): ConfigRefusal {
  return Object.freeze({ ok: false, code });
}
