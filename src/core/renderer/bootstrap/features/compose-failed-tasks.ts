/*
 * Watches the task runs from the moment the task service is built, and announces a run that exited
 * with a failure code. The notice carries an action that captures the run's output and hands it to
 * the intelligence feature.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TaskService } from '../../model/developer/tasks/task-service.ts';
import type { Assistants } from './compose-assistants.ts';
import type { Intelligence } from './compose-intelligence.ts';
import type { Runs } from './compose-runs.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

interface Neighbours {
  readonly runs: Pick<Runs, 'tasksAndRuns'>;
  readonly assistants: Pick<Assistants, 'assistants'>;
  readonly intelligence: Pick<Intelligence, 'whyFailed'>;
}

/** Offers to have an agent explain why a task failed. Without one the task's terminal says all there is. */
export function composeFailedTasks(
  { notify, runBackground }: WorkbenchServices,
  { runs, assistants: { assistants }, intelligence }: Neighbours,
): WindowFeature {
  let stop: (() => void) | undefined;
  let isDisposed = false;
  const told = new Set<string>();
  function tell(tasks: TaskService): void {
    for (const { id, label, state, exitCode } of tasks.runs()) {
      // An exit code of 0 and a missing one are both passed over. The ids in `told` keep a run
      // from being announced again, since every change goes through the whole list of runs.
      if (state !== 'exited' || !exitCode || told.has(id)) continue;
      // Marked before support is asked for, so a failure that came while no agent could explain it
      // is not announced later, when one can.
      told.add(id);
      if (!assistants.supported('run.explain-failure')) continue;
      const run = (): void =>
        runBackground('explain a failed task', async () => {
          const source = tasks.captureOutput(id);
          if (source) await intelligence.whyFailed(source);
        });
      notify(t('tasks.exited', { label, code: String(exitCode) }), true, {
        label: t('ai.intelligence.whyFailed'),
        run,
      });
    }
  }
  void runs.tasksAndRuns.built.then(({ tasks }) => {
    // The service may be built after this feature was disposed. Subscribing then would leave a
    // listener that nobody stops.
    if (!isDisposed) stop = tasks.onDidChangeRuns(() => tell(tasks));
  });
  return {
    dispose() {
      isDisposed = true;
      stop?.();
    },
  };
}
