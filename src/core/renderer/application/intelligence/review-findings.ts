/*
 * Turns review reports and known citations into one list of facts for each file. Both sources are
 * kept apart in their own maps, and every change ends in `#show`, which joins them again for the
 * files concerned and hands the result to the `replace` port.
 */
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { CodeFact } from '#contracts/shared/intelligence/code-facts.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { splitIdeReviewFindings } from '#contracts/shared/ai-tasks/ide/review-findings.ts';

const SEVERITY_VALUES = { info: 33, warning: 66, critical: 100 } as const;

export interface ReviewFindingPorts {
  readonly resolveFile: (root: string, relative: string) => string | null;
  /** Undefined for a file that no editor shows. */
  readonly revisionOf: (file: string) => string | undefined;
  readonly replace: (file: string, facts: readonly CodeFact[]) => void;
}

/** What reviews found in the code: agents while they worked on it, by task, and people as the team's knowledge has it. */
export class ReviewFindings {
  readonly #ports: ReviewFindingPorts;
  /**
   * Task id, then file path, then the facts found there, so one task's report can be replaced
   * without touching another's.
   */
  readonly #tasks = new Map<string, ReadonlyMap<string, readonly CodeFact[]>>();

  readonly #known = new Map<string, readonly CodeFact[]>();

  constructor(ports: ReviewFindingPorts) {
    this.#ports = ports;
  }

  /** Takes what the task's report says now in the place of what it said before. */
  accept(taskId: string, projection: unknown, origin: IdeRuntimeOrigin): void {
    const found = findingsIn(projection);
    // A projection without a readable report leaves the task's earlier findings in place.
    if (!found) return;
    const { resolveFile, revisionOf } = this.#ports;
    const facts = found.findings.flatMap(({ id, file, range, severity, summary }): CodeFact[] => {
      const filePath = resolveFile(origin.projectId, file);
      // A finding whose file can't be resolved in the origin's project is dropped; the others
      // stay.
      if (!filePath) return [];
      return [
        {
          id: `review:${taskId}:${id}`.slice(0, 512),
          kind: 'review',
          filePath,
          revision: revisionOf(filePath) ?? '0',
          label: summary,
          range,
          value: SEVERITY_VALUES[severity],
          source: { kind: 'task', taskId },
        },
      ];
    });
    const before = this.#tasks.get(taskId);
    this.#tasks.set(
      taskId,
      Map.groupBy(facts, ({ filePath }) => filePath),
    );
    // Files from the earlier report are included so that they lose their old facts: if a task
    // named a and b before and only b now, a must be shown again without them.
    this.#show([...(before?.keys() ?? []), ...facts.map(({ filePath }) => filePath)]);
  }

  /** Takes what the team's knowledge says of a file now. */
  acceptKnown(file: string, facts: readonly CodeFact[]): void {
    this.#known.set(file, facts);
    this.#show([file]);
  }

  clear(): void {
    // The paths are collected before the maps are emptied, because afterwards nothing would tell
    // which files to refresh.
    const files = [...[...this.#tasks.values()].flatMap((facts) => [...facts.keys()]), ...this.#known.keys()];
    this.#tasks.clear();
    this.#known.clear();
    this.#show(files);
  }

  #show(files: readonly string[]): void {
    for (const file of new Set(files)) {
      const found = [...this.#tasks.values()].flatMap((facts) => facts.get(file) ?? []);
      // The port gets the file's whole list, tasks first and knowledge last; an empty list removes
      // what was shown.
      this.#ports.replace(file, [...found, ...(this.#known.get(file) ?? [])]);
    }
  }
}

function findingsIn(projection: unknown) {
  const report = memberOf(projection, 'report', 'result', 'data', 'reportJson');
  if (typeof report !== 'string') return null;
  try {
    return splitIdeReviewFindings(JSON.parse(report))?.reviewFindings ?? null;
  } catch {
    // Text that isn't valid JSON counts as no report.
    return null;
  }
}

/**
 * Walks down one key at a time and gives undefined as soon as a step isn't a record.
 */
function memberOf(value: unknown, ...path: readonly string[]): unknown {
  return path.reduce<unknown>((inner, key) => (isRecord(inner) ? inner[key] : undefined), value);
}
