const MAX_LENGTH = 300;
const FRONT_MATTER = /^---\r?\n((?:.*\r?\n)+?)---(?:\r?\n|$)/;
const DESCRIPTION = /^description:\s*(.+)/m;
const QUOTED = /^["'](.*)["']$/s;

/** One line about a skill: what its head says, or the first line of its text that is no heading. */
export function skillsRegistryDescription(text: string): string {
  const head = FRONT_MATTER.exec(text);
  const named = DESCRIPTION.exec(head?.[1]?.replace(/\r?\n$/, '') ?? '')?.[1]?.trim();
  if (named !== undefined) return (QUOTED.exec(named)?.[1] ?? named).trim().slice(0, MAX_LENGTH);
  const lines = text.slice(head?.[0].length ?? 0).split(/\r?\n/);
  const first = lines.map((line) => line.trim()).find((line) => line !== '' && !line.startsWith('#'));
  return (first ?? '').slice(0, MAX_LENGTH);
}
