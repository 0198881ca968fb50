import type { IdeAssistantCommand } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import {
  validateIdeBenchmarkVerification,
  type IdeBenchmarkVerification,
} from '#contracts/shared/ai-tasks/ide/benchmark.ts';
import type {
  PerformanceGitChange,
  PerformanceProfileFact,
  ProfileFactFunction,
} from '#contracts/shared/developer/profiling/evidence.ts';
import type { HeapProfile } from '#core/shared/developer/insights/profile-document.ts';
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import type { AssistantTask } from '../../../model/assistants/contract.ts';
import { performanceOrigin } from '../../../model/assistants/performance-origin.ts';
import { isPerformanceAssistantReport, type PerformanceAssistantReport } from './performance-report.ts';
import {
  grownHeapRetainingPaths,
  performanceRegressions,
  type PerformanceRegression,
  type RetainingPathFact,
} from './profile-facts.ts';

const INSTRUCTIONS = {
  'performance.explain-hot-path':
    'Explain the measured hotspot with source frames and time share; frameIndexes use original profile indices',
  'performance.find-leak':
    'Explain growth using the captured strong retaining edges; a probable source line requires source evidence',
  'performance.explain-regression': 'Explain the regression only from measured costs and actual cited git changes',
  'performance.optimize':
    'Prepare an isolated optimization bound to the captured selected hotspot and preserve behavior with affected tests',
} satisfies Partial<Record<IdeAssistantCommand, string>>;
export type PerformanceCommand = keyof typeof INSTRUCTIONS;

const HOT_ROWS = 16;
const CONTEXT_ROWS = 8;
const SENT_PATHS = 4;
const SENT_PATH_NODES = 16;
const SENT_CHANGES = 8;
const SENT_REGRESSIONS = 4;

export interface PerformanceAssistantCard {
  readonly taskId: string;
  readonly report: PerformanceAssistantReport;
  readonly fact: PerformanceProfileFact;
  /** The profile is no longer the one that is shown. */
  readonly stale: boolean;
}

export interface PerformanceAssistantPorts {
  supported(command: PerformanceCommand): boolean;
  /** Whether the fact still describes the profile that is open. */
  current(fact: PerformanceProfileFact): boolean;
  baseline(fact: PerformanceProfileFact): Promise<PerformanceProfileFact | null>;
  saveBaseline(fact: PerformanceProfileFact): Promise<unknown>;
  gitChanges(baselineRevision: string, currentRevision: string): Promise<readonly PerformanceGitChange[]>;
  launch(command: PerformanceCommand, source: IdeRuntimeSource, instruction: string): Promise<AssistantTask>;
  /** The host's measurement of what the task prepared. */
  optimize(taskId: string, proposal: unknown, fact: PerformanceProfileFact): Promise<unknown>;
  review(taskId: string, verification: IdeBenchmarkVerification): Promise<unknown>;
  changed(): void;
}

/** What a report may point at. */
interface Evidence {
  readonly rows: number;
  readonly selected?: number | undefined;
  readonly paths?: readonly RetainingPathFact[];
}

/** The assistant of one open profile. It does one task at a time. */
export class IdePerformanceAssistant {
  readonly #ports: PerformanceAssistantPorts;
  #card: PerformanceAssistantCard | null = null;
  #benchmark: IdeBenchmarkVerification | null = null;
  #regressions: readonly PerformanceRegression[] | null = null;
  #hasBaseline = false;
  #active: AssistantTask | null = null;
  #activeSource: IdeRuntimeSource | null = null;
  #launching = false;
  #generation = 0;
  #closed = false;

  constructor(ports: PerformanceAssistantPorts) {
    this.#ports = ports;
  }

  get card(): PerformanceAssistantCard | null {
    return this.#card;
  }

  get benchmark(): IdeBenchmarkVerification | null {
    return this.#benchmark;
  }

  /** Null before the first comparison. */
  get regressions(): readonly PerformanceRegression[] | null {
    return this.#regressions;
  }

  /** Whether the last comparison had anything to compare with. */
  get hasBaseline(): boolean {
    return this.#hasBaseline;
  }

  get active(): AssistantTask | null {
    return this.#active;
  }

  get activeSource(): IdeRuntimeSource | null {
    return this.#activeSource;
  }

  supported(command: PerformanceCommand): boolean {
    return !this.#closed && this.#ports.supported(command);
  }

