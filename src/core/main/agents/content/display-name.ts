import { AI_TASK_CONTENT_LIMITS, isTaskContentDisplayName } from '#contracts/shared/ai-tasks/content.ts';

export function lastPathSegment(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/** The name under which content that came from a path is shown; null when the path gives none. */
export function contentDisplayName(path: string): string | null {
  const name = lastPathSegment(path).slice(0, AI_TASK_CONTENT_LIMITS.displayNameChars).trim();
  return isTaskContentDisplayName(name) ? name : null;
}
