import { MAX_PROJECT_PATH_CHARS } from './limits.ts';

export type CppTargetFailure =
  | 'cpp-build-system-missing'
  | 'cpp-build-missing'
  | 'cpp-file-api-missing'
  | 'cpp-target-missing'
  | 'cpp-target-ambiguous'
  | 'cpp-binary-missing'
  | 'run_start_failed';

/** The program that a project builds from a C or C++ file: an existing file inside its root. */
export type CppRunTarget =
  | { readonly ok: true; readonly targetName: string; readonly executable: string }
  | { readonly ok: false; readonly failureCode: CppTargetFailure };

export function noTarget(failureCode: CppTargetFailure): CppRunTarget {
  return { ok: false, failureCode };
}

/** Whether a build tool's value can be a path. */
export function boundedPath(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_PROJECT_PATH_CHARS && !value.includes('\0');
}
