/**
 * What the rest of the configuration services need of the catalogue: where a target lies, what an operation writes, and
 * who plans the edit of a text. Nothing of it ever reaches a plugin.
 */
import type { PluginConfigBinding, PluginConfigBindingKind } from '#contracts/plugin-api/configuration/bindings.ts';
import type { PluginConfigTargetRequest } from '#contracts/plugin-api/configuration/apply-many.ts';
import type {
  PluginConfigCstOperation,
  PluginConfigTargetFormat,
} from '#contracts/plugin-api/configuration/formats.ts';
import type { ConfigGatewayInput, ConfigMaterialization } from '#contracts/plugin-api/configuration/materialization.ts';
import type { PluginValueSchema } from '#contracts/plugin-api/contracts/value-schema.ts';
import type { PluginConfigTarget } from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import type { PluginSecretKind } from '#contracts/plugin-api/secrets/slots.ts';
import type { ConfigRefusal } from '../../services/authority/config-ports.ts';
import type { HostCodec } from '../../services/contract.ts';
import type { ConfigBindingDescriptor } from './descriptors.ts';

export type { PluginConfigTarget };

/** Where a request's contract wants a ref. */
export interface ConfigBindingSlot {
  readonly id: string;
  readonly kind: PluginConfigBindingKind;
  readonly required: boolean;
  readonly compatibility: string;
  /** Of a "SecretRef". */
  readonly secretKind?: PluginSecretKind;
  /** Of a "host-source": the one source that it takes. */
  readonly source?: string;
}

/** What a plugin may hand over for an operation. */
export interface ConfigOperationContract {
  readonly id: string;
  readonly params: PluginValueSchema;
  readonly bindings: readonly ConfigBindingSlot[];
}

/** Where a target's entry is written. */
export interface ConfigTargetLocation {
  /** The file, or with `ownedDirectory` the directory. */
  readonly handle: string;
  readonly format: PluginConfigTargetFormat;
  /** The product's codec edits the text, not our parser. */
  readonly adapterId?: string;
  readonly wholeFile?: true;
  readonly ownedDirectory?: true;
  readonly path: readonly string[];
  readonly maxCurrentBytes: number;
  readonly maxStagedBytes: number;
}

export interface ConfigInspectionLocation extends Omit<ConfigTargetLocation, 'ownedDirectory'> {
  readonly label: string;
}

/** Whose text is written, and over what. */
export interface ConfigTextChange {
  readonly pluginId: string;
  readonly targetId: string;
  /** The text that the new one was made from; null where there was no file. */
  readonly snapshot: string | null;
  /** Whether what is written holds a secret. */
  readonly secret: boolean;
}

/** Resolved afresh at every call: the project, the catalogue or a recovery may have changed since the last. */
export interface ConfigTargetPorts {
  resolve(
    pluginId: string,
    target: PluginConfigTarget,
    operationId: string,
    prepared?: PreparedConfigRequest,
  ): ConfigTargetLocation | null;
  resolveOperationContract(
    pluginId: string,
    target: PluginConfigTarget,
    operationId: string,
  ): ConfigOperationContract | null;
  resolveInspect(pluginId: string, target: PluginConfigTarget): ConfigInspectionLocation | null;
  /**
   * Null for a file that isn't there. Fails with the code "EFBIG" for one over its ceiling, and with "EILSEQ" for one
   * that isn't UTF-8, since writing it back would destroy it. A byte-order mark stays in the text.
   */
  read(location: Pick<ConfigTargetLocation, 'handle'> & Partial<ConfigTargetLocation>): Promise<string | null>;
  exists(location: Pick<ConfigTargetLocation, 'handle'>): Promise<boolean>;
  /** Fails with the code "EFBIG" for a text over its ceiling. */
  writeAtomic(location: ConfigTargetLocation, text: string, change: ConfigTextChange): Promise<void>;
}

export type { ConfigGatewayInput, ConfigMaterialization };

/** A request as the host stages it. The record itself is the key to its materialization: never copy it. */
export interface PreparedConfigRequest extends ConfigMaterialization {
  readonly value?: string | number | boolean;
}

export interface ResolvedConfigBinding {
  readonly slotId: string;
  readonly kind: PluginConfigBindingKind;
  readonly compatibility: string;
  readonly ref: PluginConfigBinding;
}

export interface ResolvedConfigOperation {
  readonly ok: true;
  readonly localId: string;
  readonly operationId: string;
  readonly params: Readonly<Record<string, unknown>>;
  readonly bindings: readonly ResolvedConfigBinding[];
}

