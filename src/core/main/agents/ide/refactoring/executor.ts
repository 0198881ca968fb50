/*
 * Carries out a refactoring plan on the copy: each step's edit is computed, written through the
 * lease, shown to the language servers and verified before the next step starts. `RefactoringRun`
 * holds the state of one computation: the texts as first read and as they are now, and the
 * documents that the servers have open. A file is read through it before it is changed, since that
 * read fixes the baseline for the final diff. After waits, `current` stops a call that has ended.
 * The executor joins steps, call graphs and reports into one result.
 */
import type { LeaseAnswer, LeaseFile } from '#contracts/shared/ai-tasks/leases.ts';
import {
  isIdeRefactoringPlan,
  type IdeRefactoringPlan,
  type IdeRefactoringStep,
} from '#contracts/shared/ai-tasks/refactoring/plan.ts';
import {
  IDE_REFACTORING_RESULT_SCHEMA,
  isIdeRefactoringResult,
  type IdeRefactoringResult,
} from '#contracts/shared/ai-tasks/refactoring/result.ts';
import type {
  IdeDependencyGraph,
  IdeTextEdit,
  IdeVerification,
  IdeWorkspaceEdit,
} from '#contracts/shared/ai-tasks/refactoring/values.ts';
import type { LspDocument } from '#contracts/shared/lsp/records.ts';
import { IdeToolError } from '#core/shared/ide/ide-tool-error.ts';
import path from 'node:path';
import { checkCurrent } from '../call.ts';
import { IdeRefactoringError } from '../edits/errors.ts';
import {
  applyIdeTextEdits,
  type DocumentChange,
  ideSnapshotDiff,
  snapshotRelativePath,
  validateIdeRefactoringVerification,
  validateIdeWorkspaceEdit,
} from '../edits/workspace-edit.ts';
import { ideIdentifierAt } from '../reads/identifiers.ts';
import { documentOf } from '../reads/project-source.ts';
import { ideReferenceDocuments } from '../reads/warm-up.ts';
import { CapturedTexts, valueOfLease } from './captured-texts.ts';
import { collectIdeDependencyGraph, type RefactoringTarget } from './dependency-graph.ts';
import type { RefactoringExecution } from './execution.ts';
import { confirmTarget, originEdit, stepEdit, symbolsOf } from './operations.ts';
import { snapshotSource } from './snapshot-source.ts';

const NO_GRAPH: IdeDependencyGraph = Object.freeze({ nodes: [], edges: [] });

type StepResult = IdeRefactoringResult['steps'][number];

/** Gives a failure the step that it happened in, so that the window can show it there. */
async function inStep<Value>(step: string, work: () => Promise<Value>): Promise<Value> {
  try {
    return await work();
  } catch (error) {
    // A refusal without a step id is wrapped once; one that already names its step, and errors of
    // other kinds, pass unchanged.
    const isRefusal = error instanceof IdeToolError || (error instanceof IdeRefactoringError && error.id === undefined);
    // A call that was cancelled says so itself.
    if (!isRefusal || error.code === 'ide_call_cancelled') throw error;
    throw new IdeRefactoringError(error.code, error.message, step);
  }
}

/** One refactoring at work. */
class RefactoringRun {
  readonly #execution: RefactoringExecution;
  readonly #texts = new CapturedTexts();
  /**
   * Paths of the documents shown to the servers, which decide between opening, changing and
   * releasing.
   */
  readonly #opened = new Set<string>();

  constructor(execution: RefactoringExecution) {
    this.#execution = execution;
  }

  get texts(): CapturedTexts {
    return this.#texts;
  }

