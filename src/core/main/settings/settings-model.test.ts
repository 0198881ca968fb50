/*
 * Checks the settings store against a tiny in-memory model by running the same random steps on
 * both. Two stores share one pair of files, as two processes would, and a third writer rewrites
 * the project file directly. After each step both stores must show the model's merged values, and
 * at the end the files themselves must match it.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { SettingsPatch } from '#contracts/shared/settings/snapshot.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { SettingsStore } from './settings-store.ts';

/** A small generator of its own, so that a failing run can be repeated by its seed. */
function randomFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // The product stays below 2^53, so the arithmetic is exact; a seed of 0 would give 0 for ever.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
}

const KEYS = ['tabSize', 'fontSize', 'sidebarWidth'] as const;
type Key = (typeof KEYS)[number];
type Layer = Partial<Record<Key, number>>;

/** What two files should hold after the same steps, by the plainest rules. */
class Model {
  machine: Layer = {};
  project: Layer = {};

  set(key: Key, value: number): void {
    // tabSize starts in the project, so it is set there until promoted; after that a set goes to
    // the machine layer.
    const target = this.project[key] !== undefined || key === 'sidebarWidth' ? this.project : this.machine;
    target[key] = value;
  }

  promote(key: Key): void {
    if (this.project[key] === undefined) return;
    this.machine[key] = this.project[key];
    delete this.project[key];
  }
}

test.each([1, 2, 3, 4])('two processes and an editor change settings at random (seed %i)', (seed) => {
  const random = randomFrom(seed);
  const root = temporaryFolder();
  const userFile = path.join(root, 'settings.json');
  const projectFile = path.join(root, 'project.json');
  const processes = [0, 1].map(() => new SettingsStore({ userFile, projectFile: () => projectFile }));
  const model = new Model();
  const editByHand = (key: Key, value: number): void => {
    model.project[key] = value;
    // No setting is called mine, so it shows that the store's own writes keep foreign keys.
    writeFileSync(projectFile, JSON.stringify({ ...model.project, mine: 'kept' }));
  };
  editByHand('tabSize', 3);
  for (let step = 0; step < 60; step += 1) {
    const store = processes[random(2)]!;
    const key = KEYS[random(KEYS.length)]!;
    const value = 6 + random(10);
    const act = random(5);
    if (act === 0) {
      store.promoteToMachine(key);
      model.promote(key);
    } else if (act === 1 && key !== 'fontSize') {
      // An fontSize drawn with act 1 falls through to set, so the project layer never states that
      // key.
      editByHand(key, value);
    } else {
      store.set({ [key]: value } as SettingsPatch);
      model.set(key, value);
    }
    for (const each of processes)
      expect(each.get(), `step ${step}`).toMatchObject({ ...model.machine, ...model.project });
  }
  expect(JSON.parse(readFileSync(projectFile, 'utf8'))).toEqual({ ...model.project, mine: 'kept' });
  expect(JSON.parse(readFileSync(userFile, 'utf8'))).toEqual({ version: 1, ...model.machine });
});
