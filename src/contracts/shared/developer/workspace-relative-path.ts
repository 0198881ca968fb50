import type { Check } from '../channels/checks.ts';

/** No system opens a longer path. */
export const MAX_WORKSPACE_RELATIVE_PATH_CHARS = 4096;

/**
 * Whether a value names something strictly below a folder, on every platform and by its spelling alone. A link may
 * still lead outside: authorize the joined path before using it.
 */
export function isWorkspaceRelativePath(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= MAX_WORKSPACE_RELATIVE_PATH_CHARS &&
    !/^[A-Za-z]:|\p{Cc}/u.test(value) &&
    value.split(/[/\\]/).every((segment) => segment !== '' && segment !== '.' && segment !== '..')
  );
}

export const workspaceRelativePath: Check<string> = (value, field) =>
  isWorkspaceRelativePath(value) ? null : `${field} must be a path inside the workspace folder`;