  /**
   * An arrow function, because it is passed on as a bare callback and would lose `this` as a
   * method.
   */
  current = (): void => checkCurrent(this.#execution);

  async document(relative: string): Promise<LspDocument> {
    const text = await this.#read(relative);
    if (text === null) {
      throw new IdeRefactoringError('ide_refactoring_symbol_missing', 'Target document does not exist');
    }
    return this.#documentOf(relative, text);
  }

  /** Computes a step's edit and makes it. */
  async step(step: IdeRefactoringStep): Promise<IdeWorkspaceEdit> {
    const { languages, root } = this.#execution;
    const edit = await inStep(step.id, async () => {
      const document = await this.document(step.target.path);
      await this.#show(document);
      // Its edits are taken as they stand, also where no symbol is.
      if (step.operation.kind !== 'textEdit') {
        const symbols = await symbolsOf(languages, document);
        this.current();
        confirmTarget(symbols, step.target);
        // Comes before the edit is asked for: a server that has not seen a file may leave its uses
        // out of the edit.
        await this.#warmUp(document, step);
      }
      const answered = await stepEdit(languages, document, root, step);
      this.current();
      return answered;
    });
    await this.#apply(edit);
    return edit;
  }

  async graph(targets: readonly RefactoringTarget[]): Promise<IdeDependencyGraph> {
    const { languages, root } = this.#execution;
    try {
      return await collectIdeDependencyGraph(languages, root, targets, (each) => this.document(each), this.current);
    } catch {
      // Throws for a call that has ended, which would otherwise pass as an empty graph.
      this.current();
      // It explains the plan, and no step depends on it. Some servers know no calls.
      return NO_GRAPH;
    }
  }

  /** Where the symbols of the steps stand by now. One that is gone has no place. */
  async targetsNow(steps: readonly IdeRefactoringStep[]): Promise<RefactoringTarget[]> {
    const found: RefactoringTarget[] = [];
    for (const { operation, target } of steps) {
      // A moved symbol is sought in the destination file and a renamed one under its new name;
      // other steps leave both as planned.
      const file = operation.kind === 'move' ? operation.destination : target.path;
      const symbol = operation.kind === 'rename' ? operation.newName : target.symbol;
      if ((await this.#read(file)) === null) continue;
      const document = await this.document(file);
      await this.#show(document);
      const places = (await symbolsOf(this.#execution.languages, document)) ?? [];
      this.current();
      const { line } = target.range.start;
      const [nearest] = places
        .filter(({ name }) => name === symbol)
        .toSorted((one, other) => Math.abs(one.start.line - line) - Math.abs(other.start.line - line));
      if (nearest) found.push({ path: file, symbol, range: { start: nearest.start, end: nearest.start } });
    }
    return found;
  }

  #documentOf(relative: string, text: string): LspDocument {
    const { root } = this.#execution;
    return documentOf(path.join(root, ...relative.split('/')), text, root);
  }

  /**
   * Reads past the captured texts, so files that are merely scanned for a name become no baselines
   * and use none of the budget for files.
   */
  #lease = (relative: string): Promise<LeaseAnswer<LeaseFile>> => {
    const { files, owner, leaseId } = this.#execution;
    return files.readFile(owner, leaseId, relative);
  };

  async #read(relative: string): Promise<string | null> {
    const known = this.#texts.get(relative);
    // Null is a known answer too, for a file that does not exist; only undefined leads to a read.
    if (known !== undefined) return known;
    const answer = await this.#lease(relative);
    this.current();
    const isMissing = !answer.ok && answer.code === 'workspace_file_missing';
    // Just a missing file becomes null. Any other refusal throws, so an unreadable file is not
    // taken for an absent one.
    const text = isMissing ? null : valueOfLease(answer).content;
    // Later reads return above and do not get here; a second capture would overwrite the baseline
    // with changed text.
    this.#texts.capture(relative, text);
    return text;
  }

  /** Lets the language servers have a document's present text. */
  async #show(document: LspDocument): Promise<void> {
    const { languages } = this.#execution;
    const isKnown = this.#opened.has(document.filePath);
    this.#opened.add(document.filePath);
    await (isKnown ? languages.change(document) : languages.open(document));
    this.current();
  }

  async #warmUp(target: LspDocument, step: IdeRefactoringStep): Promise<void> {
    const { root, signal, isCurrent } = this.#execution;
    const unavailable = (message: string): never => {
      throw new IdeRefactoringError('ide_refactoring_warmup_unavailable', message);
    };
    const identifier =
      ideIdentifierAt(target.text, step.target.range.start) ??
      unavailable('The step target is not an identifier whose uses can be proven complete');
    const source = snapshotSource(this.#lease, root, step.id);
    // Checked in `finally`, so that a call that has ended reports this and not the error the scan
    // failed with.
    const documents = await ideReferenceDocuments(source, target, identifier, signal, isCurrent).finally(this.current);
    // Waits for all, so no document is still on its way when a failure is thrown.
    const shown = await Promise.allSettled(documents.map((document) => this.#show(document)));
    this.current();
    if (shown.some(({ status }) => status === 'rejected')) {
      unavailable('The language server did not accept every document that mentions the symbol');
    }
  }

  async #apply(edit: IdeWorkspaceEdit): Promise<void> {
    // Comes before the first write, so an edit that is refused here leaves the copy untouched.
    validateIdeWorkspaceEdit(edit);
    for (const [uri, edits] of Object.entries(edit.changes ?? {})) await this.#changeText(uri, edits);
    // One after another and in the given order: text edits for a created or renamed file need that
    // file to be there.
    for (const change of edit.documentChanges ?? []) {
      if ('textDocument' in change) await this.#changeText(change.textDocument.uri, change.edits);
      else await this.#changeResource(change);
    }
  }

  async #changeText(uri: string, edits: readonly IdeTextEdit[]): Promise<void> {
    const { files, owner, leaseId, root } = this.#execution;
    const relative = snapshotRelativePath(root, uri);
    const text = await this.#read(relative);
    if (text === null) throw new IdeRefactoringError('ide_refactoring_edit_invalid', 'Edit target does not exist');
    const content = applyIdeTextEdits(text, edits);
    valueOfLease(await files.writeFile(owner, leaseId, { path: relative, content }));
    await this.#execution.changed();
    this.current();
    // Set only after the write was accepted, so a refusal does not leave a text here that the copy
    // lacks.
    this.#texts.set(relative, content);
    await this.#show(this.#documentOf(relative, content));
  }

  async #changeResource(change: Exclude<DocumentChange, { readonly textDocument: unknown }>): Promise<void> {
    const { files, owner, leaseId, root } = this.#execution;
    const isRename = change.kind === 'rename';
    const source = snapshotRelativePath(root, isRename ? change.oldUri : change.uri);
    const target = isRename ? snapshotRelativePath(root, change.newUri) : null;
    // Both paths are read before the change to capture their baselines. Without one, the target
    // would be missing from the list of changed files, which is built from baselines.
    const text = await this.#read(source);
    if (target !== null) await this.#read(target);
    // Any option that is true is refused, `ignoreIfExists` included, and this happens before the
    // copy is touched.
    if (Object.values(change.options ?? {}).includes(true)) {
      throw new IdeRefactoringError(
        'ide_refactoring_edit_invalid',
        'Overwrite and recursive resource edits are unsupported',
      );
    }
    const edit =
      change.kind === 'rename'
        ? { kind: change.kind, path: source, newPath: target! }
        : { kind: change.kind, path: source };
    valueOfLease(await files.mutateSnapshotFile(owner, leaseId, edit));
    await this.#execution.changed();
    this.current();
    if (change.kind !== 'create') this.#hide(source);
    // After a rename from `a` to a new `b`, `b` has the text and `a` is null, so both count as
    // changed.
    if (target !== null) this.#texts.set(target, text);
    this.#texts.set(source, change.kind === 'create' ? '' : null);
    // A created file is not shown yet; its first text edit opens it.
    if (target !== null && text !== null) await this.#show(this.#documentOf(target, text));
  }

