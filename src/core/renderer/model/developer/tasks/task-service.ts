import type { IdeRuntimeOrigin, IdeRuntimeSource } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { TaskCatalog, TaskDefinition, TaskEntry, TaskPrepareAnswer } from '#contracts/shared/developer/tasks.ts';
import { findTaskDependencyCycle } from '#core/shared/developer/tasks/dependency-cycle.ts';
import { captureIdeRuntimeSource } from '#core/shared/plugin-api/evidence/runtime-capture.ts';
import { collectTaskInputs } from './collect-inputs.ts';
import type { RunTaskOptions, TaskRunRecord, TaskServicePorts } from './contract.ts';
import { MAX_ENDED_TASK_RUNS, TASK_OUTPUT_PIECE_CHARS } from './limits.ts';
import { TaskRun } from './task-run.ts';

/** A task that was asked for, with all it depends on. */
interface Plan {
  readonly root: string;
  readonly catalog: TaskCatalog;
  readonly file: string | undefined;
  readonly inputs: Readonly<Record<string, string>>;
  /** The entry that a person has asked for. */
  readonly asked: TaskEntry | undefined;
  /** By label: a task that several depend on runs once. */
  readonly runs: Map<string, TaskRun>;
  /** Those that were not running already. */
  readonly started: TaskRun[];
}

/** Runs a window's tasks in terminals, and knows how each stands. */
export class TaskService {
  readonly #ports: TaskServicePorts;
  readonly #runs = new Map<string, TaskRun>();
  readonly #entries = new WeakMap<TaskRun, { readonly digest: string; readonly plan: Plan }>();
  readonly #listeners = new Set<() => void>();
  /** The root of every source that may have problems. */
  readonly #problemSources = new Map<string, string>();
  /** The host asks the person about one task at a time. */
  #preparing: Promise<unknown> = Promise.resolve();
  #sequence = 0;
  #disposal: Promise<void> | undefined;

  constructor(ports: TaskServicePorts) {
    this.#ports = ports;
  }

