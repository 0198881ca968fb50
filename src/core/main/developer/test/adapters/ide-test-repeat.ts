/*
 * Turns a finished go-test or vitest plan into one that runs in a seeded random order with a given
 * parallelism. Plan and options are checked before the arguments are touched, and withArguments
 * checks the rebuilt plan once more.
 */
import { type TestRepeatOptions, testRepeatOptions } from '#contracts/shared/developer/test/requests.ts';
import { isTestRunPlan, type TestRunPlan } from '#contracts/shared/developer/test/runs.ts';
import { withArguments } from './plan-parts.ts';

/** The same run, shuffled and perhaps concurrent. */
export function applyIdeTestRepeat(plan: TestRunPlan, repeat: TestRepeatOptions): TestRunPlan {
  const canRepeat = isTestRunPlan(plan) && ['go-test', 'vitest'].includes(plan.ref.runner);
  if (!canRepeat || testRepeatOptions(repeat, 'repeat') !== null)
    throw new Error('test_repeat_configuration_unavailable');
  const { seed, parallelism } = repeat;
  // An earlier worker limit is dropped here, as the Vitest branch adds its own at the end.
  const kept = plan.process.args.filter((argument) => !argument.startsWith('--maxWorkers='));
  // In Go, -count=1 keeps a cached result from standing in for a new run.
  const args =
    plan.ref.runner === 'go-test'
      ? kept.toSpliced(1, 0, `-shuffle=${seed}`, `-parallel=${parallelism}`, '-count=1')
      : [
          ...kept,
          '--sequence.shuffle',
          `--sequence.seed=${seed}`,
          `--sequence.concurrent=${parallelism > 1}`,
          `--maxConcurrency=${parallelism}`,
          '--maxWorkers=1',
        ];
  return withArguments(plan, args, 'test_repeat_plan_invalid');
}
