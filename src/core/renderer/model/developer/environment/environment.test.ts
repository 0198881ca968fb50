/*
 * Checks the path of an environment snapshot from its validation, through the texts and picker
 * items made of it, to the restarts of the Python servers. The snapshots are variations of one
 * consistent Python entry, each with a higher generation than the one before. The restart test
 * joins both real controllers and replaces only their ports, so that it can publish snapshots and
 * hold a restart open.
 */
import { expect, test } from 'vitest';
import {
  type DeveloperEnvironmentSnapshot as Snapshot,
  type EnvironmentLanguageSnapshot,
  isDeveloperEnvironmentSnapshot,
} from '#contracts/shared/developer/environment.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { ProjectEnvironmentController } from './environment-controller.ts';
import { environmentPickerModel, environmentSummary } from './environment-models.ts';
import { LspEnvironmentController } from './lsp-environment-controller.ts';

/**
 * Consistent in itself: the selected id names the only candidate, and a binding goes with the
 * selection. The tests override single fields of it.
 */
const PYTHON: EnvironmentLanguageSnapshot = {
  language: 'python',
  availability: 'available',
  degradedReason: null,
  candidates: [
    { id: 'c', language: 'python', source: 'path', displayLabel: 'Python 3', version: '3', capabilities: [] },
  ],
  selectedCandidateId: 'c',
  bindingId: 'b',
};
/**
 * Has to rise with each snapshot, because the environment controller drops one of the same
 * workspace whose generation is not higher than the known one.
 */
let generation = 0;
const snapshotOf = (python: Partial<EnvironmentLanguageSnapshot>, workspaceId = 'w'): Snapshot => ({
  contractVersion: 1,
  workspaceId,
  generation: ++generation,
  languages: [{ ...PYTHON, ...python }],
});

// Each row breaks one rule: a binding without a selection, a selection that names no candidate, a
// degraded state without a reason, a candidate of another language, and a candidate id used twice.
test.each<Partial<EnvironmentLanguageSnapshot>>([
  { selectedCandidateId: null },
  { selectedCandidateId: 'other' },
  { availability: 'degraded' },
  { language: 'go' },
  { candidates: [...PYTHON.candidates, ...PYTHON.candidates] },
])('a snapshot with %j contradicts itself', (python) => {
  expect([snapshotOf({}), snapshotOf(python)].map(isDeveloperEnvironmentSnapshot)).toEqual([true, false]);
});

test('the status warns of a degraded language and hides a missing one; only a selection can be cleared', () => {
  setLanguage('en');
  // Both are cleared together, since a binding without a selection would contradict itself.
  const unselected = { selectedCandidateId: null, bindingId: null };
  expect(environmentSummary(snapshotOf({ availability: 'degraded', degradedReason: 'probe-failed' }))).toEqual({
    text: '⚠ Toolchains ▾',
    title: '⚠ Python 3\nIt did not tell its version',
  });
  expect(environmentSummary(snapshotOf({ ...unselected, availability: 'unavailable' }))).toBeNull();
  const idsOf = (snapshot: Snapshot) =>
    environmentPickerModel(snapshot, 'python').map(({ candidateId }) => candidateId);
  expect([snapshotOf({}), snapshotOf(unselected)].map(idsOf)).toEqual([['c', null], ['c']]);
});

test('Python’s servers restart for the last of several bindings, and not for another folder or a mere refresh', async () => {
  let publish!: (snapshot: Snapshot) => void;
  const unused = () => Promise.reject(new Error('not asked'));
  const environment = new ProjectEnvironmentController({
    snapshot: unused,
    refresh: unused,
    select: unused,
    onChanged: (listener) => ((publish = listener), () => undefined),
  });
  // Following a folder is what subscribes to onChanged and thereby sets publish, so it must come
  // before the first publish.
  environment.follow('/w');
  const log: string[] = [];
  // Shared by all restarts: it keeps the first one open until the test rejects it, and later ones
  // then fail at once.
  const restarted = Promise.withResolvers<void>();
  new LspEnvironmentController(environment, {
    workspaceRoot: () => '/w',
    restartServer: (serverId) => (log.push(serverId), restarted.promise),
    clearWorkspace: (root) => void log.push(`clear ${root}`),
  }).start();

  // Neither snapshot restarts anything: each is the first of its workspace and only sets the
  // binding that later ones are compared with.
  publish(snapshotOf({ bindingId: 'elsewhere' }, 'other'));
  publish(snapshotOf({ bindingId: 'first' }));
  await new Promise((resolve) => setTimeout(resolve));
  expect(log).toEqual([]);
  publish(snapshotOf({ bindingId: 'second' }));
  await expect.poll(() => log).toEqual(['pyright-langserver', 'ruff']);
  // These arrive while the restart for the second binding is open. The third is outdated when its
  // turn comes, and the repeated fourth changes nothing, so one more restart follows.
  for (const bindingId of ['third', 'fourth', 'fourth']) publish(snapshotOf({ bindingId }));
  // A failed restart must not block the queue. The files are cleared once, for the fourth binding;
  // the second was outdated by the time its restart ended.
  restarted.reject(new Error('no restart'));
  await expect.poll(() => log).toEqual(['pyright-langserver', 'ruff', 'pyright-langserver', 'ruff', 'clear /w']);
});
