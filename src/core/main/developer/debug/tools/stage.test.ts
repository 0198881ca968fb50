/*
 * Publishes a stage over different earlier states and checks what is left on disk. Each folder
 * holds one text file, and a text that starts with "good" makes the folder valid.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testProject } from '../../run/testing.ts';
import { publishDeveloperToolStage } from './stage.ts';

test.each([
  ['takes an empty place', undefined, 'good new', 'good new'],
  ['leaves a valid stage alone', 'good old', 'good new', 'good old'],
  ['replaces an outdated stage', 'old', 'good new', 'good new'],
  ['brings the old one back when it is invalid itself', 'old', 'new', 'old'],
  ['brings the old one back when it can’t be moved', 'old', undefined, 'old'],
])('a published stage %s', async (_name, old, fresh, expected) => {
  // An undefined text creates no folder. Without a staging folder the rename fails, which is the
  // last case.
  const { root, at } = testProject({ ...(old && { 'stage/text': old }), ...(fresh && { 'staging/text': fresh }) });
  const textIn = (folder: string): string => readFileSync(path.join(folder, 'text'), 'utf8');
  const isValid = (folder: string): boolean => textIn(folder).startsWith('good');
  // Settled rather than awaited, so the folders can be checked after a failure too.
  const [outcome] = await Promise.allSettled([
    publishDeveloperToolStage({ staging: at('staging'), destination: at('stage'), isValid }),
  ]);
  expect(outcome.status).toBe(expected.startsWith('good') ? 'fulfilled' : 'rejected');
  // Only "stage" may remain: neither a backup nor the staging folder.
  expect([readdirSync(root), textIn(at('stage'))]).toEqual([['stage'], expected]);
});
