/**
 * What Linux tells of a process in `/proc/<id>/stat`, after its id and name: its state, parent, group, session and so
 * on. The name before them stands in brackets and may itself hold any sign.
 */
export function processStatusFields(status: string): string[] {
  return status.slice(status.lastIndexOf(')') + 2).split(' ');
}
