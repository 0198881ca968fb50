/*
 * Exercises the steps around a plugin's start with plain stubs: the prerequisites read before it,
 * locale catalogues, schedule pregrants, the release of principals and the ready phase. Most cases
 * are about order and failure: which error wins, what is skipped, and what a repeated call does.
 */
import { expect, test, vi } from 'vitest';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { readPluginLocale } from './locale-catalogues.ts';
import { PluginPrincipalReleases } from './principal-releases.ts';
import { runPluginReadyPhase } from './ready-phase.ts';
import { readPluginRuntimePrerequisites } from './runtime-prerequisites.ts';
import { adoptWorkerSchedulePregrants } from './schedule-pregrants.ts';

const manifestWith = (members: object) => ({ id: 'sample', ...members }) as PluginManifest;
const failing = (text: string) => () => Promise.reject(new Error(text));

/**
 * The defaults for locale and consent reject, so a test that succeeds without overriding them
 * shows that the read was not made or that its failure was absorbed.
 */
function read(members: object, changes: object = {}) {
  return readPluginRuntimePrerequisites(
    { principal: 'p', manifest: manifestWith(members) },
    {
      assertCurrent() {},
      missingSource: () => new Error('no source'),
      nativeServices: false,
      readFile: async () => null,
      locale: failing('no locale'),
      installationIdentity: async () => 'installation',
      consent: failing('no consent'),
      ...changes,
    },
  );
}

test('only what a manifest declares is read, and a failed consent is none', async () => {
  // Nothing is declared, so the rejecting locale port stays untouched and the principal stands in
  // for the installation's identity.
  expect(await read({})).toMatchObject({ code: '', locale: undefined, agentTaskPrincipal: 'p' });
  expect(await read({ contributes: { agentTaskAccess: {} } })).toMatchObject({
    agentTaskPrincipal: 'installation',
    agentTaskConsent: null,
  });
});

test("the package's failure comes before that of the locale", async () => {
  const members = { contributes: { locales: {} }, services: { provides: [{ contracts: [{ contract: 'a.json' }] }] } };
  // The locale fails in all three cases. Here the missing source hides it, next the unreadable
  // contract does, and with native services no contract is read, so the locale's own error
  // appears.
  await expect(read(members, { source: Promise.resolve(null) })).rejects.toThrow('no source');
  await expect(read(members)).rejects.toThrow('Service contract asset a.json is unavailable');
  await expect(read(members, { nativeServices: true })).rejects.toThrow('no locale');
});

test('nothing is answered to an activation that was superseded meanwhile', async () => {
  const superseded = new AbortController();
  // The consent read itself ends the activation, so only a check made after the read can notice.
  const changes = { assertCurrent: () => superseded.signal.throwIfAborted(), consent: async () => superseded.abort() };
  await expect(read({ contributes: { agentTaskAccess: {} } }, changes)).rejects.toThrow('aborted');
});

test('bad catalogues are skipped with warnings in the order of the chain', async () => {
  // The chain is `pt-BR`, `pt`, `EN-us`, `en`, matched without regard to case. The first is not
  // JSON and the third holds an object as a value, which leaves `pt` as the payload and `en` as
  // its fallback.
  const files: Record<string, string> = { 'pt-BR': '{', pt: '{"a":"pt"}', 'EN-us': '{"a":{}}', en: '{"a":"en"}' };
  const locales = Object.fromEntries(Object.keys(files).map((tag) => [tag, tag]));
  const warnings: string[] = [];
  const payload = await readPluginLocale({ defaultLocale: 'en-US', contributes: { locales } }, 'pt-br', {
    // `pt-BR` resolves later than the others, yet its warning must come first: the order follows
    // the chain, not the completion of the reads.
    read: (path) =>
      new Promise((resolve) => (path === 'pt-BR' ? setImmediate : queueMicrotask)(() => resolve(files[path]!))),
    report: (text) => warnings.push(text),
  });
  expect(payload).toEqual({ tag: 'pt', entries: { a: 'pt' }, fallbacks: [{ tag: 'en', entries: { a: 'en' } }] });
  expect(warnings).toEqual(['locale catalogue pt-BR is not JSON', 'locale catalogue EN-us is not a catalogue (value)']);
});

test('only intervals that are numbers and not negative seed a schedule', () => {
  // `'15'` becomes 15, while the negative number, the word, the object and the setting `e`, which
  // is absent, are dropped.
  const config = { a: '15', b: -1, c: 'soon', d: {} };
  const backgroundTasks = ['a', 'b', 'c', 'd', 'e'].map((id) => ({ id, productPregrant: { intervalSetting: id } }));
  const adopt = vi.fn();
  adoptWorkerSchedulePregrants(manifestWith({ contributes: { backgroundTasks } }), () => config, adopt);
  expect(adopt.mock.calls).toEqual([['sample', { a: 15 }]]);
});

test('a principal is released once, and again only after a failure', async () => {
  const release = vi.fn(async () => {}).mockRejectedValueOnce(new Error('busy'));
  const releases = new PluginPrincipalReleases(release);
  // Both calls share the first release, which rejects. The third call releases again and the
  // fourth reuses that success, which makes two releases for four calls.
  await Promise.allSettled([releases.once('p')(), releases.once('p')()]);
  await releases.once('p')();
  await releases.once('p')();
  expect(release).toHaveBeenCalledTimes(2);
});

test('a ready phase without time is reported, and its hook is not run', async () => {
  const [ready, report] = [vi.fn(), vi.fn()];
  // A deadline of 1 is long past by the default clock, so the budget comes out as 0, as the
  // message below shows.
  expect(await runPluginReadyPhase('sample', ready, report, 1)).toBe(false);
  expect(ready).not.toHaveBeenCalled();
  expect(report.mock.calls[0]).toContainEqual(new Error('onReady of sample did not finish within 0s'));
});
