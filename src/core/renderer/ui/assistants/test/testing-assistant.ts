/*
 * Turns requests about test results into work for the testing foundation, and checks an agent's
 * answer before handing it on. An explanation must come from explain before it can be fixed,
 * because the origin it was made for is remembered there by object and looked up again by fix.
 * Agent tasks and test runs get the signal of one controller, so disposal cancels them and
 * switches the offers off. The builder puts one assistant on two surfaces and ties its life to an
 * outer signal.
 */
import { ideAssistantRevision } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { TestRepeatOptions } from '#contracts/shared/developer/test/requests.ts';
import type { TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TestFailureExplanation, TestingAssistant } from '../../../model/developer/test/contract.ts';
import { isIdeTestFailureReport, type IdeTestFailureReport } from './test-failure-report.ts';
import type { AffectedTest, TestingFoundation, TestRepetition } from './testing-foundation.ts';

export interface TestingAssistantPorts {
  readonly foundation: TestingFoundation;
  /** Project-relative paths of what was changed since the tests last ran. */
  changedFiles(): readonly string[];
  /** The oldest first. */
  history(): readonly TestRunResult[];
  testFiles(): readonly { readonly path: string }[];
}

/** Helps with the tests of a window. Running those that a change concerns needs no agent. */
export class IdeTestingAssistant implements TestingAssistant {
  readonly #ports: TestingAssistantPorts;
  /**
   * Aborted by dispose and never renewed, so a disposed assistant stays unusable.
   */
  readonly #ended = new AbortController();
  /** What each explanation was made for. */
  readonly #explained = new WeakMap<TestFailureExplanation, IdeRuntimeOrigin>();

  constructor(ports: TestingAssistantPorts) {
    this.#ports = ports;
  }

  /** Without a kind it is the question whether tests can be written for uncovered lines. */
  enabled(kind?: 'explain' | 'affected'): boolean {
    if (this.#ended.signal.aborted) return false;
    const { foundation, testFiles } = this.#ports;
    if (kind === 'affected') return testFiles().length > 0;
    return kind === 'explain' ? foundation.isExplainable : foundation.isCoverable;
  }

  async explain(node: TestResultNode): Promise<IdeTestFailureReport> {
    const { foundation, history } = this.#ports;
    // History runs from oldest to newest, so the search from the end picks the latest run whose
    // tree holds the node.
    const run = history().findLast(({ roots }) => roots.some((root) => holds(root, node.id)));
    if (!run) throw new Error('ide_testing_source_unavailable');
    const { runId } = run.ref;
    // The subtree is left out, so the agent's data describes this node alone.
    const { children: _, ...test } = node;
    const data = { runId, testId: node.id, scope: run.scope, test };
    const { result, origin } = await foundation.launch('explain-test-failure', 'test.result', data, this.#ended.signal);
    // A well-formed report is not enough: it must also name the same run, test and revision, or an
    // answer about another state would be shown as this one's.
    const isAnswer =
      isIdeTestFailureReport(result) &&
      result.runId === runId &&
      result.testId === node.id &&
      result.revision === ideAssistantRevision(origin);
    if (!isAnswer) throw new Error('ide_action_report_invalid');
    // The key is the report object itself, so fix refuses a copy with equal contents. Weak keys
    // let dropped reports be collected.
    this.#explained.set(result, origin);
    return result;
  }

  async fix(report: TestFailureExplanation): Promise<void> {
    const origin = this.#explained.get(report);
    // The shape is tested again because the parameter has the wider type, and the foundation's fix
    // needs the full report.
    if (!origin || !isIdeTestFailureReport(report)) throw new Error('ide_testing_source_stale');
    await this.#ports.foundation.fix(report, origin, this.#ended.signal);
  }

  async runAffected(): Promise<void> {
    const { foundation, testFiles } = this.#ports;
    // Captured before the dialog opens, so a project change while the user is choosing stops the
    // run before its first file.
    const captured = foundation.capture();
    const selected = this.#affected();
    const all = testFiles();
    const choice = await foundation.chooseAffected(selected, all.length);
    if (choice === 'cancel') return;
    const scopes = choice === 'all' ? all : selected.map(({ scope }) => scope);
    await foundation.runScopes(scopes, captured, this.#ended.signal);
  }

  async cover(path: string, line: number): Promise<void> {
    const { foundation } = this.#ports;
    await foundation.cover(path, foundation.capture(), this.#ended.signal, line);
  }

  canRepeat(node: TestResultNode): boolean {
    return !this.#ended.signal.aborted && this.#ports.foundation.canRepeat(node);
  }

  /** Runs a test's file again, to show that its outcome depends on the order or on what runs beside it. */
  repeat(node: TestResultNode, configuration: TestRepeatOptions): Promise<TestRepetition> {
    const { foundation } = this.#ports;
    return foundation.repeat(node, configuration, foundation.capture(), this.#ended.signal);
  }

  dispose(): void {
    // This error is the abort reason, so a pending launch rejects with it.
    this.#ended.abort(new Error('ide_test_run_cancelled'));
  }

  /** The changed test files, and those whose last coverage touches a changed file. */
  #affected(): AffectedTest[] {
    const { changedFiles, testFiles, history } = this.#ports;
    const changed = new Set(changedFiles());
    // Without changes nothing can be affected, and the history need not be searched.
    if (changed.size === 0) return [];
    return testFiles().flatMap(({ path }) => {
      if (changed.has(path)) return [{ scope: { path }, reason: t('tests.affectedChanged') }];
      // Only the latest run of exactly this file with coverage counts. If an older run touched the
      // change but this one does not, the test is not selected.
      const run = history().findLast(({ scope, coverage }) => scope.path === path && coverage);
      const touched = run?.coverage?.report.files.find(
        (file) => changed.has(file.path) && file.lines.some(({ hits }) => hits > 0),
      );
      return touched ? [{ scope: { path }, reason: t('tests.affectedCovers', { path: touched.path }) }] : [];
    });
  }
}

/**
 * Looks at the node itself and then depth first through its descendants, so a group's id is found
 * as well as a test's.
 */
function holds(node: TestResultNode, id: string): boolean {
  return node.id === id || node.children.some((child) => holds(child, id));
}

/** Where the assistant's offers are drawn. Null takes them away. */
export interface TestingSurface {
  attachAi(assistant: TestingAssistant | null): void;
}

/** It ends with the signal, or before. */
export function buildIdeTestingAssistant(
  ports: TestingAssistantPorts,
  surfaces: { readonly testing: TestingSurface; readonly peek: TestingSurface },
  signal: AbortSignal,
): { readonly assistant: IdeTestingAssistant; dispose(): void } {
  const assistant = new IdeTestingAssistant(ports);
  const attach = (value: IdeTestingAssistant | null): void => {
    surfaces.testing.attachAi(value);
    surfaces.peek.attachAi(value);
  };
  let isDisposed = false;
  const dispose = (): void => {
    // Both the signal and the owner may call this. A second call must not detach an assistant that
    // was attached to the surfaces later.
    if (isDisposed) return;
    isDisposed = true;
    signal.removeEventListener('abort', dispose);
    attach(null);
    assistant.dispose();
  };
  attach(assistant);
  // A signal that has already aborted fires no further event, so disposal has to be called
  // directly.
  if (signal.aborted) dispose();
  else signal.addEventListener('abort', dispose, { once: true });
  return { assistant, dispose };
}
