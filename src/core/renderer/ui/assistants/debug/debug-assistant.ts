/*
 * Runs one agent task at a time for the selected debug stop and keeps its outcome only while it
 * still fits. A call takes the current stop and a new generation number, has the context approved,
 * launches the task and checks both again after the waits, since the person may step, edit or
 * cancel meanwhile. A report becomes the card, which is marked stale once another stop is
 * selected; a condition goes back to the caller. From a card with a proof, `prepareFix` leads
 * through the review to a receipt for the team, which `completedMemory` hands out while card,
 * generation and scope still match.
 */
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { IdeAssistantCommand } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { DebugBreakpointRequest } from '#contracts/shared/debug/records.ts';
import { MAX_BREAKPOINT_TEXT_CHARS } from '#contracts/shared/debug/limits.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import type { AppliedAssistantEdit, AssistantTask } from '../../../model/assistants/contract.ts';
import {
  sameDebugStop,
  validateIdeDebugReport,
  type DebugStopIdentity,
  type IdeDebugReport,
} from '../../../model/developer/debug/stop/stop-context.ts';
import { isDebugKnowledgeDraft, type DebugKnowledgeDraft } from './debug-knowledge.ts';

/**
 * Added after the person's own words, for investigations only. The agent names the test and leaves
 * the hypothesis open; the confirmation comes in afterwards through `completeReport`.
 */
const INVESTIGATION =
  'Prepare the fix and regression test in the isolated task. Return regression:{hypothesisId,testPath} with a ' +
  'portable project-relative test path; leave the hypothesis checking. MAIN alone confirms it by running the same ' +
  'test before and after the fix. Before the fix the test must compile and fail at an assertion of its own.';

/**
 * Conditions are left out, as their task returns an expression instead of a report and goes
 * through `proposeCondition`.
 */
export type DebugAssistantCommand = Extract<IdeAssistantCommand, 'debug.explain-stop' | 'debug.investigate'>;

export interface DebugAssistantCard {
  readonly taskId: string;
  readonly report: IdeDebugReport;
  /** The report is about a stop that is no longer the selected one. */
  readonly stale: boolean;
}

/** Something that the person may give to the team, once its fix is in the project. */
export interface DebugMemoryReceipt {
  readonly draft: DebugKnowledgeDraft;
  readonly report: IdeDebugReport;
  /** Whether the proof still holds. */
  verify(): Promise<boolean>;
}

/**
 * Carries the stop it was tried at, so that accepting it later can be refused when another stop is
 * selected.
 */
export interface ConditionProposal {
  readonly identity: DebugStopIdentity;
  readonly expression: string;
}

/** What a piece of evidence lets the person open. */
export interface DebugEvidenceLink {
  readonly frameId?: number | undefined;
  readonly variableName?: string | undefined;
}

/**
 * `Scope` is opaque here: it comes from `memoryBinding` and is only handed back to
 * `memoryCurrent`.
 */
export interface DebugAssistantPorts<Scope = unknown> {
  supported(command: IdeAssistantCommand): boolean;
  identity(): DebugStopIdentity | null;
  /** Null when the person does not want it sent. */
  capture(stop: DebugStopIdentity): Promise<IdeRuntimeSource | null>;
  launch(command: IdeAssistantCommand, source: IdeRuntimeSource, instruction: string): Promise<AssistantTask>;
  /** Rejects for a condition that the program does not take there. */
  evaluate(expression: string, stop: DebugStopIdentity): Promise<unknown>;
  saveCondition(path: string, line: number, expression: string): unknown;
  setTemporary(taskId: string, path: string, breakpoints: readonly DebugBreakpointRequest[]): Promise<unknown>;
  clearTemporary(taskId: string): Promise<unknown>;
  restart(): Promise<unknown>;
  verifyProof(taskId: string, report: IdeDebugReport): Promise<boolean>;
  /**
   * Its answer is checked like the agent's own report. Without this port, an investigation's
   * report stays as the agent gave it.
   */
  readonly completeReport?: ((taskId: string, report: IdeDebugReport) => Promise<unknown>) | undefined;
  /** Answers whether the fix was applied. */
  reviewFix(
    taskId: string,
    report: IdeDebugReport,
    afterApply: (result: AppliedAssistantEdit) => Promise<void>,
  ): Promise<boolean>;
  /**
   * Without a binding a fix can still be reviewed and applied, but it leaves nothing to give to
   * the team.
   */
  readonly memoryBinding?: (() => { readonly signature: string; readonly scope: Scope } | undefined) | undefined;
  readonly memoryCurrent?: ((scope: Scope) => boolean) | undefined;
  readonly captureMemoryProof?:
    | ((taskId: string, report: IdeDebugReport) => Promise<() => Promise<boolean>>)
    | undefined;
  reveal(link: DebugEvidenceLink, stop: DebugStopIdentity): Promise<unknown>;
  changed(): void;
}

