/*
 * Shows the outcome of the current test run, or of an earlier one picked from the history, with
 * its actions, notices and result tree. Snapshots come in through setState, and each change leads
 * to refresh, which rebuilds everything around the tree from the stored state. The tree is redrawn
 * only when the shown result changes or the labels are refreshed. Sending failures to the agent is
 * the one asynchronous path; it checks generation and snapshot before it reports, so an old answer
 * cannot mark a newer run.
 */
import type { TestArtifact, TestResultNode, TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  isUnderWay,
  type TestControllerSnapshot,
  type TestHandoffOutcome,
} from '../../../model/developer/test/contract.ts';
import { outcomeOfBatch, type TestBatch } from '../../../model/developer/test/test-batch-outcome.ts';
import { stateOfResult } from '../../../model/developer/test/test-file-tree.ts';
import { element } from '../../kit/element.ts';
import type { IconName } from '../../kit/icon.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { WorkbenchView } from '../../panels/contract.ts';
import { durationText, failureTexts, stateLabel, testingFailureText } from './test-labels.ts';
import { TestResultTree } from './test-result-tree.ts';
import './testing.css';

/**
 * Each port is optional. An action whose port is absent is left out of the row of buttons.
 */
export interface TestResultsPorts {
  readonly stop?: () => unknown;
  readonly rerun?: () => unknown;
  /** Answers whether there is a terminal to show. */
  readonly revealTerminal?: () => boolean;
  /** The files that the shown run is one of. */
  readonly batch?: () => TestBatch | undefined;
  readonly stageFailures?: (state: TestControllerSnapshot) => Promise<TestHandoffOutcome>;
  /** Whether anybody would take the failures. */
  readonly hasAgent?: () => boolean;
  readonly openTest?: (node: TestResultNode, result: TestRunResult) => void;
}

type ArtifactOpener = (artifact: TestArtifact, result: TestRunResult) => void;

const ARTIFACT_ICONS = { trace: 'history', image: 'image', text: 'file' } as const;

