import { t } from '#contracts/shared/i18n/translation.ts';
import { retargetPath } from '#core/shared/files/moved-path.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { normalizeEol } from '#core/shared/text/line-endings.ts';
import { currentFileBaseline, initialPathOf, type Baselines } from './baselines.ts';
import type { EditedTexts } from './carried-edits.ts';
import type {
  DiskFile,
  FileBaseline,
  PlannedFile,
  ResourceOperation,
  WorkspaceEditPlan,
  WorkspaceEffect,
  WorkspaceReviewWriter,
} from './contract.ts';
import { ChangedFileError, isUnchanged, writeFileEdits } from './file-edits.ts';
import { mutateFile } from './resource-effects.ts';
import { applyTextEditsToText } from './text-edits.ts';
import { isWithin } from './touched-paths.ts';
import { moveFolder, removeEntry } from './whole-entries.ts';

export interface WriteOptions {
  /** What the person saw. Nothing else is ever replaced. */
  readonly baselines: Baselines;
  /** Edits of these texts are carried over what was typed since. */
  readonly texts?: EditedTexts | undefined;
  /** The changes to make; all without it. */
  readonly checked?: ReadonlySet<string> | undefined;
  /** Files that stay as they are, by their index. */
  readonly skipped?: ReadonlySet<number> | undefined;
  /** Asked before each step. Once it is false, nothing more is changed. */
  readonly isCurrent: () => boolean;
  /** The time after which the host must not change a file any more. */
  readonly publishBefore?: number | undefined;
  readonly progress?: ((done: number) => void) | undefined;
}

export interface FailedFile {
  readonly filePath: string;
  readonly reason: string;
}

export interface WrittenEdit {
  /** In the order in which they happened. */
  readonly effects: readonly WorkspaceEffect[];
  readonly failed: readonly FailedFile[];
}

/** Carries out an edit step by step. A file that fails stays as it is, and the others are changed all the same. */
export async function writeWorkspaceEdit(
  writer: WorkspaceReviewWriter,
  plan: WorkspaceEditPlan,
  options: WriteOptions,
): Promise<WrittenEdit> {
  return writer.whileFilesChange(() => new EditWrite(writer, plan, options).run());
}

class EditWrite {
  readonly #writer: WorkspaceReviewWriter;
  readonly #plan: WorkspaceEditPlan;
  readonly #options: WriteOptions;
  /** What must stand at each path now: the baselines, and then what this edit itself left. */
  readonly #standing: Map<string, FileBaseline | null>;
  /** Where each file of the plan is now. */
  readonly #places: string[];
  readonly #effects: WorkspaceEffect[] = [];
  readonly #failed = new Map<number, FailedFile>();
  /** Folders, or files, that did not come where they should be. What is to happen below them can't happen. */
  readonly #failedOperations: { readonly key: string; readonly reason: string }[] = [];
  /** Files that were created with their text. */
  readonly #complete = new Set<number>();

  constructor(writer: WorkspaceReviewWriter, plan: WorkspaceEditPlan, options: WriteOptions) {
    this.#writer = writer;
    this.#plan = plan;
    this.#options = options;
    this.#standing = new Map(options.baselines);
    this.#places = plan.files.map(initialPathOf);
  }

  async run(): Promise<WrittenEdit> {
    const { isCurrent, progress, skipped } = this.#options;
    for (const [index, step] of this.#plan.steps.entries()) {
      progress?.(index);
      const file = this.#plan.files[step.file]!;
      if (skipped?.has(step.file) || this.#failed.has(step.file)) continue;
      const isWanted =
        step.kind === 'resource'
          ? this.#isWanted(step.changeId)
          : !this.#complete.has(step.file) && this.#editsOf(file).length > 0;
      if (!isWanted) continue;
      try {
        if (!isCurrent()) throw new Error(t('refactorPreview.stopped'));
        this.#checkFoldersOf(step.file);
        if (step.kind === 'text') await this.#edit(step.file, file);
        else await this.#operate(step.file, file, step.resource);
      } catch (error) {
        const reason = failureText(error);
        const filePath = this.#places[step.file]!;
        this.#failed.set(step.file, { filePath, reason });
        if (step.kind === 'resource')
          this.#failedOperations.push({ key: this.#writer.comparablePath(filePath), reason });
      }
    }
    return { effects: this.#effects, failed: [...this.#failed.values()] };
  }

  #isWanted(changeId: string): boolean {
    return this.#options.checked?.has(changeId) ?? true;
  }

  #editsOf({ changes }: PlannedFile) {
    return changes.filter(({ id, resource }) => !resource && this.#isWanted(id)).map(({ edit }) => edit);
  }

  #checkFoldersOf(index: number): void {
    if (this.#failedOperations.length === 0) return;
    const key = this.#writer.comparablePath(this.#places[index]!);
    const failed = this.#failedOperations.find((operation) => isWithin(key, operation.key));
    if (failed) throw new Error(failed.reason);
  }

  async #edit(index: number, file: PlannedFile): Promise<void> {
    const filePath = this.#places[index]!;
    const baseline = this.#at(filePath);
    if (!baseline) throw new ChangedFileError();
    const edits = this.#editsOf(file);
    const { texts, publishBefore } = this.#options;
    const text = texts?.get(this.#writer.comparablePath(initialPathOf(file)));
    const snapshot = await writeFileEdits(this.#writer, { filePath, edits, baseline, text }, publishBefore);
    this.#effects.push({ kind: 'text', file: snapshot });
    const { after, diskAfter } = snapshot;
    const isOnDisk = diskAfter.revision !== baseline.disk.revision;
    this.#put(filePath, {
      content: normalizeEol(after, 'lf'),
      disk: isOnDisk ? { ...baseline.disk, ...diskAfter, content: after } : baseline.disk,
    });
  }

