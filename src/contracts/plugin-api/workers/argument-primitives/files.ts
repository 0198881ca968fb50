/** The forms of paths and locations. Whether one leaves its root, or may be touched, is decided where it is resolved. */
import { PLUGIN_WORKER_FS_LIMITS, PLUGIN_WORKER_PATH_LENGTH } from '../limits.ts';
import { isBoolean, isPath, isString } from './primitives.ts';
import { argumentList, listOf, nullable, optional, shape, text } from './shapes.ts';

const MAX_SUFFIX_LENGTH = 32;
const MAX_RECONCILED_TABS = 256;

export const isPluginWorkerPath = isPath;

/** The empty text names the root itself, where a method takes that. */
export function isRootRelativeLocation(value: unknown): value is string {
  return isString(value, PLUGIN_WORKER_PATH_LENGTH) && !value.includes('\0');
}

/** A directory, and the suffixes of the files wanted below it. */
export const isStatDirArgs = argumentList(
  isPluginWorkerPath,
  optional(listOf(text(1, MAX_SUFFIX_LENGTH), 0, PLUGIN_WORKER_FS_LIMITS.extensions)),
);

export const isCreateDirOptions = shape({
  /** Also creates missing parents. */
  ignoreExisting: optional(isBoolean),
  /** For its owner alone. */
  secret: optional(isBoolean),
});

export const isTabReconcileSpec = shape({
  openRelativePaths: listOf(isRootRelativeLocation, 0, MAX_RECONCILED_TABS),
  activeRelativePath: nullable(isRootRelativeLocation),
});
