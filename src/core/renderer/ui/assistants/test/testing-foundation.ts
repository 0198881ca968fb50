/** What the testing assistant does with agents and with the window's tests. */
import { ideAssistantRevision, type IdeAssistantCommand } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { IdeRuntimeKind, IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { IDE_TESTING_LIMITS as LIMITS, MAX_TEST_MESSAGE_CHARS } from '#contracts/shared/developer/test/limits.ts';
import type { TestRepeatOptions } from '#contracts/shared/developer/test/requests.ts';
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { TestRunnerId, TestRunScope } from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { AssistantTasks } from '../../../model/assistants/contract.ts';
import { absolutePath, isFailure, type TestRepetitionOutcome } from '../../../model/developer/test/contract.ts';
import type { TestProjectModel } from '../../../model/developer/test/project-model.ts';
import type { pickDialog } from '../../dialogs/pick-dialog.ts';
import type { IdeTestFailureReport } from './test-failure-report.ts';

/**
 * Begins with a full stop because launch appends it directly to the revision.
 */
const INSTRUCTION =
  '. Explain failures as ide.test-failure@1 with this revision and exact testId; include actual ' +
  'source/assertion/stack/diff facts. For Cover return candidateJSON as ide.generated-test@1 for this revision, ' +
  'matching project fixtures and uncovered lines. Stage only its full test file in the isolated lease; canonical host ' +
  'coverage/mutation verification is mandatory before Apply.';
const FIX_INTENT = 'Prepare a fix for the evidenced classification, preserving expected behavior';
const MAX_HINT = 8192;
/**
 * Typed as unknown so that includes also accepts the undefined runner of a file the model does not
 * know.
 */
const REPEATABLE: readonly unknown[] = ['go-test', 'vitest'];

export type TestingCommand = Extract<IdeAssistantCommand, 'explain-test-failure' | 'cover-tests'>;

export interface AffectedTest {
  readonly scope: Pick<TestRunScope, 'path'>;
  readonly reason: string;
}

export interface TestRepetition {
  readonly seed: number;
  /** The ids of the tests, as they ran. */
  readonly order: readonly string[];
  readonly parallelism: number;
  readonly outcome: TestRepetitionOutcome;
  readonly runId: string;
  readonly output: string;
}

interface ReviewedEdit {
  readonly edit: unknown;
  readonly computedBaselines: readonly { readonly filePath: string }[];
  readonly label: string;
}

interface TestVerification {
  readonly status: 'passed' | 'failed' | 'unverified';
  readonly summary: string;
}

/**
 * The type parameter ties the two ends together: review receives the very type of edit that
 * preparedEdit delivers.
 */
export interface TestingFoundationPorts<Edit extends ReviewedEdit = ReviewedEdit> {
  /** The project with its open documents; null without a project, and with more documents than a task may have. */
  origin(): IdeRuntimeOrigin | null;
  /** Whether the origin is what it was when it was captured. */
  isLive(origin: IdeRuntimeOrigin): boolean;
  readonly tasks: AssistantTasks;
  preparedEdit(taskId: string): Promise<Edit>;
  verification(taskId: string): Promise<TestVerification>;
  /** The window's review of edits. It is always shown. */
  review(edit: Edit, verification: TestVerification): Promise<string>;
  readonly workflow: {
    readonly model: Pick<TestProjectModel, 'paths' | 'file'>;
    runFileAndWait(
      filePath: string,
      runner: TestRunnerId | null,
      signal: AbortSignal,
      repeat?: TestRepeatOptions,
    ): Promise<TestRunResult>;
  };
  coverageForDocument(path: string): {
    readonly state: string;
    readonly lines: readonly { readonly line: number; readonly status: string }[];
  } | null;
  readonly choose: typeof pickDialog;
  /** Of the window. */
  readonly signal: AbortSignal;
  readonly platform: string;
}

export interface TestingTaskResult {
  readonly taskId: string;
  readonly result: unknown;
  readonly origin: IdeRuntimeOrigin;
}

/** The project-relative path of a file's URI; null for one outside the project, and for anything else. */
export function relativeUri(root: string, uri: string, platform: string): string | null {
  if (!URL.canParse(uri)) return null;
  const { protocol, host, pathname } = new URL(uri);
  if (protocol !== 'file:') return null;
  let path: string;
  try {
    // Malformed escapes such as %zz make the decoding throw, which counts as no path.
    path = decodeURIComponent(pathname);
  } catch {
    return null;
  }
  // A drive path arrives as /c:/p/a.ts. Only the slash before the drive letter goes, leaving
  // c:/p/a.ts.
  path = path.replace(/^\/(?=[A-Za-z]:)/, '');
  const file = (host ? `//${host}${path}` : path).replaceAll('\\', '/');
  // Ends in exactly one slash, so that with the root /p a file in /project is not taken for one
  // inside.
  const prefix = `${root.replaceAll('\\', '/').replace(/\/$/, '')}/`;
  const comparable = (text: string): string => (platform === 'win32' ? text.toLowerCase() : text);
  if (!comparable(file).startsWith(comparable(prefix))) return null;
  // Cut from the original text, not the lowercased one, so the file keeps its own case on Windows.
  const relative = file.slice(prefix.length);
  // Decoding can bring back parent segments: /p/..%2Fx passes the prefix test but leaves ../x, so
  // the remainder is checked by itself.
  return isWorkspaceRelativePath(relative) ? relative : null;
}

export class TestingFoundation<Edit extends ReviewedEdit = ReviewedEdit> {
  readonly #ports: TestingFoundationPorts<Edit>;

  constructor(ports: TestingFoundationPorts<Edit>) {
    this.#ports = ports;
  }

  get isCoverable(): boolean {
    return this.#ports.tasks.supported('cover-tests');
  }

  get isExplainable(): boolean {
    return this.#ports.tasks.supported('explain-test-failure');
  }

  /** What a command is about from now on. */
  capture(): IdeRuntimeOrigin {
    const origin = this.#ports.origin();
    if (!origin || !this.#ports.isLive(origin)) throw new Error('ide_testing_source_unavailable');
    return origin;
  }

  /**
   * Used again after waits, because the project or its documents may have changed in the meantime.
   */
  assertLive(origin: IdeRuntimeOrigin): void {
    if (!this.#ports.isLive(origin)) throw new Error('ide_testing_source_stale');
  }

  async launch(
    command: TestingCommand,
    kind: IdeRuntimeKind,
    data: unknown,
    signal: AbortSignal,
  ): Promise<TestingTaskResult> {
    // The task gets a fresh origin rather than one from the caller. It is returned with the
    // result, so that callers check and review against what the agent was really given.
    const origin = this.capture();
    const source = captureIdeRuntimeSource(kind, origin, data);
    if (!source) throw new Error('ide_testing_source_unavailable');
    const instruction = `${command}. Use canonical subject revision ${ideAssistantRevision(origin)}${INSTRUCTION}`;
    const task = await this.#ports.tasks.launch(command, { origin, sources: [source], instruction });
    // A failed cancellation is swallowed, so the caller sees the reason of the abort and no
    // unhandled rejection arises.
    const cancel = (): void => void task.cancel().catch(() => undefined);
    // The signal may have aborted while the task was being launched. The listener below would miss
    // that, so the task is cancelled here.
    if (signal.aborted) cancel();
    signal.addEventListener('abort', cancel, { once: true });
    try {
      // Stands inside the try so that the listener is removed on this way out too.
      signal.throwIfAborted();
      const result = await task.result;
      // A task may still deliver after an abort. Its result is then dropped, as is one for a
      // project that has since changed.
      signal.throwIfAborted();
      this.assertLive(origin);
      return { taskId: task.taskId, result, origin };
    } finally {
      // The signal can outlive the task, as the assistant's does. A listener left behind would
      // cancel a finished task at a later abort.
      signal.removeEventListener('abort', cancel);
    }
  }

  async review(taskId: string, origin: IdeRuntimeOrigin): Promise<string> {
    // Taken off their object and called without it, so an implementation of these ports must not
    // rely on this.
    const { preparedEdit, verification, review } = this.#ports;
    this.assertLive(origin);
    const edit = await preparedEdit(taskId);
    const verified = await verification(taskId);
    // Refuses when the edit is no longer the prepared one.
    await preparedEdit(taskId);
    // The waits above leave time for edits, so the origin is checked once more right before the
    // review.
    this.assertLive(origin);
    return await review(edit, verified);
  }

  async chooseAffected(selected: readonly AffectedTest[], all: number): Promise<'affected' | 'all' | 'cancel'> {
    // One line for each file, with the reason why it was selected.
    const reasons = selected.map(({ scope, reason }) => `${scope.path}: ${reason}`).join('\n');
    const affected = {
      value: 'affected',
      label: () => `${t('tests.aiRunAffected')} (${selected.length})`,
      hint: reasons.slice(0, MAX_HINT),
    };
    // An answer that runs nothing is none.
    const isAny = selected.length > 0;
    const every = {
      value: 'all',
      label: () => `${t('tests.runAll')} (${all})`,
      ...(!isAny && { hint: t('tests.affectedNone') }),
    };
    // With nothing selected, running all is the only option, and its hint says that no test is
    // affected.
    const answer = await this.#ports.choose(() => t('tests.aiRunAffected'), isAny ? [affected, every] : [every], {
      signal: this.#ports.signal,
    });
    // A dismissed dialog, or any other value, counts as cancelling.
    return answer === 'affected' || answer === 'all' ? answer : 'cancel';
  }

  /** One file after another, as long as the project and its open documents stay what they were. */
  async runScopes(
    scopes: readonly Pick<TestRunScope, 'path'>[],
    captured: IdeRuntimeOrigin,
    signal: AbortSignal,
  ): Promise<void> {
    for (const { path } of scopes) {
      signal.throwIfAborted();
      // Compared by content, so an equal origin built anew still passes. A closed project gives
      // null, which differs from any captured origin. The check comes before each file, not after
      // the last.
      if (JSON.stringify(this.#ports.origin()) !== JSON.stringify(captured))
        throw new Error('ide_testing_source_stale');
      await this.#run(captured.projectId, path, this.#ports.workflow.model.file(path)?.runner ?? null, signal);
    }
  }

  async fix(report: IdeTestFailureReport, captured: IdeRuntimeOrigin, signal: AbortSignal): Promise<void> {
    // No wait lies between this check and the capture inside launch, so both see the same state.
    this.assertLive(captured);
    const data = { report, intent: FIX_INTENT };
    // Uses the command for explaining, with the intent to fix in its data. The task's result is
    // ignored: only its prepared edit matters.
    const { taskId, origin } = await this.launch('explain-test-failure', 'test.result', data, signal);
    if ((await this.review(taskId, origin)) !== 'applied') return;
    // The first assertion or stack in the report's order wins. For an output in a.ts followed by a
    // stack in b.ts, b.ts is run; with the output alone, a.ts is.
    const fact = report.facts.find(({ kind }) => kind === 'assertion' || kind === 'stack') ?? report.facts[0];
    if (fact) await this.#run(origin.projectId, fact.path, null, signal);
  }

  /** The generated test is offered only once the host has seen that it covers something and finds a fault. */
  async cover(path: string, captured: IdeRuntimeOrigin, signal: AbortSignal, wanted?: number): Promise<void> {
    this.assertLive(captured);
    const coverage = this.#ports.coverageForDocument(path);
    // Missing coverage is refused like outdated coverage, since its line numbers could not be
    // relied on.
    if (coverage?.state !== 'current') throw new Error('ide_test_coverage_stale');
    const uncovered = coverage.lines.filter(({ status }) => status === 'uncovered').map(({ line }) => line);
    // The wanted line goes first so that the limit below cannot cut it off: 3, 5, 9 with 5 wanted
    // becomes 5, 3, 9. A wanted line that is not uncovered, or none, leaves the order as it was.
    const lines = [...uncovered.filter((line) => line === wanted), ...uncovered.filter((line) => line !== wanted)];
    const files = this.#ports.workflow.model.paths().map(({ runner, path: file }) => ({ runner, path: file }));
    const data = { path, lines: lines.slice(0, LIMITS.tests), tests: files };
    const { taskId, origin } = await this.launch('cover-tests', 'coverage.file', data, signal);
    const { status } = await this.#ports.verification(taskId);
    // Stops before the review, so the user is not shown an unverified test.
    if (status !== 'passed') throw new Error('ide_generated_test_unverified');
    // Read before the review, because these paths tell what to run once the edit is applied.
    const { computedBaselines } = await this.#ports.preparedEdit(taskId);
    if ((await this.review(taskId, origin)) !== 'applied') return;
    for (const { filePath } of computedBaselines) {
      // These paths are handed on as they are, without the project root that #run puts in front.
      await this.#ports.workflow.runFileAndWait(filePath, null, signal);
    }
  }

  canRepeat({ location }: TestResultNode): boolean {
    return location !== null && REPEATABLE.includes(this.#ports.workflow.model.file(location.path)?.runner);
  }

  async repeat(
    node: TestResultNode,
    { seed, parallelism }: TestRepeatOptions,
    captured: IdeRuntimeOrigin,
    signal: AbortSignal,
  ): Promise<TestRepetition> {
    this.assertLive(captured);
    const path = node.location?.path;
    const runner = path === undefined ? undefined : this.#ports.workflow.model.file(path)?.runner;
    // The file must have a known runner from the list, as the seed and parallelism are passed to
    // it.
    if (path === undefined || !runner || !REPEATABLE.includes(runner)) {
      throw new Error('ide_flaky_configuration_unavailable');
    }
    // Runs the whole file and not just the test, as the order of its neighbours is part of what is
    // observed.
    const run = await this.#run(captured.projectId, path, runner, signal, { seed, parallelism });
    const order: string[] = [];
    // Stays so when the new run does not contain the test, or gives it a status that is neither
    // passed nor a failure.
    let outcome: TestRepetition['outcome'] = 'unavailable';
    // Visits parents before children. Groups are walked through but only tests enter the order.
    const visit = (each: TestResultNode): void => {
      if (each.kind === 'test') order.push(each.id);
      if (each.id === node.id) {
        outcome = each.status === 'passed' ? 'passed' : isFailure(each.status) ? 'failed' : 'unavailable';
      }
      each.children.forEach(visit);
    };
    run.roots.forEach(visit);
    // A root's message stands in only when its output is null or undefined; an empty output is
    // kept.
    const output = run.roots.map((root) => root.output ?? root.message ?? '').join('\n');
    return {
      seed,
      order: order.slice(0, LIMITS.tests),
      parallelism,
      outcome,
      runId: run.ref.runId,
      output: output.slice(0, MAX_TEST_MESSAGE_CHARS),
    };
  }

  #run(
    root: string,
    path: string,
    runner: TestRunnerId | null,
    signal: AbortSignal,
    repeat?: TestRepeatOptions,
  ): Promise<TestRunResult> {
    return this.#ports.workflow.runFileAndWait(absolutePath(root, path), runner, signal, repeat);
  }
}