export interface ConfigOperationPlans {
  prepare(
    installationId: string,
    pluginId: string,
    manifest: unknown,
    request: PluginConfigTargetRequest,
  ): Promise<{ readonly ok: true; readonly request: PreparedConfigRequest } | ConfigRefusal>;
  /** By the identity of the prepared record; null for a copy of one. */
  materializationFor(request: PreparedConfigRequest): ConfigMaterialization | null;
}

export interface ConfigInspectionFact {
  readonly id: string;
  readonly kind: 'boolean' | 'count' | 'label';
  readonly value: string | number | boolean;
}

/** The files that a source keeps in a directory of its own. */
export interface OwnedDirectoryPublication {
  readonly files: readonly { readonly path: string; readonly text: string }[];
  /** Which part of the directory it governs. */
  readonly prefixes: readonly string[];
}

export interface ConfigSourceRequest {
  readonly generation: string;
  readonly catalogCoordinate: string;
  readonly operationId: string;
  readonly params: Readonly<Record<string, unknown>>;
}

/** Who has data that operations write and no plugin sees. */
export interface ConfigHostSourceProvider {
  readonly slotId: string;
  readonly sourceId: string;
  readonly compatibility: string;
  /** Inspections of a target that uses it say whether it is ready. */
  readonly inspection?: 'availability';
  currentGeneration(): string | null | undefined;
  materialize(request: ConfigSourceRequest): unknown;
  publication?(request: ConfigSourceRequest): OwnedDirectoryPublication | null | undefined;
}

export interface ConfigHostSources {
  registerSources(providers: readonly ConfigHostSourceProvider[]): void;
  currentSourceGeneration(sourceId: string): string | null;
  inspectionFacts(pluginId: string): readonly ConfigInspectionFact[];
  /** Null unless this registry made that very materialization and everything behind it still stands. */
  ownedDirectoryPublication(
    request: ConfigSourceRequest & { readonly materialization: ConfigMaterialization },
  ): OwnedDirectoryPublication | null;
}

export type ConfigInspectionState = 'configured' | 'different' | 'malformed' | 'too-large' | 'unavailable';
export type ConfigChange = 'add' | 'update' | 'remove' | 'unchanged';

export type ConfigInspectionInput = { readonly text: string; readonly owner: string } & (
  | { readonly adapterId: string }
  | { readonly adapterId?: undefined; readonly format: PluginConfigTargetFormat; readonly path: readonly string[] }
);

export interface ConfigCstPlanInput {
  readonly text: string;
  readonly format: PluginConfigTargetFormat;
  readonly path: readonly string[];
  readonly owner: string;
  readonly operation: PluginConfigCstOperation;
  readonly value?: string | number | boolean | undefined;
  readonly secret?: boolean | undefined;
}

export interface ConfigProductPlanInput {
  readonly text: string;
  readonly adapterId: string;
  readonly owner: string;
  readonly operation: PluginConfigCstOperation;
  readonly endpoint: string;
  readonly token: string;
}

export type ConfigEditPlan =
  | {
      readonly ok: true;
      readonly outcome: 'unchanged' | 'edited';
      readonly change: ConfigChange;
      /** The whole new text. */
      readonly text: string;
      readonly secret: boolean;
    }
  | { readonly ok: false; readonly state: 'too-large' | 'unavailable' | 'unsupported' };

/** Reads and edits configuration texts in a restricted process. It never rejects. */
export interface ConfigParser {
  inspect(input: ConfigInspectionInput): Promise<ConfigInspectionState>;
  planCst(input: ConfigCstPlanInput): Promise<ConfigEditPlan>;
  planProduct(input: ConfigProductPlanInput): Promise<ConfigEditPlan>;
}

/** A descriptor of a product package, for as long as `assertCurrent` doesn't throw. */
export interface CapturedConfigDescriptor extends ConfigBindingDescriptor {
  /** Throws "config_descriptor_retired". */
  assertCurrent(): void;
}

export type ConfigCodecFor = (pluginId: string, codecId: string) => HostCodec | null | undefined;

/** What an automation of a product package keeps in which targets. */
export interface ConfigAutomationRecipe {
  readonly id: string;
  readonly coordinate: string;
  readonly contractDigest: string;
  readonly targets: readonly {
    readonly localId: string;
    readonly coordinate: string;
    readonly targetDigest: string;
    readonly label: string;
  }[];
  readonly operation: 'upsert-owned-if-absent';
  readonly sourceClass: string;
  readonly operationDigest: string;
  readonly sourceClassDigest: string;
  /** The plugin's older setting for the same choice: "on", "ask" or "off". */
  readonly legacySettingKey: string;
}

export interface CapturedConfigAutomation {
  readonly recipe: ConfigAutomationRecipe;
  /** Throws "config_descriptor_retired". */
  assertCurrent(): void;
}

export interface ConfigAutomationPlan extends CapturedConfigAutomation {
  readonly pluginId: string;
}
