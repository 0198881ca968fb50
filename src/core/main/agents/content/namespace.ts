import { hash } from 'node:crypto';

/** Under which the content of a task is kept. No owner can name another's; a null project is all projects at once. */
export function taskContentNamespace(owner: string, taskId: string, project: string | null): string {
  return `task-${hash('sha256', JSON.stringify([owner, project, taskId]))}`;
}
