/*
 * Checks on real folders and links what making a profile clears away and what it leaves alone.
 * Each test makes its own temporary folders, calls createProfile and then lets a turn of the event
 * loop pass, since the sweep for abandoned profiles is queued with setImmediate and hasn't run
 * when the call returns. The first two tests pair a folder named for this host with one named for
 * another, as only the former may be swept.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createProfile } from './profile.ts';

function makeUserData(): string {
  const folder = mkdtempSync(join(tmpdir(), 'shell-profile-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

test('what ended processes left behind goes, and nothing else', async () => {
  const userData = makeUserData();
  // No process has this number.
  const left = join(userData, 'browser', `${hostname()}.${2 ** 30}`);
  // The same process number under another host's name: whether it still runs there can't be asked
  // from here, so this folder has to stay.
  const elsewhere = join(userData, 'browser', `elsewhere.${2 ** 30}`);
  // A killed browser's socket has a folder of its own elsewhere.
  const sockets = [makeUserData(), makeUserData()] as const;
  for (const [index, folder] of [left, elsewhere].entries()) {
    mkdirSync(folder, { recursive: true });
    const socket = join(sockets[index]!, 'SingletonSocket');
    writeFileSync(socket, '');
    // Removing the socket's folder works only once it is empty, so this second entry makes the
    // test depend on both file names being cleared first.
    symlinkSync('1', join(sockets[index]!, 'SingletonCookie'));
    symlinkSync(socket, join(folder, 'SingletonSocket'));
  }
  const { directory } = createProfile(userData);
  await nextTurn();
  expect([left, elsewhere, directory].map((folder) => existsSync(folder))).toEqual([false, true, true]);
  expect(sockets.map((folder) => existsSync(folder))).toEqual([false, true]);
});

test('the pages that a browser has shown go with its profile, also after a kill', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', makeUserData());
  vi.stubEnv('XDG_CACHE_HOME', makeUserData());
  onTestFinished(() => void vi.unstubAllEnvs());
  const cacheOf = (name: string): string => join(process.env['XDG_CACHE_HOME']!, 'Vorn/browser', name);
  // The profile itself is gone, as it was after the end of earlier versions.
  const killed = cacheOf(`${hostname()}.${2 ** 30}`);
  const elsewhere = cacheOf(`elsewhere.${2 ** 30}`);
  mkdirSync(killed, { recursive: true });
  mkdirSync(elsewhere);
  const profile = createProfile(join(process.env['XDG_CONFIG_HOME']!, 'Vorn'));
  const own = cacheOf(basename(profile.directory));
  mkdirSync(own);
  await nextTurn();
  expect([killed, elsewhere, own].map((folder) => existsSync(folder))).toEqual([false, true, true]);
  profile.remove();
  expect(existsSync(own)).toBe(false);
});

test('a folder that is gone right after the start stops nothing', async () => {
  const userData = makeUserData();
  const failed: unknown[] = [];
  const note = (error: unknown): void => void failed.push(error);
  const before = process.listeners('uncaughtException');
  // A throw inside a setImmediate callback reaches no caller, only this event. The listeners
  // already there are set aside so that `note` alone receives it, and the finally block puts them
  // back.
  process.removeAllListeners('uncaughtException').on('uncaughtException', note);
  try {
    createProfile(userData);
    rmSync(userData, { recursive: true });
    await nextTurn();
    await nextTurn();
  } finally {
    process.removeAllListeners('uncaughtException');
    for (const listener of before) process.on('uncaughtException', listener);
  }
  expect(failed).toEqual([]);
});
