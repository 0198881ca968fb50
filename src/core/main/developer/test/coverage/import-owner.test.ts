/*
 * Checks that two owners share one lock, using operations that record their order and parse
 * nothing.
 */
import { expect, test } from 'vitest';
import { CoverageImportOwner } from './import-owner.ts';

test("a person's import is refused while another runs, and a test run's waits for its turn", async () => {
  const [first, second] = [0, 1].map(
    () =>
      new CoverageImportOwner(async () => {
        throw new Error('nothing is parsed');
      }),
  ) as [CoverageImportOwner, CoverageImportOwner];
  // Holds the first import open until the others have asked for their turn.
  const gate = Promise.withResolvers<string>();
  const order: string[] = [];
  const done = (name: string) => async () => void order.push(name);
  const always = () => true;
  const running = first.run('/p', always, () => gate.promise.then(done('first')));
  const waiting = ['second', 'third'].map((name) => second.runInTurn('/q', always, done(name)));
  // Another owner and another root make no difference: the lock belongs to the module, so this is
  // refused at once and never recorded.
  expect(await second.run('/q', always, done('refused'))).toEqual({ accepted: false });
  gate.resolve('');
  expect(await Promise.all([running, ...waiting])).toMatchObject([1, 2, 3].map(() => ({ accepted: true })));
  expect(order).toEqual(['first', 'second', 'third']);
});
