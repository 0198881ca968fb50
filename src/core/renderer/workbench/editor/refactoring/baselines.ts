import { t } from '#contracts/shared/i18n/translation.ts';
import { mapWithConcurrency } from '#core/shared/lifecycle/map-with-concurrency.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { normalizeEol } from '#core/shared/text/line-endings.ts';
import { READS_AT_ONCE } from '../find/limits.ts';
import type {
  DiskFile,
  DiskIdentity,
  FileBaseline,
  PlannedFile,
  WorkspaceEditPlan,
  WorkspaceReviewWriter,
} from './contract.ts';
import { MAX_BASELINE_BYTES } from './limits.ts';

/** What stands at each path that an edit touches, by its comparable form. */
export type Baselines = ReadonlyMap<string, FileBaseline | null>;

/** What a person sees of a file now. Null where there is none; rejects where it can't be read. */
export async function currentFileBaseline(writer: WorkspaceReviewWriter, path: string): Promise<FileBaseline | null> {
  await writer.loadUnsaved(path);
  const disk = await writer.readFileSnapshot(path);
  if (!disk) return null;
  const [editor] = writer.editorsForPath(path);
  return { content: editor?.getDoc() ?? normalizeEol(disk.content, 'lf'), disk };
}

/** Whether a file holds just what the person sees of it, in the form that it had: saving it changes nothing else. */
export function isSavedAs({ content, disk }: FileBaseline, { encoding }: Pick<DiskIdentity, 'encoding'>): boolean {
  return disk.encoding === encoding && normalizeEol(disk.content, 'lf') === content;
}

export function diskIdentity({ revision, encoding, eol }: DiskFile): DiskIdentity {
  return { revision, encoding, eol };
}

export interface ReadBaselines {
  readonly baselines: Baselines;
  /** Why a file of the plan can't be changed, by its index. */
  readonly refusals: readonly (string | null)[];
  /** The files of the plan that are folders, by their index. */
  readonly folders: ReadonlySet<number>;
}

/** Reads every file that an edit touches, but for those known already. Answers nothing once `isCurrent` is false. */
export async function readWorkspaceBaselines(
  writer: WorkspaceReviewWriter,
  plan: WorkspaceEditPlan,
  isCurrent: () => boolean,
  known: Baselines = new Map(),
): Promise<ReadBaselines | null> {
  const baselines = new Map<string, FileBaseline | null>();
  const failures = new Map<string, string>();
  const folderKeys = new Set<string>();
  let bytes = 0;
  await mapWithConcurrency(touchedPaths(plan, writer), READS_AT_ONCE, async ([key, path]) => {
    if (!isCurrent()) return;
    try {
      const baseline = known.get(key) ?? (await currentFileBaseline(writer, path));
      bytes += baseline ? weigh(baseline) : 0;
      baselines.set(key, baseline);
      if (!baseline && (await writer.entryAt(path)) === 'folder') folderKeys.add(key);
    } catch (error) {
      failures.set(key, failureText(error));
    }
    if (bytes > MAX_BASELINE_BYTES) {
      throw Object.assign(new Error(t('refactorPreview.baselineTooLarge')), { code: 'EFBIG' });
    }
  });
  if (!isCurrent()) return null;
  const keys = plan.files.map((file) => writer.comparablePath(initialPathOf(file)));
  const folders = new Set(keys.keys().filter((index) => folderKeys.has(keys[index]!)));
  const refusals = plan.files.map((file, index) => {
    const key = keys[index]!;
    return failures.get(key) ?? refusalOf(file, baselines.get(key) ?? null, folders.has(index));
  });
  return { baselines, refusals, folders };
}

/** Where a file stands before the edit. */
export function initialPathOf({ initialPath, filePath }: PlannedFile): string {
  return initialPath ?? filePath;
}

/** The text that a file's edits were made for. */
export function startingText(file: PlannedFile, baseline: FileBaseline | null): string {
  return startsEmpty(file) ? '' : (baseline?.content ?? '');
}

function startsEmpty({ changes }: PlannedFile): boolean {
  return changes.some(
    ({ resource }) => resource?.kind === 'create' && (resource.overwrite || !resource.ignoreIfExists),
  );
}

function refusalOf(
  { changes, mayCreate }: PlannedFile,
  baseline: FileBaseline | null,
  isFolder: boolean,
): string | null {
  // What moves or goes as a whole need not be text.
  const staysWhole = changes.every(({ resource }) => resource && resource.kind !== 'create');
  if (baseline) return baseline.disk.lossy && !staysWhole ? t('refactorPreview.refusedBinary') : null;
  if (isFolder) return staysWhole ? null : t('refactorPreview.refusedFolder');
  const mayBeMissing = changes.every(({ resource }) => resource?.ignoreIfNotExists);
  return mayCreate || mayBeMissing ? null : t('refactorPreview.refusedMissing');
}

function touchedPaths(plan: WorkspaceEditPlan, writer: WorkspaceReviewWriter): [string, string][] {
  const paths = plan.files.map(initialPathOf);
  for (const step of plan.steps) {
    if (step.kind === 'resource') paths.push(step.resource.path, step.resource.newPath ?? step.resource.path);
  }
  return [...new Map(paths.map((path) => [writer.comparablePath(path), path]))];
}

/** A text that editor and disk share is held once. */
function weigh({ content, disk }: FileBaseline): number {
  return 2 * (content.length + (disk.content === content ? 0 : disk.content.length));
}
