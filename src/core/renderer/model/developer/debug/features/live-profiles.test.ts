/*
 * Checks how a live profile ends together with the program it measures. `startProfile` opens a
 * test debugger with a faked profile host and starts a CPU profile; the tests then emit session
 * events and look at `shown`, which collects both shown artifacts and failure messages.
 */
import { expect, test, vi } from 'vitest';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugHost } from '../contract.ts';
import { openTestDebugger } from '../testing.ts';
import { LiveProfiles } from './live-profiles.ts';

async function startProfile() {
  const { host, controller, start, emit } = openTestDebugger();
  const artifact = { kind: 'cpu', path: '/a.cpuprofile', bytes: new Uint8Array() } as const;
  // A spy, so a test can count how often the host was asked to stop.
  const debugProfileStop = vi.fn(async () => artifact);
  const shown: unknown[] = [];
  const profiles = new LiveProfiles({
    host: { ...host, debugProfileStart: async () => undefined, debugProfileStop } as unknown as DebugHost,
    session: () => controller.state && { ...controller.state, adapterId: 'js-debug' },
    show: async ({ sessionId }, { path }) => shown.push([sessionId, path]),
    changed: () => undefined,
    failed: (error) => shown.push((error as Error).message),
  });
  await start();
  await profiles.start('cpu');
  expect(profiles.canFinish).toBe(true);
  return { profiles, shown, emit, debugProfileStop };
}

test('the profile of a program that ends is finished and shown once, also when a person just finishes it', async () => {
  const { profiles, shown, emit, debugProfileStop } = await startProfile();
  const finished = profiles.finish();
  // Arrives while `finish` is still waiting, so both ask for the same profile.
  emit({ kind: 'ending', sessionId: 'a' });
  await finished;
  emit({ kind: 'ended', sessionId: 'a' });
  expect(shown).toEqual([['a', '/a.cpuprofile']]);
  expect(debugProfileStop).toHaveBeenCalledOnce();
});

test('a profile that went with its program is told of', async () => {
  const { shown, emit } = await startProfile();
  // No `ending` came before, so there was no chance to fetch the profile. The second event must
  // not add another message.
  emit({ kind: 'ended', sessionId: 'a' });
  emit({ kind: 'ended', sessionId: 'a' });
  expect(shown).toEqual([t('debug.profileLost', { name: 'a' })]);
});
