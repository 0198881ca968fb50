/** What the rules of native programs and sidecars are put together from. */

/** The first answer that is not null. A hole in a list is asked about too, as an absent element. */
export function firstIssue<Row, Issue>(rows: Iterable<Row>, issueOf: (row: Row) => Issue | null): Issue | null {
  for (const row of rows) {
    const issue = issueOf(row);
    if (issue !== null) return issue;
  }
  return null;
}

/** The first member that is not among the fields. Its name may be the empty text: compare the answer with null. */
export function strayMember(record: object, fields: readonly string[]): string | null {
  return Object.keys(record).find((name) => !fields.includes(name)) ?? null;
}

export function isListOfSize(value: unknown, min: number, max: number): value is readonly unknown[] {
  return Array.isArray(value) && value.length >= min && value.length <= max;
}

/** An issue path below another; null stays null. */
export function below(path: string, issue: string | null): string | null {
  return issue === null ? null : `${path}.${issue}`;
}
