/** What an attempt's runtime binding has to say of the tool that its session starts. */

/** The person installed it, and keeps it up to date. */
export const EXTERNAL_TOOL = 'external-user-managed';
export const NEEDED_CAPABILITIES: readonly string[] = Object.freeze(['structuredToolEvents', 'permissionProtocol']);

/** "project" is the person's own folder, which they must have allowed the tool to change. */
export function capabilityOfPlace(workspaceKind: string): string {
  return workspaceKind === 'project' ? 'workspace:direct-confirmed' : 'workspace:isolated-worktree';
}
