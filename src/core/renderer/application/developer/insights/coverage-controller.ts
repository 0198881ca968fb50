import { type CoverageReport, coverageReportValidation } from '#contracts/shared/developer/test/coverage-report.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { GuardedListeners } from '#core/shared/lifecycle/guarded-listeners.ts';
import { finishSteps, type Steps } from '#core/shared/lifecycle/steps.ts';
import type { CoverageProjection } from '../../../workbench/editor/insights/coverage-gutter.ts';
import {
  type CoverageLineIndex,
  normalizedPath,
  prepareCoverageIndexes,
} from '../../../workbench/editor/insights/coverage-index.ts';

export interface CoverageDocumentIdentity {
  readonly workspaceId: string;
  /** Relative to the workspace. */
  readonly path: string;
  readonly revision: string;
  readonly dirty: boolean;
}

export interface DocumentCoverage extends CoverageProjection, Omit<CoverageDocumentIdentity, 'dirty'> {}

export interface CoverageSnapshot extends Omit<CoverageReport, 'contractVersion' | 'files'> {
  readonly workspaceId: string;
  readonly generation: number;
}

type LineIndexes = ReadonlyMap<string, CoverageLineIndex>;
type Documents = readonly CoverageDocumentIdentity[] | undefined;

interface Loaded {
  readonly workspaceId: string;
  readonly report: CoverageReport;
  /** For each path, the revision of its document that the report describes. */
  readonly sourceRevisions: Map<string, string>;
  readonly files: LineIndexes;
  readonly generation: number;
}

const SLICE_STEPS = 1024;

function validCurrentFileIndexes(indexes: unknown, count: number): indexes is readonly number[] {
  return Array.isArray(indexes) && indexes.every((index) => Number.isInteger(index) && index >= 0 && index < count);
}

/** Null for what is no report. */
function* admit(value: unknown): Steps<LineIndexes | null> {
  const isCoverageReport = yield* coverageReportValidation(value, true);
  return isCoverageReport ? yield* prepareCoverageIndexes(value as CoverageReport) : null;
}

/** A path of which two clean documents have different revisions gets none. */
function describedRevisions(documents: NonNullable<Documents>, currentPaths: ReadonlySet<string>): Map<string, string> {
  const candidates = documents.filter(({ path, dirty }) => !dirty && currentPaths.has(normalizedPath(path)));
  const revisions = new Map<string, string>();
  for (const [path, [first, ...others]] of Map.groupBy(candidates, (each) => normalizedPath(each.path))) {
    if (others.every(({ revision }) => revision === first!.revision)) revisions.set(path, first!.revision);
  }
  return revisions;
}

/**
 * The window's one coverage report. An invalid report is refused whole, and the one before it stays. A document is
 * current only while it has the very revision that the report was adopted with.
 */
export class CoverageController {
  readonly #listeners = new GuardedListeners<void>('[insights] a listener failed:');
  #loaded: Loaded | null = null;
  #generation = 0;
  /** Whatever advances it keeps every load that is on its way from adopting. */
  #loadRequest = 0;
  #disposed = false;

  onChange(listener: () => void): () => void {
    return this.#listeners.add(listener);
  }

  /** In one go: only for a report that is known to be small. */
  load(workspaceId: string, value: unknown, documents?: Documents, currentFiles?: readonly number[]): boolean {
    if (this.#disposed || workspaceId === '') return false;
    this.#loadRequest += 1;
    const files = finishSteps(admit(value));
    return files !== null && this.#adopt(workspaceId, value as CoverageReport, files, documents, currentFiles);
  }

  async loadAsync(
    workspaceId: string,
    value: unknown,
    documents: Documents,
    currentFiles: readonly number[] | undefined,
    current: () => boolean,
    yieldControl: () => Promise<void>,
  ): Promise<boolean> {
    if (this.#disposed || workspaceId === '' || !current()) return false;
    const request = ++this.#loadRequest;
    const isCurrent = (): boolean => request === this.#loadRequest && current();
    const steps = admit(value);
    try {
      for (let count = 1; ; count += 1) {
        const step = steps.next();
        if (step.done) {
          const files = isCurrent() ? step.value : null;
          return files !== null && this.#adopt(workspaceId, value as CoverageReport, files, documents, currentFiles);
        }
        if (count % SLICE_STEPS !== 0) continue;
        if (isCurrent()) await yieldControl();
        if (!isCurrent()) return false;
      }
    } finally {
      steps.return(null);
    }
  }

  snapshot(workspaceId: string): CoverageSnapshot | null {
    if (this.#loaded?.workspaceId !== workspaceId) return null;
    const { format, runId, revision, summary, truncated } = this.#loaded.report;
    return Object.freeze({
      workspaceId,
      format,
      runId,
      revision,
      summary,
      truncated,
      generation: this.#loaded.generation,
    });
  }

  /** Null means that there is nothing to show, never that nothing is covered. */
  forDocument({ workspaceId, path, revision, dirty }: CoverageDocumentIdentity): DocumentCoverage | null {
    if (this.#loaded?.workspaceId !== workspaceId || !isWorkspaceRelativePath(path)) return null;
    const key = normalizedPath(path);
    const lines = this.#loaded.files.get(key)?.lines;
    if (!lines?.length) return null;
    const state = !dirty && this.#loaded.sourceRevisions.get(key) === revision ? 'current' : 'stale';
    return Object.freeze({ workspaceId, path, revision, state, lines });
  }

  /** A document that is opened again counts its revisions anew, and could else pass for the one that was measured. */
  sourceChanged({ workspaceId, path }: CoverageDocumentIdentity): void {
    if (this.#loaded?.workspaceId === workspaceId) this.#loaded.sourceRevisions.delete(normalizedPath(path));
  }

  /** Without a workspace, whichever is loaded. */
  clearWorkspace(workspaceId?: string): void {
    this.#loadRequest += 1;
    if (!this.#loaded || (workspaceId ?? this.#loaded.workspaceId) !== this.#loaded.workspaceId) return;
    this.#loaded = null;
    this.#listeners.call();
  }

  retainWorkspaces(workspaceIds: readonly string[]): void {
    if (this.#loaded && !workspaceIds.includes(this.#loaded.workspaceId)) this.clearWorkspace();
  }

  dispose(): void {
    this.#loadRequest += 1;
    this.#disposed = true;
    this.#loaded = null;
    this.#listeners.clear();
  }

  #adopt(
    workspaceId: string,
    report: CoverageReport,
    files: LineIndexes,
    documents: Documents,
    currentFiles: unknown,
  ): boolean {
    let sourceRevisions: Map<string, string>;
    if (documents) {
      if (!validCurrentFileIndexes(currentFiles, report.files.length)) return false;
      const currentPaths = new Set(currentFiles.map((index) => normalizedPath(report.files[index]!.path)));
      const ofWorkspace = documents.filter((each) => each.workspaceId === workspaceId);
      sourceRevisions = describedRevisions(ofWorkspace, currentPaths);
    } else {
      sourceRevisions = new Map(files.keys().map((path) => [path, report.revision]));
    }
    this.#loaded = { workspaceId, report, sourceRevisions, files, generation: ++this.#generation };
    this.#listeners.call();
    return true;
  }
}
