/** The manifest's "nativeOperations": the tools that a plugin may run, and the command lines it may ask for by name. */
import { isEnvironmentName } from '../../workers/argument-primitives/processes.ts';
import { textLike } from '../../workers/argument-primitives/shapes.ts';
import { PLUGIN_TEXT_STREAM_LIMITS } from '../../workers/limits.ts';
import type { PluginNativeEntityType } from '../entities.ts';
import { MAX_NATIVE_BINDINGS, MAX_NATIVE_PARAMETERS } from '../names.ts';
import type { PluginLaunchParameter } from './parameters.ts';

export const PLUGIN_NATIVE_LIMITS = Object.freeze({
  tools: 16,
  operations: 256,
  argvPrefix: 16,
  envEntries: 32,
  literalLength: 1024,
  bindings: MAX_NATIVE_BINDINGS,
  timeoutMaxMs: 24 * 60 * 60_000,
  stopGraceMaxMs: 30_000,
  /** The input that a run starts with. */
  stdinBytes: 1024 * 1024,
  /** One binding that is no file. An environment variable takes little more. */
  bindingBytes: 64 * 1024,
  /** One write to a running process, and all that are on their way. */
  writeBytes: 64 * 1024,
  pendingInputBytes: 1024 * 1024,
});

export const PLUGIN_LAUNCH_LIMITS = Object.freeze({
  /** Of a command line, once its lists are spelled out; and of its template. */
  argvTokens: 1024,
  argvSegments: 64,
  joinParts: 8,
  params: MAX_NATIVE_PARAMETERS,
  enumValues: 64,
  optionValues: 64,
  identifierLength: 128,
  revisionLength: 256,
  pathLength: 4096,
  urlLength: 2048,
  tokenLength: 4096,
  textLength: 16_384,
  promptBytes: 32_768,
});

export const PLUGIN_NATIVE_RELINK_VERSION_ARGS = 4;

export const PLUGIN_NATIVE_EFFECTS = Object.freeze(['read', 'write', 'external'] as const);
export const PLUGIN_NATIVE_CWD_POLICIES = Object.freeze(['none', 'location', 'bound-root'] as const);
export const PLUGIN_NATIVE_STDIN_MODES = Object.freeze([
  'none',
  'interactive-text',
  'initial-text',
  'initial-json',
] as const);
export const PLUGIN_NATIVE_BACKGROUND_ON_CLOSE = Object.freeze(['never', 'allowed'] as const);
/** Which host paths are folded away: all, or in file content only those of known locations. */
export const PLUGIN_NATIVE_OUTPUT_FOLDS = Object.freeze(['full', 'known-locations'] as const);
export const PLUGIN_NATIVE_BINDING_KINDS = Object.freeze(['secret', 'resource', 'native-entity'] as const);
export const PLUGIN_NATIVE_BINDING_SINKS = Object.freeze(['stdin', 'env', 'private-file', 'argv'] as const);
export const PLUGIN_NATIVE_PRIVATE_FILE_FORMATS = Object.freeze(['ssh-private-key'] as const);
export const PLUGIN_NATIVE_TERMINAL_ENV_PARAM_TYPES = Object.freeze([
  'enum',
  'integer',
  'boolean',
  'identifier',
  'value',
  'url',
  'endpoint',
  'model-id',
  'credential',
] as const);

/** The output modes, each with the most bytes it takes. The two buffered ones answer in one message. */
export const OUTPUT_CEILING = Object.freeze({
  discard: 0,
  text: 8 * 1024 * 1024,
  json: 8 * 1024 * 1024,
  resource: 64 * 1024 * 1024,
  'text-stream-log': PLUGIN_TEXT_STREAM_LIMITS.maxCapBytes,
  'text-stream-data': PLUGIN_TEXT_STREAM_LIMITS.maxCapBytes,
});

/** A text that the manifest itself puts on a command line or into the environment. */
export const isNativeLiteral = textLike(/^\P{Cc}+$/u, PLUGIN_NATIVE_LIMITS.literalLength);

/** These decide which code a shell or a loader runs, and so would undo what the declared command promises. */
const STEERING_VARIABLE =
  /^(?:PATH|PATHEXT|COMSPEC|SHELL|HOME|IFS|ENV|BASH_ENV|ZDOTDIR|PROMPT_COMMAND|NODE_OPTIONS|(?:LD|DYLD)_\w*)$/i;

export function isPluginNativeTerminalEnvName(name: unknown): name is string {
  return isEnvironmentName(name) && !STEERING_VARIABLE.test(name);
}

export interface PluginNativeTool {
  readonly id: string;
  readonly command: string;
  readonly argvPrefix?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** The person may point the tool at a file of their choice, which must answer `versionArgs` with a version. */
  readonly relink?: { readonly binding: string; readonly versionArgs: readonly string[] };
}

export type PluginLaunchSource = { readonly literal: string } | { readonly param: string };
/** The parts of a `join` make one argument. */
export type PluginLaunchSegment = PluginLaunchSource | { readonly join: readonly PluginLaunchSource[] };

export interface PluginNativeOutput {
  readonly mode: keyof typeof OUTPUT_CEILING;
  readonly fold?: (typeof PLUGIN_NATIVE_OUTPUT_FOLDS)[number];
  readonly maxBytes?: number;
}

export interface PluginNativeBindingSlot {
  readonly id: string;
  readonly kind: (typeof PLUGIN_NATIVE_BINDING_KINDS)[number];
  readonly sink: (typeof PLUGIN_NATIVE_BINDING_SINKS)[number];
  /** True unless it says false. */
  readonly required?: boolean;
  readonly env?: string;
  readonly entity?: PluginNativeEntityType;
  readonly format?: (typeof PLUGIN_NATIVE_PRIVATE_FILE_FORMATS)[number];
}

export interface PluginNativeOperation {
  readonly id: string;
  readonly tool: string;
  /** "exec" unless given. A "pty" opens in a terminal; a "child" is started for a sidecar, and never by a call. */
  readonly kind?: 'exec' | 'pty' | 'child';
  readonly argv?: readonly (PluginLaunchSegment | { readonly binding: string })[];
  readonly params?: readonly PluginLaunchParameter[];
  readonly env?: Readonly<Record<string, PluginLaunchSource>>;
  readonly bindings?: readonly PluginNativeBindingSlot[];
  readonly effect: (typeof PLUGIN_NATIVE_EFFECTS)[number];
  readonly cwd: (typeof PLUGIN_NATIVE_CWD_POLICIES)[number];
  /** An "exec" has all three streams. */
  readonly stdin?: (typeof PLUGIN_NATIVE_STDIN_MODES)[number];
  readonly stdout?: PluginNativeOutput;
  readonly stderr?: PluginNativeOutput;
  readonly timeoutMs?: number;
  readonly stopGraceMs?: number;
  /** The coordinate of the native profile that it runs under. */
  readonly profile?: string;
  readonly backgroundOnClose?: (typeof PLUGIN_NATIVE_BACKGROUND_ON_CLOSE)[number];
}

export interface PluginNativeOperations {
  readonly tools: readonly PluginNativeTool[];
  readonly operations: readonly PluginNativeOperation[];
}
