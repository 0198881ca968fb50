import { expect, test } from 'vitest';
import { terminalProfileGeneration as generationOf } from './terminal-profile-generation.ts';

test('a generation changes with what the profile runs, and with nothing else', () => {
  expect(generationOf({})).toMatch(/^tpg1-[0-9a-f]{32}$/);
  expect(generationOf({ env: { A: '1', B: '2' } })).toBe(
    generationOf({ command: '', args: [], env: { B: '2', A: '1' } }),
  );
  const profiles = [
    {},
    { command: 'sh' },
    { args: ['sh'] },
    { args: ['a', 'b'] },
    { args: ['a,b'] },
    { env: { a: 'b' } },
  ];
  expect(new Set(profiles.map(generationOf)).size).toBe(profiles.length);
});
