import { rootRelativeSegments } from '../services/root-relative.ts';

/** A path below the workspace in its one spelling: forward slashes, no empty or dot segment, no control character. */
export function isAgentTaskWorkspacePath(value: unknown): value is string {
  return typeof value === 'string' && rootRelativeSegments(value)?.join('/') === value && !/\p{Cc}/u.test(value);
}