  runs(): TaskRunRecord[] {
    return Array.from(this.#runs.values(), ({ record }) => record);
  }

  /** Answers what ends the subscription. */
  onDidChangeRuns(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /**
   * Answers as soon as the run exists, before its dependencies have ended; null when the person cancels a question.
   * A background task that runs already is that run. Rejects with "task_unknown" or "task_dependency_cycle".
   */
  async runTask(root: string, name: string, options: RunTaskOptions = {}): Promise<TaskRunRecord | null> {
    const isOpen = (): boolean => !this.#disposal;
    const catalog = isOpen() ? await this.#ports.host.devTasksCatalog(root) : null;
    if (!catalog || !isOpen()) return null;
    const entry = entryOf(catalog, name) ?? entryOf(catalog, name.replace(PROJECT_FILE_SUFFIX, ''));
    if (!entry) throw new Error('task_unknown');
    const { label } = entry;
    if (findTaskDependencyCycle(label, (each) => entryOf(catalog, each)?.task.dependsOn)) {
      throw new Error('task_dependency_cycle');
    }
    const inputs = await collectTaskInputs(catalog, label, isOpen, this.#ports.questions, options.inputs);
    if (!inputs) return null;
    const asked = options.isAsked ? entry : undefined;
    return this.#runEntry(entry, { root, catalog, file: options.file, inputs, asked, runs: new Map(), started: [] })
      .record;
  }

  /** True once the run is ready, false once it has ended without being so. It has no time-out. */
  waitForReady(id: string): Promise<boolean> {
    const run = this.#runs.get(id);
    return run ? this.#whenReady(run) : Promise.resolve(false);
  }

  /** Whether it or a task that it depends on has reported errors. */
  hasErrors(id: string): boolean {
    const run = this.#runs.get(id);
    const all = new Set(run ? [run] : []);
    for (const each of all) for (const dependency of each.dependencies) all.add(dependency);
    return all.values().some(({ output }) => output?.hasErrors);
  }

  reveal(id: string): boolean {
    return this.#runs.get(id)?.reveal() ?? false;
  }

  /** While it still waits for the tasks that were started for it, these stop too. */
  stopTask(id: string): Promise<void> {
    const run = this.#runs.get(id);
    if (!run) return Promise.resolve();
    const [first, ...dependencies] = this.#entries.get(run)?.plan.started ?? [];
    if (first !== run || run.record.state !== 'starting' || dependencies.length === 0) return run.stop();
    return Promise.all([run, ...dependencies].map((each) => each.stop())).then(() => undefined);
  }

  /** Takes away the problems of folders that are no longer open. */
  retainRoots(isOpen: (root: string) => boolean): void {
    for (const [source, root] of this.#problemSources) {
      if (!isOpen(root) && this.#problemSources.delete(source)) this.#ports.publishProblems(source, []);
    }
  }

  /** What a run has written, as evidence for an assistant. */
  captureOutput(id: string): IdeRuntimeSource | null {
    const run = this.#disposal ? undefined : this.#runs.get(id);
    if (!run) return null;
    const { label, cwd, state, exitCode, failureCode } = run.record;
    const output = run.output?.text.match(new RegExp(`[^]{1,${TASK_OUTPUT_PIECE_CHARS}}`, 'g')) ?? [];
    const data = { label, cwd, state, exitCode, failureCode, output: [...output] };
    return captureIdeRuntimeSource('task.output', originOf(run), data);
  }

  /** Null once the run has written more than an assistant saw. */
  currentOutputOrigin({
    projectId,
    identity,
    revision,
    frameId,
    documents,
  }: IdeRuntimeOrigin): IdeRuntimeOrigin | null {
    const run = this.#disposal ? undefined : this.#runs.get(identity);
    if (!run || frameId !== null || documents.length > 0) return null;
    const origin = originOf(run);
    return origin.projectId === projectId && origin.revision === revision ? origin : null;
  }

  dispose(): Promise<void> {
    return (this.#disposal ??= Promise.allSettled(Array.from(this.#runs.values(), (run) => run.stop())).then(() => {
      this.#runs.clear();
      this.#changed();
      this.#listeners.clear();
    }));
  }

  #runEntry(entry: TaskEntry, plan: Plan): TaskRun {
    const { label, digest, task } = entry;
    const watching = this.#runs.values().find(({ record, isUnderWay }) => {
      return isUnderWay && record.task.isBackground && record.root === plan.root && record.label === label;
    });
    const isUnchanged = watching && this.#entries.get(watching)?.digest === digest;
    const known = plan.runs.get(label) ?? (isUnchanged ? watching : undefined);
    if (known) return known;
    const run = this.#create(plan.root, task, entry === plan.asked);
    plan.runs.set(label, run);
    plan.started.push(run);
    this.#entries.set(run, { digest, plan });
    this.#start(run, entry, plan, watching).catch((error: unknown) => failWith(run, error));
    return run;
  }

  async #start(run: TaskRun, { label, digest, task }: TaskEntry, plan: Plan, outdated?: TaskRun): Promise<void> {
    const { root, catalog, file, inputs } = plan;
    const dependencies = task.dependsOn.flatMap((each) => entryOf(catalog, each) ?? []);
    if (task.isInvalid) return run.fail('task_definition_invalid');
    if (dependencies.length < task.dependsOn.length) return run.fail('task_dependency_unknown');
    await outdated?.stop();
    for (const step of task.dependsOrder === 'sequence' ? dependencies.map((each) => [each]) : [dependencies]) {
      if (!run.isUnderWay) return undefined;
      const waited = step.map((each) => this.#runEntry(each, plan));
      run.dependencies.push(...waited);
      const endUnlessReady = async (dependency: TaskRun): Promise<void> => {
        if (await this.#whenReady(dependency)) return;
        if (dependency.record.state === 'stopped') run.end('stopped');
        else run.fail('task_dependency_failed');
      };
      await Promise.all(waited.map(endUnlessReady));
    }
    if (!task.command) return run.end('exited', 0);
    const own = Object.fromEntries(Object.entries(inputs).filter(([id]) => task.inputIds.includes(id)));
    const prepare = () => this.#ports.host.devTasksPrepare({ root, label, digest, file: file ?? null, inputs: own });
    return await this.#launch(run, prepare, () => this.runTask(root, label, { file, isAsked: true }));
  }

  async #launch(run: TaskRun, prepare: () => Promise<TaskPrepareAnswer>, again: () => Promise<unknown>): Promise<void> {
    const preparing = this.#preparing.then(() => (run.isUnderWay ? prepare() : null));
    this.#preparing = preparing.catch(() => undefined);
    const prepared = await preparing;
    if (!prepared) return;
    this.#problemSources.set(run.problemSource, run.record.root);
    run.launch(prepared, () => run.stop().then(again));
  }

  #create(root: string, task: TaskDefinition, isAsked: boolean): TaskRun {
    const ended = [...this.#runs.values()].filter(({ isUnderWay }) => !isUnderWay);
    for (const { record } of ended.slice(0, -MAX_ENDED_TASK_RUNS)) this.#runs.delete(record.id);
    const ports: TaskServicePorts = {
      ...this.#ports,
      publishProblems: (source, findings) => {
        if (this.#problemSources.has(source)) this.#ports.publishProblems(source, findings);
      },
    };
    const run = new TaskRun(ports, {
      id: `task-${++this.#sequence}`,
      root,
      task,
      isAsked,
      changed: () => this.#changed(),
    });
    this.#runs.set(run.record.id, run);
    this.#changed();
    return run;
  }

  #whenReady(run: TaskRun): Promise<boolean> {
    return new Promise((resolve) => {
      const decide = (): void => {
        if (run.isUnderWay && !run.record.ready) return;
        stopListening();
        resolve(run.record.ready);
      };
      const stopListening = this.onDidChangeRuns(decide);
      decide();
    });
  }

  #changed(): void {
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener();
      } catch (error) {
        console.error('[tasks] a listener failed:', error);
      }
    }
  }
}

/** Launch files written for other editors name the tasks of TypeScript with it. */
const PROJECT_FILE_SUFFIX = / - tsconfig\.json$/;

function entryOf({ entries }: TaskCatalog, label: string): TaskEntry | undefined {
  return entries.find((each) => each.label === label);
}

function originOf({ record, output }: TaskRun): IdeRuntimeOrigin {
  const revision = String(output?.revision ?? 0);
  return { projectId: record.root, identity: record.id, revision, frameId: null, documents: [] };
}

function failWith(run: TaskRun, error: unknown): void {
  console.error('[tasks] a task could not be started:', error);
  run.fail('task_start_failed');
}
