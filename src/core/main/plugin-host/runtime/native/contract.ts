/** A request to run one of a plugin's declared operations, and what the runner needs for it. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type {
  PluginNativeBindingSlot,
  PluginNativeOperation,
  PluginNativeTool,
} from '#contracts/plugin-api/native/operations/vocabulary.ts';
import type { NativeProjectionContent, NativeProjectionRefusal } from '#contracts/plugin-api/native/results.ts';
import type { PluginNativeOutputRow } from '#core/shared/plugin-api/native/output-catalogue.ts';
import type { PluginNativeProjector } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import type { PreparedNativeLaunch } from '../../../language-services/plugins/contract.ts';
import type { Environment } from '../../../platform/process/environment.ts';
import type { SpawnProcess } from '../../../platform/process/supervised-child.ts';
import type { PluginTextStreamRegistry } from '../../resources/streams/registry.ts';
import type { PluginTextStreamProducer } from '../../resources/streams/text-stream.ts';
import type { Fold } from './output/fold.ts';
import type { PluginProcessQuota } from './quota.ts';

export class PluginNativeRunError extends Error {
  override readonly name = 'PluginNativeRunError';
  readonly code: string;
  readonly detail: string;

  constructor(code: string, detail = '') {
    super(detail === '' ? code : `${code}: ${detail}`);
    this.code = code;
    this.detail = detail;
  }
}

/** By slot id, a record with one member: `secret`, `resource` or `entity`. */
export type NativeBindings = Readonly<Record<string, unknown>>;

export interface NativeOwner {
  readonly ownerId: string;
  readonly installationId: string;
  readonly pluginId: string;
}

export interface NativeOperationName extends NativeOwner {
  readonly toolId: string;
  readonly operationId: string;
}

/** It only fills in what the declaration leaves open. */
export interface NativeRequest extends NativeOperationName {
  readonly params: Readonly<Record<string, unknown>>;
  readonly stdin?: unknown;
  readonly bindings?: NativeBindings | undefined;
  /** Throws when the caller has no folder for that policy. */
  readonly resolveCwd: (policy: PluginNativeOperation['cwd']) => string | undefined;
  readonly foldOutput?: Fold | undefined;
  readonly signal: AbortSignal;
  readonly assertCurrent?: () => void;
  readonly timeoutMs?: number | undefined;
  readonly beforeDispatch?: () => unknown;
}

export type OutputName = 'stdout' | 'stderr';

/** Its holder either starts it, or calls `cleanup`. */
export interface PreparedNativeOperation {
  readonly operation: PluginNativeOperation;
  readonly command: string;
  readonly argv: readonly string[];
  readonly launch: PreparedNativeLaunch;
  readonly stdin: Buffer | undefined;
  /** None of these may come back in its output. */
  readonly secrets: readonly string[];
  /** Of the outputs that are text streams. */
  readonly producers: Record<OutputName, PluginTextStreamProducer | undefined>;
  /** Somebody has got the refs of its text streams, so `cleanup` leaves those open. */
  publish(): void;
  /** Never rejects, and runs once. */
  cleanup(): Promise<'private_file_cleanup_uncertain' | undefined>;
}

export interface NativeChildLaunch {
  readonly command: string;
  readonly argv: readonly string[];
  readonly launch: PreparedNativeLaunch;
  readonly stopGraceMs: number;
  cleanup(): Promise<void>;
}

export interface PrivateFileWriter {
  materialize(
    bytes: Buffer,
    slotId: string,
  ): Promise<{ readonly path: string; remove(): Promise<'removed' | 'uncertain'> }>;
}

export interface NativeProjectorClient {
  project(projector: PluginNativeProjector, stdout: string): Promise<NativeProjectionContent | NativeProjectionRefusal>;
}

export interface NativeOutputPorts {
  /** Only a builtin plugin's output is projected. */
  readonly bundled: (pluginId: string) => boolean;
  readonly outputCatalogue: readonly PluginNativeOutputRow[];
  readonly projector: () => NativeProjectorClient | undefined;
}

type EntitySlots = readonly PluginNativeBindingSlot[];

export interface NativeBindingPorts {
  readonly renderEntities?: (slots: EntitySlots, bindings: NativeBindings) => Record<string, readonly string[]>;
  readonly confirmEntities?: (slots: EntitySlots, bindings: NativeBindings) => Promise<void>;
  readonly inspectSecretFile?: (format: string, bytes: Buffer) => 'ok' | 'invalid' | 'interaction-required';
  readonly privateFiles: PrivateFileWriter;
  readonly resources: {
    read(ownerId: string, ref: unknown, installationId: string): Promise<Buffer>;
    seal(ownerId: string, installationId: string, chunks: readonly Uint8Array[], name: string): Promise<PluginRef>;
    close(ownerId: string, ref: unknown, installationId: string): void;
  };
  readonly prepareSecret?: (pluginId: string, key: string) => Promise<boolean>;
  readonly resolveSecret: (
    pluginId: string,
    key: string,
    scope: 'project' | 'machine',
  ) => string | null | Promise<string | null>;
}

export interface NativeRunnerPorts extends NativeBindingPorts {
  readonly manifestFor: (pluginId: string) => unknown;
  readonly quota: Pick<PluginProcessQuota, 'reserve'>;
  readonly spawn: SpawnProcess;
  /** What the toolchains chosen for a folder add. */
  readonly developerEnvironment?: (cwd: string) => Promise<Environment>;
  /** The person's variables, with a folder's own and then the literal ones laid over them. */
  readonly environment: (derived: Environment | undefined, literal: Environment) => Environment;
  /** The file that the person bound the tool to, else its command as that environment finds it. */
  readonly commandOf: (owner: NativeOwner, tool: PluginNativeTool, environment: Environment) => Promise<string>;
  readonly prepareLaunch?: (
    pluginId: string,
    operationId: string,
    cwd: string | undefined,
    environment: Environment,
    literal: Environment,
    profile?: string,
  ) => PreparedNativeLaunch;
  readonly admitNetwork: (
    pluginId: string,
    operationId: string,
    command: string,
    argv: readonly string[],
    profile?: string,
  ) => void;
  readonly textStreams: Pick<PluginTextStreamRegistry, 'open' | 'close'>;
  readonly sessionAdmission?: { assert(permit: object): void };
  readonly now: () => number;
}