  async #operate(index: number, file: PlannedFile, operation: ResourceOperation): Promise<void> {
    const { kind, path, newPath = path, overwrite, ignoreIfExists, ignoreIfNotExists } = operation;
    await this.#takeSaved(path);
    const source = this.#at(path)?.disk ?? null;
    if (kind !== 'create' && (await this.#isWhole(operation, source))) return this.#operateWhole(operation);
    if (kind === 'delete') {
      if (ignoreIfNotExists) return;
      throw new ChangedFileError();
    }
    const target = kind === 'rename' ? (this.#at(newPath)?.disk ?? null) : null;
    const inTheWay = kind === 'create' ? source : target;
    if (inTheWay && !overwrite) {
      if (ignoreIfExists) return;
      throw new Error(t('refactorPreview.refusedExists'));
    }
    if (kind === 'rename' && !source) throw new ChangedFileError();
    const { publishBefore } = this.#options;
    const common = {
      path,
      expectedRevision: source?.revision ?? null,
      ...(publishBefore === undefined ? {} : { publishBefore }),
    };
    const replacing = inTheWay ? { overwrite } : {};
    if (kind === 'create') {
      const content = applyTextEditsToText('', this.#editsOf(file));
      const form = source ?? { encoding: 'utf8' as const, eol: this.#writer.defaultEol() };
      const request = { kind, ...common, ...replacing, content, encoding: form.encoding, eol: form.eol };
      this.#record(path, await mutateFile(this.#writer, request, source, null));
      this.#complete.add(index);
    } else {
      const seen = this.#at(path);
      const request = { kind, ...common, ...replacing, newPath, expectedTargetRevision: target?.revision ?? null };
      this.#record(newPath, await mutateFile(this.#writer, request, source, target), seen?.content);
      this.#put(path, null);
      this.#places[index] = newPath;
    }
  }

  /** A folder is moved or removed with all that is in it, a file removed with all that is not text about it. */
  async #isWhole({ kind, path }: ResourceOperation, source: DiskFile | null): Promise<boolean> {
    if (!source) return (await this.#writer.entryAt(path)) === 'folder';
    if (kind === 'rename') return false;
    const present = await this.#writer.readFileSnapshot(path);
    if (present?.revision !== source.revision) throw new ChangedFileError();
    return true;
  }

  async #operateWhole(operation: ResourceOperation): Promise<void> {
    const { kind, path } = operation;
    const effect =
      kind === 'delete' ? await removeEntry(this.#writer, operation) : await moveFolder(this.#writer, operation);
    if (!effect) return;
    this.#effects.push(effect);
    const from = this.#writer.comparablePath(path);
    for (const [key, baseline] of this.#standing) {
      if (!isWithin(key, from)) continue;
      this.#standing.set(key, null);
      if (effect.kind === 'move') this.#put(effect.newPath + key.slice(from.length), baseline);
    }
    if (effect.kind === 'removal') return;
    for (const [index, place] of this.#places.entries()) {
      const isMoved = isWithin(this.#writer.comparablePath(place), from);
      if (isMoved) this.#places[index] = retargetPath(place, path, effect.newPath);
    }
  }

  /** Unsaved text moves with its file. */
  #record(place: string, effect: WorkspaceEffect & { readonly after: DiskFile | null }, shown?: string): void {
    this.#effects.push(effect);
    const { after } = effect;
    this.#put(place, after && { content: shown ?? normalizeEol(after.content, 'lf'), disk: after });
  }

  /** A file in an editor may have been saved since its baseline was read. */
  async #takeSaved(path: string): Promise<void> {
    const seen = this.#at(path);
    if (!seen || this.#writer.editorsForPath(path).length === 0) return;
    const present = await currentFileBaseline(this.#writer, path);
    if (isUnchanged(this.#writer, path, seen, present)) this.#put(path, present);
  }

  #at(path: string): FileBaseline | null {
    return this.#standing.get(this.#writer.comparablePath(path)) ?? null;
  }

  #put(path: string, baseline: FileBaseline | null): void {
    this.#standing.set(this.#writer.comparablePath(path), baseline);
  }
}