/** Explains a stop, looks for the cause of a symptom, and writes conditions: one task at a time, for one stop. */
export class IdeDebugAssistant<Scope = unknown> {
  readonly #ports: DebugAssistantPorts<Scope>;
  #card: DebugAssistantCard | null = null;
  /**
   * Set once a launch has succeeded; before that, `#preparing` covers the wait for the person's
   * approval.
   */
  #active: AssistantTask | null = null;
  #isInvestigating = false;
  /**
   * Moved on by each run, proposal and cancel. Work that waits keeps the number it started with,
   * and a different number afterwards means that its result no longer counts.
   */
  #generation = 0;
  #disposed = false;
  /**
   * The cleanup under way, shared by the callers that cancel or dispose during it.
   */
  #cleanup: Promise<void> | null = null;
  #preparing = false;
  /**
   * Holds what was true when the fix was applied, so that `completedMemory` can compare it with
   * the present.
   */
  #appliedMemory: {
    readonly value: DebugMemoryReceipt;
    readonly card: DebugAssistantCard;
    readonly scope: Scope;
    readonly generation: number;
    readonly reportJson: string;
  } | null = null;

  constructor(ports: DebugAssistantPorts<Scope>) {
    this.#ports = ports;
  }

  get card(): DebugAssistantCard | null {
    return this.#card;
  }

  get activeTaskId(): string | null {
    return this.#active?.taskId ?? null;
  }

  /** Only an investigation may have breakpoints of its own. */
  get isInvestigating(): boolean {
    return this.#active !== null && this.#isInvestigating;
  }

  get isBusy(): boolean {
    return this.#active !== null || this.#preparing;
  }

  supported(command: IdeAssistantCommand): boolean {
    return !this.#disposed && this.#ports.supported(command);
  }

  /**
   * Does not call `changed`; the callers in this class do it just before they judge the card.
   */
  refreshIdentity(): void {
    const card = this.#card;
    if (!card) return;
    const stale = !this.#isSelected(card.report.identity);
    // The memory of an applied fix belongs to the card, also once that has become stale.
    if (stale !== card.stale) this.#replaceCard(card, { ...card, stale });
  }

  /**
   * Leaves its outcome in `card` and resolves to nothing. It also resolves quietly when the person
   * declines the context or the task is cancelled, so a caller has to look at the card.
   */
  async run(command: DebugAssistantCommand, intent = ''): Promise<void> {
    if (!this.#ports.supported(command)) throw new Error('The debug assistant route is unavailable');
    if (this.#disposed) throw new Error('A debug assistant task is already active');
    this.#assertIdle();
    const stop = this.#requireStop();
    // Taken after the checks, so a refused call does not disturb the task that is running. From
    // here on an applied fix of the previous generation is no longer offered.
    const generation = ++this.#generation;
    const context = await this.#capture(stop);
    if (!context) return;
    // Approval can take a while, and the captured context would describe the wrong place if the
    // stop had moved.
    this.#assertStop(stop, generation);
    const isInvestigation = command === 'debug.investigate';
    const task = await this.#ports.launch(command, context, isInvestigation ? `${intent}\n${INVESTIGATION}` : intent);
    // A cancel during the launch could not reach this task, as it was not active yet, so it has to
    // be ended here.
    if (!this.#isLatest(generation)) {
      await task.cancel();
      return;
    }
    this.#isInvestigating = isInvestigation;
    this.#begin(task);
    try {
      const result = await task.result;
      if (!this.#isLatest(generation)) return;
      // Compared with the stop the task was started for, not with the selected one: a late report
      // about the right stop is still kept, as a stale card.
      const isReport = (value: unknown): value is IdeDebugReport =>
        validateIdeDebugReport(value) && sameDebugStop(value.identity, stop);
      if (!isReport(result)) throw new Error('Invalid debug assistant report');
      let report = result;
      if (isInvestigation && this.#ports.completeReport) {
        const completed = await this.#ports.completeReport(task.taskId, report);
        // The completed report arrives as `unknown` and replaces the first one, so it must pass
        // the same test, including the stop.
        if (!isReport(completed)) throw new Error('Invalid confirmed debug report');
        report = completed;
      }
      // Applies to whatever proof the report carries, also one that the agent put in itself or
      // that came with an explanation.
      if (report.proof && !(await this.#ports.verifyProof(task.taskId, report))) {
        throw new Error('The confirmed cause has no matching trusted regression receipts');
      }
      if (this.#isLatest(generation)) {
        // Nothing is announced here. The release below does so, with the card already in place.
        this.#card = { taskId: task.taskId, report, stale: !this.#isSelected(stop) };
      }
    } finally {
      // A failure is swallowed because it would replace the task's own error and skip the release,
      // which would leave the assistant busy.
      await this.#ports.clearTemporary(task.taskId).catch(() => undefined);
      this.#release(task);
    }
  }

  /**
   * Goes the same way as `run` but rejects wherever that returns quietly, since the caller waits
   * for a proposal. It leaves the card in place.
   */
  async proposeCondition(intent: string): Promise<ConditionProposal> {
    if (!this.supported('debug.breakpoint')) throw new Error('The debug assistant route is unavailable');
    this.#assertIdle();
    const stop = this.#requireStop();
    const generation = ++this.#generation;
    const context = await this.#capture(stop);
    if (!context) throw new Error('Runtime context was not approved');
    this.#assertStop(stop, generation);
    const task = await this.#ports.launch('debug.breakpoint', context, intent);
    if (this.#active || !this.#isLatest(generation)) {
      await task.cancel();
      throw new Error('The debug assistant changed');
    }
    this.#isInvestigating = false;
    this.#begin(task);
    try {
      const result = await task.result;
      this.#assertStop(stop, generation);
      const expression = isRecord(result) ? result['expression'] : undefined;
      // Blank text is refused and the limit itself is still allowed, so with a limit of 10 a text
      // of 10 characters passes and one of 11 does not. The spaces around it count and are kept.
      const isCondition =
        typeof expression === 'string' && expression.trim() !== '' && expression.length <= MAX_BREAKPOINT_TEXT_CHARS;
      if (!isCondition) throw new Error('Invalid breakpoint expression');
      // Tried in the stopped frame; a rejection ends the proposal, so the person is not offered a
      // condition that fails there.
      await this.#ports.evaluate(expression, stop);
      this.#assertStop(stop, generation);
      return { identity: stop, expression };
    } finally {
      this.#release(task);
    }
  }

  async acceptCondition(path: string, line: number, { identity, expression }: ConditionProposal): Promise<void> {
    // Read, not moved on: the proposal may come from an earlier generation as long as its stop is
    // selected. A run or cancel during the evaluation still prevents the saving.
    const generation = this.#generation;
    this.#assertStop(identity, generation);
    await this.#ports.evaluate(expression, identity);
    this.#assertStop(identity, generation);
    await this.#ports.saveCondition(path, line, expression);
  }

  async investigateAt(path: string, breakpoints: readonly DebugBreakpointRequest[]): Promise<void> {
    const task = this.#active;
    if (!task || this.#disposed) throw new Error('No active investigation');
    await this.#ports.setTemporary(task.taskId, path, breakpoints);
    // The task may have ended while the breakpoints were being set, with its own clearing already
    // over. They are cleared again then, and the session is not restarted.
    if (this.#active !== task || this.#disposed) await this.#ports.clearTemporary(task.taskId);
    else await this.#ports.restart();
  }

  /** Shows the fix of a confirmed cause. What is applied and verified may afterwards be given to the team. */
  async prepareFix(): Promise<void> {
    // The stop may have changed since the card was last looked at, and the check below relies on
    // the mark.
    this.refreshIdentity();
    const card = this.#card;
    if (!card || card.stale || !card.report.proof || !validateIdeDebugReport(card.report)) {
      throw new Error('A confirmed cause and before-fail/after-pass regression proof are required');
    }
    const { taskId } = card;
    if (!(await this.#ports.verifyProof(taskId, card.report))) {
      throw new Error('The regression proof has no matching trusted verifier receipts');
    }
    // Compares the card object itself, so a new report and a changed mark are both caught after
    // the wait.
    this.#assertCard(card);
    const binding = this.#ports.memoryBinding?.();
    const generation = this.#generation;
    // A copy, so that the draft and the receipt do not change along with the card's report.
    const report = structuredClone(card.report);
    const draft = binding && draftOf(taskId, report, binding.signature);
    // Captured before the review. The function that comes back is called once after the fix is
    // applied and stays in the receipt for later checks.
    const verify = await this.#ports.captureMemoryProof?.(taskId, report);
    this.#assertCard(card);

    // Compares task and report instead of the card object. A card that merely turned stale during
    // the review is a new object with the same report, and its fix still counts.
    const isSame = (): boolean =>
      !this.#disposed &&
      this.#card?.taskId === taskId &&
      this.#card.report === card.report &&
      this.#generation === generation &&
      binding !== undefined &&
      this.#ports.memoryCurrent?.(binding.scope) === true;
    let receipt: DebugMemoryReceipt | undefined;
    // The callback only notes a receipt; nothing is kept until the review has also answered that
    // the fix was applied.
    const isApplied = await this.#ports.reviewFix(taskId, card.report, async ({ complete, verified }) => {
      if (!complete || !verified || !verify || !isDebugKnowledgeDraft(draft) || !isSame()) return;
      // The proof has to hold after the fix is in the project, not just before. A failing check
      // leaves the receipt unset.
      if (await verify()) receipt = Object.freeze({ draft: Object.freeze(draft), report, verify });
    });
    if (!isApplied || !receipt || !isSame()) return;
    this.#appliedMemory = {
      value: receipt,
      card: this.#card!,
      scope: binding!.scope,
      generation,
      reportJson: JSON.stringify(report),
    };
    this.#ports.changed();
  }

  /**
   * Judged again at each call, so a cancel, a new run, a new card or another scope withdraws the
   * offer without any clearing. The JSON comparison also notices a report that was changed in
   * place.
   */
  completedMemory(): DebugMemoryReceipt | null {
    const memory = this.#appliedMemory;
    const card = this.#card;
    if (!memory || !card || this.#disposed) return null;
    const { value, scope, generation, reportJson } = memory;
    const isValid =
      memory.card === card &&
      generation === this.#generation &&
      value.draft.taskId === card.taskId &&
      JSON.stringify(value.report) === reportJson &&
      JSON.stringify(card.report) === reportJson &&
      this.#ports.memoryCurrent?.(scope) === true;
    return isValid ? value : null;
  }

  async reveal(link: DebugEvidenceLink): Promise<void> {
    this.refreshIdentity();
    if (!this.#card || this.#card.stale) throw new Error('This evidence belongs to a previous stop');
    await this.#ports.reveal(link, this.#card.report.identity);
  }

  /**
   * Not `async`, so callers during one cleanup get the same promise. The reset runs in a later
   * turn, after the assignment, and lets the next cancel start afresh.
   */
  cancel(): Promise<void> {
    return (this.#cleanup ??= this.#endTask().finally(() => (this.#cleanup = null)));
  }

  dispose(): Promise<void> {
    // Set before the cleanup, so that work still waiting finds itself outdated and new calls are
    // refused.
    this.#disposed = true;
    return this.cancel();
  }

  async #endTask(): Promise<void> {
    // Done even without an active task, because a run may still be waiting for approval or for its
    // launch.
    this.#generation += 1;
    const task = this.#active;
    if (!task) return;
    try {
      // Both are started before either is awaited. The task is released whatever comes of them, so
      // a failed cleanup does not leave the assistant busy.
      await settleAll('Debug assistant cleanup failed', [task.cancel(), this.#ports.clearTemporary(task.taskId)]);
    } finally {
      this.#release(task);
    }
  }

  async #capture(stop: DebugStopIdentity): Promise<IdeRuntimeSource | null> {
    this.#preparing = true;
    try {
      return await this.#ports.capture(stop);
    } finally {
      this.#preparing = false;
    }
  }

  #begin(task: AssistantTask): void {
    this.#active = task;
    this.#ports.changed();
  }

  #release(task: AssistantTask): void {
    // `cancel` and the `finally` of `run` both come here for the same task. The second one does
    // nothing, so the end is announced once, and a newer task is left alone.
    if (this.#active !== task) return;
    this.#active = null;
    this.#ports.changed();
  }

  /** The same card with another mark stays the one that an applied fix belongs to. */
  #replaceCard(before: DebugAssistantCard, after: DebugAssistantCard): void {
    this.#card = after;
    if (this.#appliedMemory?.card === before) this.#appliedMemory = { ...this.#appliedMemory, card: after };
  }

  #assertIdle(): void {
    if (this.isBusy) throw new Error('A debug assistant task is already active');
  }

  #assertCard(card: DebugAssistantCard): void {
    this.refreshIdentity();
    if (this.#card !== card) throw new Error('The selected debug stop changed');
  }

  #requireStop(): DebugStopIdentity {
    const stop = this.#disposed ? null : this.#ports.identity();
    if (!stop) throw new Error('No selected stopped debug frame');
    return stop;
  }

  #assertStop(stop: DebugStopIdentity, generation: number): void {
    if (!this.#isLatest(generation) || !this.#isSelected(stop)) {
      throw new Error('The selected debug stop or document revision changed');
    }
  }

  #isLatest(generation: number): boolean {
    return !this.#disposed && generation === this.#generation;
  }

  #isSelected(stop: DebugStopIdentity): boolean {
    return sameDebugStop(stop, this.#ports.identity() ?? undefined);
  }
}

/**
 * Gives undefined unless the hypothesis named by the proof is also confirmed. With the title
 * "Never set" and the next steps "Set it" and "Test it", the cause is "Never set" and the fix has
 * those two steps on lines of their own.
 */
function draftOf(taskId: string, report: IdeDebugReport, signature: string): DebugKnowledgeDraft | undefined {
  const { identity, hypotheses, proof, summary, nextSteps } = report;
  const confirmed = hypotheses.find(({ id, status }) => id === proof?.hypothesisId && status === 'confirmed');
  if (!confirmed) return undefined;
  return {
    schemaVersion: 1,
    projectId: identity.projectId,
    signature,
    symptom: String(summary ?? ''),
    cause: String((confirmed as { readonly title?: unknown }).title ?? ''),
    fix: Array.isArray(nextSteps) ? nextSteps.join('\n') : '',
    taskId,
  };
}