/** The tab "Tests" of the bottom panel: the run that is shown, or an earlier one. */
export class TestResultsPanel implements WorkbenchView {
  readonly #ports: TestResultsPorts;
  readonly #historyEl = element('select', {
    class: 'v-select v-auto',
    onchange: () => {
      // The option for the current run has an empty value, which becomes null here.
      this.#selectedRun = this.#historyEl.value || null;
      this.refresh();
    },
  });
  readonly #summaryEl = element('div', { class: 'test-results-summary', role: 'status', 'aria-live': 'polite' });
  readonly #actionsEl = element('div', { class: 'test-results-actions' });
  readonly #statesEl = element('div', { class: 'test-results-states' });
  /**
   * The arrow function looks up the port at the time of the click. Field initialisers run before
   * the constructor body, so #ports is not yet set at this point.
   */
  readonly #tree = new TestResultTree((node, result) => this.#ports.openTest?.(node, result));
  readonly el = element(
    'section',
    { class: 'test-results', role: 'region' },
    this.#historyEl,
    this.#summaryEl,
    this.#actionsEl,
    this.#statesEl,
    this.#tree.el,
  );
  #state: TestControllerSnapshot | null = null;
  #getHistory: () => readonly TestRunResult[] = () => [];
  /** The id of the run chosen in the picker; null for the current one. */
  #selectedRun: string | null = null;
  #artifactOpener: ArtifactOpener | undefined;
  /**
   * True from the click until the handoff has ended or a new generation begins. It disables the
   * button and blocks a second handoff.
   */
  #handoffPending = false;
  #handoffMessage: string | null = null;

  constructor(ports: TestResultsPorts) {
    this.#ports = ports;
    this.refreshLabels();
  }

  setState(state: TestControllerSnapshot): void {
    // A new generation is another run, so the progress and message of the last handoff no longer
    // apply. Further snapshots of the same generation keep them.
    if (state.generation !== this.#state?.generation) [this.#handoffPending, this.#handoffMessage] = [false, null];
    this.#state = state;
    this.refresh();
  }

  connectHistory(history: () => readonly TestRunResult[]): void {
    this.#getHistory = history;
    this.refresh();
  }

  setArtifactOpener(open: ArtifactOpener): void {
    this.#artifactOpener = open;
    this.refresh();
  }

  refreshLabels(): void {
    this.el.ariaLabel = t('tests.resultsLabel');
    this.#historyEl.ariaLabel = t('tests.runHistory');
    this.#tree.draw();
    this.refresh();
  }

  refresh(): void {
    const state = this.#state;
    const earlier = this.#renderHistory();
    // Whoever mends the test still needs to read what was wrong with it.
    const outdated = earlier || !state || state.result || isUnderWay(state) ? undefined : this.#lastOf(state);
    // The picked run wins over the result of the snapshot, and the outdated one comes last. At
    // most one of the first and last is set, since the outdated run is looked up only when no
    // earlier run is picked.
    const result = earlier ?? state?.result ?? outdated ?? null;
    // The buttons are about to be replaced, which would drop keyboard focus. Their position is
    // remembered and focused again at the end; -1 means none had focus, and then no element is
    // found.
    const focused = [...this.#actionsEl.children].indexOf(document.activeElement as Element);
    this.#actionsEl.replaceChildren();
    this.#statesEl.replaceChildren();
    // Has to run before the batch line, which is put in front of it: the summary replaces all
    // children of its element.
    this.#renderSummary(result, outdated !== undefined);
    const batch = this.#ports.batch?.();
    // For a single file the totals would only repeat the summary, and for an earlier run they
    // would belong to something else.
    if (batch && batch.size > 1 && !earlier) this.#renderBatch(batch);
    // Stop and rerun concern the current workflow, so they stay while an earlier run is shown.
    if (state && state.generation > 0 && state.status !== 'idle') this.#renderWorkflowActions(state);
    if (state && !earlier) {
      // Gets the result of the snapshot and not the one on display. An outdated result is still
      // readable but is not offered to the agent.
      this.#renderHandoffAction(state, state.result);
      for (const text of failureTexts(state)) this.#addState(text);
    }
    if (result) this.#renderNotices(result);
    this.#tree.show(result);
    (this.#actionsEl.children[focused] as HTMLElement | undefined)?.focus();
  }

  dispose(): void {
    this.el.remove();
  }

  /** Answers the earlier run that is chosen. */
  #renderHistory(): TestRunResult | undefined {
    const history = this.#getHistory();
    // The history is held oldest first and listed newest first. toReversed copies, so the array of
    // the owner keeps its order.
    const options = history.toReversed().map((run) => {
      const { path, selector } = run.scope;
      return element('option', { value: run.ref.runId }, [verdictOf(run), path, selector].filter(Boolean).join(' · '));
    });
    // A picked run that has left the history is not found. The panel then falls back to the
    // current run, and the picker shows that too.
    const chosen = history.find(({ ref }) => ref.runId === this.#selectedRun);
    this.#historyEl.replaceChildren(element('option', { value: '' }, t('tests.currentRun')), ...options);
    // Set after the options are in place, because a select can take only a value that one of its
    // options has.
    this.#historyEl.value = chosen?.ref.runId ?? '';
    return chosen;
  }

  /** What a run came to whose file was edited since. */
  #lastOf({ generation }: TestControllerSnapshot): TestRunResult | undefined {
    // A generation can have several entries, and the last of them counts.
    return this.#getHistory().findLast(({ ref }) => ref.generation === generation);
  }

  #renderSummary(result: TestRunResult | null, isOutdated: boolean): void {
    // Before the first snapshot the status counts as idle, which leads to the text for no results.
    const { status = 'idle', scope, failureCode } = this.#state ?? {};
    const isRunning = isUnderWay({ status });
    const show = (state: string, label: string, ...texts: (string | false | null | undefined)[]): void => {
      const text = texts.filter(Boolean).join(' · ');
      this.#summaryEl.dataset['testState'] = state;
      this.#summaryEl.title = text;
      this.#summaryEl.replaceChildren(element('span', { class: 'test-results-label' }, label), text);
    };
    if (result) {
      // A note takes the place of the counts, and such a run is coloured as not run whatever its
      // counts say.
      const counts = result.note ?? t('tests.counts', result.counts);
      const state = result.note === undefined ? stateOfResult(result) : 'not-run';
      show(
        state,
        verdictOf(result),
        counts,
        durationText(result.durationMs),
        result.scope.path,
        isOutdated && t('tests.resultOutdated'),
      );
    } else if (status === 'idle') {
      show('not-run', '', t('tests.noResults'));
    } else {
      // Without a result, being under way outranks a failure code, and only then does the neutral
      // state apply.
      const state = isRunning ? 'running' : failureCode ? 'failed' : 'not-run';
      show(state, t(`tests.status.${status}`), scope?.path, status === 'exited' && t('tests.resultOutdated'));
    }
  }

  /** Above the file that ran last, which says nothing of the others. */
  #renderBatch(batch: TestBatch): void {
    const total = outcomeOfBatch(batch);
    const isRunning = this.#state !== null && isUnderWay(this.#state);
    const reached = stateOfResult(total);
    // A failure among the files already run shows at once. Any other interim state is covered by
    // running until the batch is through.
    const state = isRunning && reached !== 'failed' ? 'running' : reached;
    // Keeps an unfinished batch from reading as passed: if 2 of 5 files passed and the run ended
    // early, the label says incomplete. A failure keeps its own label.
    const isIncomplete = total.outcome !== 'completed' && state !== 'failed' && state !== 'running';
    const label = isIncomplete ? t('tests.incomplete') : stateLabel(state);
    const text = `${t('tests.counts', total.counts)} · ${t('tests.batchFiles', { count: batch.size })}`;
    const labelEl = element('span', { class: 'test-results-label' }, label);
    this.#summaryEl.prepend(element('div', { 'data-test-state': state, title: text }, labelEl, text));
  }

  #renderWorkflowActions(state: TestControllerSnapshot): void {
    const { stop, rerun, revealTerminal } = this.#ports;
    if (isUnderWay(state)) this.#addAction(t('tests.stop'), 'stop', stop);
    else this.#addAction(t('tests.rerun'), 'restart', rerun);
    // The refresh comes first because it empties the notices. Repeated clicks thus leave one
    // message and not a growing pile, and a later refresh removes it.
    const reveal = (): void => {
      if (revealTerminal?.()) return;
      this.refresh();
      this.#addState(t('tests.noTerminal'));
    };
    // Without the port this expression is undefined, and no button is added.
    this.#addAction(t('tests.revealTerminal'), 'console', revealTerminal && reveal);
  }

  #renderHandoffAction(state: TestControllerSnapshot, result: TestRunResult | null): void {
    const isPending = this.#handoffPending;
    const { stageFailures, hasAgent } = this.#ports;
    // An absent hasAgent port counts as yes; only an explicit false hides the action. Errored
    // tests count like failed ones, so 0 failed and 1 errored is enough.
    if (stageFailures && hasAgent?.() !== false && result && result.counts.failed + result.counts.errored > 0) {
      const label = t(isPending ? 'tests.stagingFailures' : 'tests.sendFailuresToAgent');
      this.#addAction(label, 'sparkle', () => this.#stageFailures(state), isPending);
    }
    if (this.#handoffMessage !== null) this.#statesEl.append(element('div', { role: 'status' }, this.#handoffMessage));
  }

  #renderNotices(result: TestRunResult): void {
    const { outcome, artifacts = [], roots, note } = result;
    if (outcome === 'parse-limited') this.#addState(t('tests.parseLimited'));
    else if (outcome === 'completed' && roots.length === 0 && note === undefined) this.#addState(t('tests.noneRan'));
    const open = this.#artifactOpener;
    if (!open || artifacts.length === 0) return;
    const buttons = artifacts.map((artifact) =>
      kitButton({
        label: artifact.name,
        icon: ARTIFACT_ICONS[artifact.kind],
        showLabel: true,
        onClick: () => open(artifact, result),
      }),
    );
    this.#statesEl.append(element('div', { class: 'test-results-artifacts' }, ...buttons));
  }

  async #stageFailures(state: TestControllerSnapshot): Promise<void> {
    const stage = this.#ports.stageFailures;
    // The button is bound to the snapshot it was drawn for. A call with an older snapshot, or
    // during a running handoff, does nothing.
    if (!stage || this.#handoffPending || state !== this.#state) return;
    [this.#handoffPending, this.#handoffMessage] = [true, null];
    this.refresh();
    // A rejection becomes an ordinary failed outcome, so the code below still runs and the button
    // does not stay disabled.
    const outcome = await stage(state).catch(() => ({ ok: false, code: 'test_failures_stage_failed' }) as const);
    // In a new generation setState has already reset both fields, and another handoff may be
    // pending by now. Touching them here would spoil it.
    if (state.generation !== this.#state.generation) return;
    this.#handoffPending = false;
    // A newer snapshot of the same generation ends the pending state but gets no message, because
    // the outcome was for the snapshot before it.
    if (state === this.#state) {
      this.#handoffMessage = outcome.ok
        ? t('tests.failuresStaged', { count: outcome.staged })
        : t('tests.failuresStageFailed', { code: testingFailureText(outcome.code) });
    }
    this.refresh();
  }

  /** The next state tells what came of an action. */
  #addAction(label: string, icon: IconName, act: (() => unknown) | undefined, disabled = false): void {
    if (!act) return;
    // The wrapper accepts actions with and without a promise. Rejections are dropped here.
    const onClick = (): void => void Promise.resolve(act()).catch(() => undefined);
    this.#actionsEl.append(kitButton({ label, icon, showLabel: true, disabled, onClick }));
  }

  #addState(text: string): void {
    this.#statesEl.append(element('div', { role: 'alert' }, text));
  }
}

/**
 * Cancelled comes first, then a run with a note, which reads as exited. Only the remaining runs
 * are judged by their result.
 */
function verdictOf(result: TestRunResult): string {
  if (result.outcome === 'cancelled') return t('tests.status.cancelled');
  return result.note === undefined ? stateLabel(stateOfResult(result)) : t('tests.status.exited');
}
