/*
 * Runs the shared message cases through `verdictOf`, first as they stand and then in the variants
 * that `withHostileMembers` makes of them.
 */
import { expect, test } from 'vitest';
import { measurePluginContainerWire } from '../lanes/measure.ts';
import { hostileValues, withHostileMembers } from '../testing/hostile-values.ts';
import { MESSAGE_CASES, verdictOf } from '../testing/message-cases.ts';

// Comparing whole lists of "name: verdict" lets one failure show every case that differs.
test('every message gets its verdict, and only in its own direction', () => {
  expect(MESSAGE_CASES.map(({ name, message }) => `${name}: ${verdictOf(message)}`)).toEqual(
    MESSAGE_CASES.map(({ name, verdict }) => `${name}: ${verdict}`),
  );
});

// A throw fails the test by itself, and a hang by the runner's time limit.
test('no check throws or hangs, whatever stands in a message', () => {
  const hostile = hostileValues();
  for (const { message } of MESSAGE_CASES.filter(({ verdict }) => verdict !== 'refused')) {
    for (const changed of withHostileMembers(message, hostile)) {
      // What passes must be able to travel.
      if (verdictOf(changed) !== 'refused')
        expect(measurePluginContainerWire(changed).reason).toBeOneOf([undefined, 'shared']);
    }
  }
});
