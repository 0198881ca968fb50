/*
 * Pins down how a window's features share commands and failures, in what order clean-ups run, how
 * a lazily loaded part recovers, and that a revocable value is bound once. The tests build their
 * own objects and share just `fail`, which throws synchronously inside whichever callback receives
 * it. Spies are restored after each test, so a silenced console does not carry over.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import { WindowCleanups } from '../../application/lifecycle/cleanup-steps.ts';
import { createRevocableValue } from '../app-runtime.ts';
import { FeatureSet } from './feature-set.ts';

afterEach(() => void vi.restoreAllMocks());

const fail = (): never => {
  throw new Error('broken');
};

// With 'nothing' in front neither condition holds, so `applies` answers false, yet `run` falls
// back to the first feature with a route and the editor still takes the command.
test.each([
  ['editor', true, 'editor'],
  ['terminal', true, 'terminal'],
  ['nothing', false, 'editor'],
])('with %s in front a shared command applies: %s, and goes to the %s', (front, applies, taker) => {
  const features = new FeatureSet();
  const ran: string[] = [];
  for (const name of ['editor', 'terminal']) {
    features.add({ routes: { find: () => ran.push(name) }, conditions: { find: () => front === name } });
  }
  features.run('find');
  expect([features.applies('find'), ran]).toEqual([applies, [taker]]);
});

test('a feature that fails leaves the others to theirs, and a port has one feature', () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const features = new FeatureSet();
  features.add({ statusSections: fail, ports: { toggleFind: vi.fn() } });
  features.add({ statusSections: () => [{ id: 'a', text: 'A' }] });
  // `gather` catches the throw of the first feature and logs it, hence the silenced console, and
  // that feature contributes no rows.
  expect(features.gather((each) => each.statusSections?.())).toEqual([{ id: 'a', text: 'A' }]);
  // The first feature still holds `toggleFind` although its status sections failed: a failing
  // answer does not give up a port.
  expect(() => features.add({ ports: { toggleFind: vi.fn() } })).toThrow('two features serve "toggleFind"');
});

test('clean-ups run at their places, one after another, whichever fails', async () => {
  const log: string[] = [];
  const cleanups = new WindowCleanups();
  cleanups.add({ runWorkflow: () => void log.push('run'), features: () => void log.push('first'), panels: fail });
  cleanups.add({ testWorkbench: () => void log.push('tests'), persistence: () => void log.push('persistence') });
  cleanups.add({ features: () => new Promise<void>((end) => setTimeout(end)).then(() => void log.push('last')) });
  await expect(cleanups.finalize()).rejects.toThrow('Renderer finalization failed');
  await cleanups.disposeAdmissionResources();
  // 'last' comes before 'first' although it waits for a timer: within one place the later added
  // clean-up runs first and is awaited. 'persistence' was added once and is logged twice over the
  // two calls.
  expect(log).toEqual(['last', 'first', 'persistence', 'run', 'tests', 'persistence']);
});

test('code that failed to load is tried again, is built once, and not at all after its owner ended', async () => {
  const build = vi.fn((code: string) => code);
  const part = lazy(vi.fn().mockRejectedValueOnce(new Error('gone')).mockResolvedValue('code'), build);
  await expect(part.load()).rejects.toThrow('gone');
  expect(await Promise.all([part.load(), part.load()])).toEqual(['code', 'code']);
  // Shares `build` with the part above, so the single call counted below also proves that an
  // aborted owner builds nothing.
  await expect(lazy(async () => 'late', build, AbortSignal.abort()).load()).rejects.toThrow();
  expect(build).toHaveBeenCalledOnce();
});

test('a plugin host that was taken away does not come back', () => {
  const slot = createRevocableValue<string>();
  slot.bind('host');
  slot.clear();
  // Clearing empties the slot without making it free again, so a second `bind` throws and
  // `current` stays undefined.
  expect(() => slot.bind('other')).toThrow('revocable value was already bound');
  expect(slot.current).toBeUndefined();
});
