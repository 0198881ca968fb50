/*
 * Decides whether parsed JSON is a usable run configuration file, and declares the shapes in which
 * its contents are described to a window. The file check looks at the version first, then at each
 * configuration, and last at the compounds, because these are parsed against the set of
 * configuration names. A file of a newer schema version fails that check like a malformed one, so
 * a separate test exists to tell the two apart. The checks answer with a boolean and do not say
 * which member was at fault.
 */
import { isPlainRecord } from '../channels/checks.ts';
import { type CompoundConfiguration, parseCompoundConfigurations } from './compounds.ts';
import { isBoundedName, isEnvRecord, isExactArgToken, isExactCommandToken, isShellEvaluation } from './launch-rules.ts';
import {
  MAX_RUN_ARGS,
  MAX_RUN_CONFIGURATIONS,
  MAX_RUN_NAME_CHARS,
  RUN_CONFIGURATION_SCHEMA_VERSION,
} from './run-limits.ts';
import { MAX_TASK_LABEL_CHARS } from './task-limits.ts';
import { isWorkspaceRelativePath } from './workspace-relative-path.ts';

/** One program with its exact arguments; no shell reads any of it. */
export interface RunConfiguration {
  readonly name: string;
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd?: string;
  readonly env?: Readonly<Record<string, string>>;
  readonly envFile?: string;
  readonly preLaunchTask?: string;
  readonly postDebugTask?: string;
}

export interface RunConfigurationFile {
  readonly version: typeof RUN_CONFIGURATION_SCHEMA_VERSION;
  readonly configurations: readonly RunConfiguration[];
  /**
   * Still unknown after the file check, which compares how many compounds parse but hands back the
   * raw list; typed compounds come from parseCompoundConfigurations.
   */
  readonly compounds?: readonly unknown[];
}

/** What a window learns of a configuration: never the values of its variables. */
export interface RunConfigurationSummary extends Omit<RunConfiguration, 'cwd' | 'env' | 'envFile'> {
  readonly cwd: string | null;
  readonly envKeys: readonly string[];
  readonly envFile: string | null;
  readonly digest: string;
}

export type RunConfigurationFault = 'too-large' | 'unauthorized' | 'malformed-json' | 'schema';

/** Why a root has nothing to run. `file` is relative to the root. */
export type NoRunConfigurations =
  | { readonly kind: 'absent' }
  | { readonly kind: 'invalid'; readonly reason: RunConfigurationFault; readonly file: string }
  | { readonly kind: 'future-schema'; readonly version: number };

export type RunConfigurationCatalog =
  | NoRunConfigurations
  | {
      readonly kind: 'ok';
      readonly digest: string;
      readonly summaries: readonly RunConfigurationSummary[];
      readonly compounds?: readonly CompoundConfiguration[];
    };

const isTaskLabel = (value: unknown): boolean => value === '' || isBoundedName(value, MAX_TASK_LABEL_CHARS);

/**
 * Looked up by member name. A Map has no inherited entries, so a key such as "constructor" finds
 * nothing here, as a plain object would not guarantee.
 */
const OPTIONAL_MEMBERS: ReadonlyMap<string, (value: unknown) => boolean> = new Map([
  ['cwd', isWorkspaceRelativePath],
  ['env', isEnvRecord],
  ['envFile', isWorkspaceRelativePath],
  ['preLaunchTask', isTaskLabel],
  ['postDebugTask', isTaskLabel],
]);

/**
 * The three required members are tested one by one, and whatever is left must have a check in
 * OPTIONAL_MEMBERS. An unlisted key yields undefined, which counts as a failure: a configuration
 * with an extra "shell" member is refused.
 */
export function isRunConfigurationInput(value: unknown): value is RunConfiguration {
  if (!isPlainRecord(value)) return false;
  const { name, command, args, ...rest } = value;
  return (
    isBoundedName(name, MAX_RUN_NAME_CHARS) &&
    isExactCommandToken(command) &&
    Array.isArray(args) &&
    args.length <= MAX_RUN_ARGS &&
    args.every(isExactArgToken) &&
    !isShellEvaluation(command, args) &&
    Object.entries(rest).every(([key, member]) => OPTIONAL_MEMBERS.get(key)?.(member))
  );
}

/** One fault anywhere refuses the whole file. */
export function isRunConfigurationFile(value: unknown): value is RunConfigurationFile {
  if (!isPlainRecord(value)) return false;
  // The default stands in for a missing member alone; a null `compounds` stays null and is refused
  // as no array.
  const { version, configurations, compounds = [], ...rest } = value;
  if (version !== RUN_CONFIGURATION_SCHEMA_VERSION || Object.keys(rest).length > 0) return false;
  if (!Array.isArray(configurations) || configurations.length > MAX_RUN_CONFIGURATIONS) return false;
  if (!configurations.every(isRunConfigurationInput) || !Array.isArray(compounds)) return false;
  // Names can be read here because every configuration has passed by now. Two of three
  // configurations named "dev" leave a set of 2 against a length of 3, and the file is refused.
  const names = new Set(configurations.map(({ name }) => name));
  return (
    names.size === configurations.length && parseCompoundConfigurations(compounds, names).length === compounds.length
  );
}

export function isFutureRunConfigurationSchema(value: unknown): value is { readonly version: number } {
  if (!isPlainRecord(value)) return false;
  const { version } = value;
  // With the supported version at 1, a 2 passes, while 1, 1.5 and "2" do not. No other member is
  // looked at, since a newer schema may have changed them.
  return typeof version === 'number' && Number.isSafeInteger(version) && version > RUN_CONFIGURATION_SCHEMA_VERSION;
}
