/*
 * Prepares the rows of the test tree step by step and publishes them if the request still holds.
 * prepare either replaces the running preparation or, when only data changed, marks it dirty and
 * lets it finish. At its end a run that fell behind asks for one catch-up through the port. The
 * active task serves as the token of ownership: whoever no longer holds it must not publish or
 * change the busy state.
 */
import { type CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { TestTreeNode, TestWorkflow } from '../../../model/developer/test/contract.ts';
import type { TestProjectModel } from '../../../model/developer/test/project-model.ts';
import { collapseTestingBranches, projectTestingTree, type TestingProjection } from './testing-tree-projection.ts';

export interface TestingPresentationInput {
  readonly workflow: TestWorkflow;
  readonly model: TestProjectModel;
  readonly root: string | null;
  readonly epoch: number;
  readonly environment: number;
  readonly term: string;
  readonly state: string;
  readonly expansion: number;
  readonly collapsed: ReadonlySet<string>;
  /** To be collapsed wholesale. */
  readonly collapseRoots: readonly TestTreeNode[] | null;
  readonly previous: TestingProjection | null;
}

export interface TestingPresentationPorts {
  readonly createTask: () => CooperativeTask;
  readonly current: (input: TestingPresentationInput) => boolean;
  readonly busy: (isBusy: boolean) => void;
  /** With the new set of collapsed ids when all were collapsed. */
  readonly publish: (projection: TestingProjection, collapsed: Set<string> | null) => void;
  readonly failure: (error: unknown) => void;
  /** The data changed under a preparation that has ended. */
  readonly catchup: () => void;
}

/**
 * What has to be equal for a running preparation to absorb a change of data. The set of collapsed
 * ids is not compared itself; expansion is its version number.
 */
const IDENTITY = ['workflow', 'model', 'root', 'epoch', 'environment', 'term', 'state', 'expansion'] as const;

/** Computes the tree's rows in slices. A stream of changes never starves it: they are caught up with in one more run. */
export class TestingPresentation {
  readonly #ports: TestingPresentationPorts;
  #active: { readonly input: TestingPresentationInput; readonly task: CooperativeTask } | null = null;
  #isDirty = false;
  /**
   * Set after a run that fell behind, so that the next one begins with a pause even though nothing
   * is running any more.
   */
  #deferNext = false;

  constructor(ports: TestingPresentationPorts) {
    this.#ports = ports;
  }

  /** False when a running preparation has absorbed the request. */
  prepare(input: TestingPresentationInput, dataOnly: boolean): boolean {
    const running = this.#active?.input;
    if (dataOnly && running && IDENTITY.every((name) => running[name] === input[name])) {
      this.#isDirty = true;
      return false;
    }
    // Must be read before cancel, which clears both the active entry and the flag.
    const defers = running !== undefined || this.#deferNext;
    this.cancel();
    const task = this.#ports.createTask();
    this.#active = { input, task };
    this.#ports.busy(true);
    void this.#run(input, task, defers);
    return true;
  }

  cancel(): void {
    this.#active?.task.close();
    this.#active = null;
    this.#isDirty = false;
    this.#deferNext = false;
  }

  async #run(input: TestingPresentationInput, task: CooperativeTask, defers: boolean): Promise<void> {
    const ports = this.#ports;
    const isCurrent = (): boolean => this.#active?.task === task && ports.current(input);
    if (defers) await task.pause();
    // Read after the pause, so changes made during it are part of this run and do not count as
    // falling behind.
    const version = input.model.dataVersion;
    try {
      // isCurrent also goes to runSteps, so that a superseded run can stop between steps. An
      // undefined result means nothing is published.
      const prepared = isCurrent() ? await runSteps(preparationSteps(input), task, isCurrent) : undefined;
      if (prepared && isCurrent()) ports.publish(prepared.projection, prepared.collapsed);
    } catch (error) {
      if (isCurrent()) ports.failure(error);
    }
    // Cancelled or replaced in the meantime. The busy state may belong to a newer run now, so it
    // is left alone.
    if (this.#active?.task !== task) return;
    // Worked out before cancel, which clears the dirty mark and the active task that isCurrent
    // depends on.
    const isBehind = isCurrent() && (this.#isDirty || version !== input.model.dataVersion);
    this.cancel();
    ports.busy(false);
    // Set after cancel, which would reset it, and before catchup, which may call prepare straight
    // away.
    this.#deferNext = isBehind;
    if (isBehind) ports.catchup();
  }
}

/**
 * The order matters: the tree is read first, then the branches are collapsed if asked for, and the
 * projection comes last because it needs the new set. Without a wholesale collapse the set of the
 * input is used and null is returned for it.
 */
function* preparationSteps(
  input: TestingPresentationInput,
): Steps<{ projection: TestingProjection; collapsed: Set<string> | null }> {
  const roots = yield* input.model.treeSteps();
  const collapsed = input.collapseRoots && (yield* collapseTestingBranches(input.collapseRoots, input.collapsed));
  const expansion = { version: input.expansion, collapsed: (id: string) => (collapsed ?? input.collapsed).has(id) };
  return {
    projection: yield* projectTestingTree(roots, input.term, input.state, expansion, input.previous),
    collapsed,
  };
}
