/*
 * Runs a list that keeps duplicates against a set that drops them, so that the runner has to fail
 * and its message can be tested.
 */
import { expect, test } from 'vitest';
import { runRandomSteps } from './random-steps.ts';

test('a difference from the model is found, and told the same way each time', async () => {
  const failure = () =>
    runRandomSteps({
      start: () => ({ list: [] as number[], model: new Set<number>() }),
      steps: {
        add({ list, model }, random) {
          const item = random.below(5);
          list.push(item);
          model.add(item);
          return `${item}`;
        },
      },
      check: ({ list, model }) => expect(list).toEqual([...model]),
    }).then(String, String);
  // With five possible items a repeat comes at step six at the latest, and never at the first.
  expect(await failure()).toMatch(/Seed 1 failed at step [2-6], the last of: add \d; add \d/);
  expect(await failure()).toBe(await failure());
});