  /** A server that still held the file would go on to count it. */
  #hide(relative: string): void {
    const { filePath } = this.#documentOf(relative, '');
    if (this.#opened.delete(filePath)) this.#execution.languages.release(filePath);
  }
}

/**
 * Computes an agent's refactoring plan in the agent's copy of the project, step by step, with the language servers' own
 * edits. The person's files are never written. It keeps nothing between calls.
 */
export class IdeRefactoringExecutor {
  /** Without a selection all steps are made. */
  async compute(
    plan: IdeRefactoringPlan,
    execution: RefactoringExecution,
    selectedSteps?: readonly string[],
  ): Promise<IdeRefactoringResult> {
    if (!isIdeRefactoringPlan(plan)) throw new IdeToolError('ide_refactoring_invalid', 'The plan is not valid');
    const selected = selectedSteps ?? plan.steps.map(({ id }) => id);
    // Steps run in the order of the selection, not of the plan. Unknown ids drop out and shorten
    // the list: `['a', 'x']` finds one step for two ids. `['a', 'a']` finds two, but its set has
    // one member. Both are refused.
    const steps = selected.flatMap((id) => plan.steps.find((step) => step.id === id) ?? []);
    if (steps.length !== selected.length || new Set(selected).size !== selected.length) {
      throw new IdeToolError('ide_refactoring_invalid', 'The selected steps are not distinct steps of the plan');
    }
    const run = new RefactoringRun(execution);
    const { root, originRoot } = execution;
    run.current();
    // Must come before the first step, while the planned positions still hold.
    const graphBefore = await run.graph(steps.map(({ target }) => target));
    const results: StepResult[] = [];
    for (const step of steps) {
      const edit = await run.step(step);
      results.push({
        id: step.id,
        manual: step.operation.kind === 'textEdit',
        edit: originEdit(edit, root, originRoot),
        verification: await this.#verify(execution, run, false),
      });
    }
    const graphAfter = await run.graph(await run.targetsNow(steps));
    const verification = await this.#verify(execution, run, true);
    const baselines = run.texts.baselines();
    const { build, tests } = verification;
    const result = {
      schema: IDE_REFACTORING_RESULT_SCHEMA,
      plan: { ...plan, graphBefore, graphAfter },
      selectedSteps: selected,
      // The build and the tests judge the steps together.
      steps: results.map((step) => ({ ...step, verification: { ...step.verification, build, tests } })),
      edit: ideSnapshotDiff(originRoot, baselines, run.texts.current),
      baselines,
      verification,
    };
    // Its parts stand in it more than once.
    const own: unknown = JSON.parse(JSON.stringify(result));
    // Checked on the JSON copy, the form that is returned; members that were undefined are gone
    // from it.
    if (!isIdeRefactoringResult(own)) {
      throw new IdeToolError('ide_refactoring_budget', 'The refactoring exceeds what can be reviewed');
    }
    return own;
  }

  async #verify(execution: RefactoringExecution, run: RefactoringRun, isWhole: boolean): Promise<IdeVerification> {
    // Changes are measured against the baselines, so the report for a second step covers what the
    // first one changed too.
    const report = await execution.verify(run.texts.changed(), isWhole);
    run.current();
    validateIdeRefactoringVerification(report);
    return report;
  }
}
