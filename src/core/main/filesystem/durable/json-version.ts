/** The version of a stored text that names it in its `version` member. */
export function jsonVersion(text: string): number | null {
  const version = (JSON.parse(text) as { version?: unknown } | null)?.version;
  return Number.isSafeInteger(version) ? (version as number) : null;
}