  refresh(): void {
    if (this.#card) this.#card = { ...this.#card, stale: !this.#ports.current(this.#card.fact) };
  }

  async explain(fact: PerformanceProfileFact, frameIndex?: number): Promise<void> {
    const data = { selectedFrame: selectedFrame(fact, frameIndex), profile: capturedProfile(fact, HOT_ROWS) };
    await this.#report('performance.explain-hot-path', fact, data, { rows: HOT_ROWS, selected: frameIndex });
  }

  async findLeak(fact: PerformanceProfileFact, before: HeapProfile, after: HeapProfile): Promise<void> {
    const paths = grownHeapRetainingPaths(before, after).slice(0, SENT_PATHS);
    const retainingPaths = paths.map((each) => ({ ...each, path: each.path.slice(0, SENT_PATH_NODES) }));
    const data = { retainingPaths, profile: capturedProfile(fact, CONTEXT_ROWS) };
    await this.#report('performance.find-leak', fact, data, { rows: CONTEXT_ROWS, paths });
  }

  async saveBaseline(fact: PerformanceProfileFact): Promise<void> {
    this.#assertCurrent(fact);
    await this.#ports.saveBaseline(fact);
    this.#assertCurrent(fact);
  }

  async compareBaseline(fact: PerformanceProfileFact): Promise<void> {
    const baseline = await this.#baseline(fact);
    this.#hasBaseline = baseline !== null;
    this.#regressions = baseline ? performanceRegressions(baseline, fact) : [];
    this.#ports.changed();
  }

  async explainRegression(fact: PerformanceProfileFact): Promise<void> {
    const baseline = await this.#baseline(fact);
    if (!baseline) throw new Error('No profile baseline for this configuration');
    const regressions = performanceRegressions(baseline, fact);
    const [baselineRevision, currentRevision] = [baseline.gitRevision, fact.gitRevision];
    const changes = await this.#ports.gitChanges(baselineRevision, currentRevision);
    this.#assertCurrent(fact);
    const data = {
      gitChanges: changes.slice(0, SENT_CHANGES),
      regressions: regressions.slice(0, SENT_REGRESSIONS),
      baselineRevision,
      currentRevision,
      profile: capturedProfile(fact, CONTEXT_ROWS),
    };
    await this.#report('performance.explain-regression', fact, data, { rows: CONTEXT_ROWS });
  }

  /** Only what the host has measured to be faster, with its tests passed, is offered for review. */
  async optimize(fact: PerformanceProfileFact, frameIndex?: number): Promise<void> {
    const data = { selectedFrame: selectedFrame(fact, frameIndex), profile: capturedProfile(fact, HOT_ROWS) };
    const task = await this.#launch('performance.optimize', fact, data);
    const generation = this.#generation;
    try {
      const proposal = await task.result;
      this.#assertCurrent(fact);
      const verification = await this.#ports.optimize(task.taskId, proposal, fact);
      this.#assertCurrent(fact);
      if (generation !== this.#generation || !validateIdeBenchmarkVerification(verification)) {
        throw new Error('Invalid or stale benchmark verification');
      }
      this.#benchmark = verification;
      this.#ports.changed();
      const isFaster = verification.assessment.outcome === 'improved' && verification.tests === 'passed';
      if (isFaster) await this.#ports.review(task.taskId, verification);
    } finally {
      this.#release(task);
    }
  }

  async dispose(): Promise<void> {
    this.#closed = true;
    this.#generation += 1;
    const task = this.#active;
    this.#active = null;
    this.#activeSource = null;
    await task?.cancel();
  }

  async #report(
    command: PerformanceCommand,
    fact: PerformanceProfileFact,
    data: object,
    evidence: Evidence,
  ): Promise<void> {
    const task = await this.#launch(command, fact, data);
    const generation = this.#generation;
    try {
      const report = await task.result;
      if (this.#closed || generation !== this.#generation) return;
      if (!isPerformanceAssistantReport(report) || !citesOnly(report, fact, evidence)) {
        throw new Error('The performance report references uncaptured evidence');
      }
      this.#card = { taskId: task.taskId, report, fact, stale: !this.#ports.current(fact) };
      this.#ports.changed();
    } finally {
      this.#release(task);
    }
  }

  async #launch(command: PerformanceCommand, fact: PerformanceProfileFact, data: object): Promise<AssistantTask> {
    this.#assertCurrent(fact);
    const source = captureIdeRuntimeSource('profile.summary', performanceOrigin(fact), data);
    if (this.#active || this.#launching || !source || !this.#ports.supported(command)) {
      throw new Error('Performance assistant route is busy or unavailable');
    }
    const generation = ++this.#generation;
    this.#launching = true;
    const task = await this.#ports
      .launch(command, source, INSTRUCTIONS[command])
      .finally(() => (this.#launching = false));
    if (this.#closed || generation !== this.#generation || !this.#ports.current(fact)) {
      await task.cancel();
      throw new Error('The performance profile changed');
    }
    this.#active = task;
    this.#activeSource = source;
    this.#ports.changed();
    return task;
  }

  #release(task: AssistantTask): void {
    if (this.#active !== task) return;
    this.#active = null;
    this.#activeSource = null;
    this.#ports.changed();
  }

  async #baseline(fact: PerformanceProfileFact): Promise<PerformanceProfileFact | null> {
    this.#assertCurrent(fact);
    const baseline = await this.#ports.baseline(fact);
    this.#assertCurrent(fact);
    return baseline;
  }

  #assertCurrent(fact: PerformanceProfileFact): void {
    if (this.#closed || !this.#ports.current(fact)) throw new Error('The performance profile revision changed');
  }
}

function capturedProfile(fact: PerformanceProfileFact, rows: number): PerformanceProfileFact {
  const functions = fact.functions.slice(0, rows);
  return { ...fact, functions, truncated: fact.truncated || functions.length < fact.functions.length };
}

function selectedFrame(
  { functions }: PerformanceProfileFact,
  index: number | undefined,
): { readonly index: number; readonly frame: ProfileFactFunction } | null {
  if (index === undefined) return null;
  const frame = Number.isSafeInteger(index) ? functions[index] : undefined;
  if (!frame) throw new Error('The selected profile frame is unavailable');
  return { index, frame };
}

function citesOnly(
  { frameIndexes, retainingNodeIds }: PerformanceAssistantReport,
  { functions }: PerformanceProfileFact,
  { rows, selected, paths = [] }: Evidence,
): boolean {
  return (
    frameIndexes.every((index) => index < Math.min(rows, functions.length) || index === selected) &&
    retainingNodeIds.every((id) => paths.some(({ nodeId }) => nodeId === id))
  );
}
