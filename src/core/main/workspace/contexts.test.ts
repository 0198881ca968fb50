import { expect, test } from 'vitest';
import type { HostQuestion } from '#contracts/shared/channels/workspace.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { activateWindowWorkspace, type ActivationPorts } from './activation.ts';
import { WindowWorkspaceContexts } from './contexts.ts';
import { WindowQuestions } from '../filesystem/access/window-questions.ts';

const page = (id: number): Page => ({ id }) as Page;
const contextsAt = (folder: string | null) =>
  new WindowWorkspaceContexts({ initialFolder: () => folder, projectKey: (path) => path ?? 'none' });

test('work keeps its window and project across awaits and is fenced when the window moves on', async () => {
  const contexts = contextsAt('/a');
  const [one, two] = [page(1), page(2)];
  const work = contexts.run(one, async () => {
    await Promise.resolve();
    const before = contexts.current()?.folder;
    await new Promise((resolve) => setTimeout(resolve, 5));
    return [before, contexts.current()?.folder, contexts.isCapturedCurrent()];
  });
  const control = contexts.runWindowControl(one, async () => {
    contexts.select('/b');
    await Promise.resolve();
    contexts.assertCurrent();
    return contexts.current()?.folder;
  });
  expect(await control).toBe('/b');
  expect(await work).toEqual(['/a', '/a', false]);
  expect(contexts.run(two, () => contexts.current()?.folder)).toBe('/a');
  expect(contexts.current()).toBeNull();
});

test('a page that was loaded anew fences the work of the old one', () => {
  const contexts = contextsAt('/a');
  const captured = contexts.capture(page(1));
  const sender = page(3);
  const late = contexts.capture(sender);
  contexts.retire(sender);
  expect(() => late.assertCurrent()).toThrow('invocation_generation_fenced');
  expect(() => captured.assertCurrent()).not.toThrow();
});

test('only the window that was asked answers, and a lost window dismisses', async () => {
  const owners = [{}, {}];
  let owner: object = owners[0]!;
  const sent: HostQuestion[] = [];
  const questions = new WindowQuestions({ owner: () => owner, send: (question) => sent.push(question) > 0 });
  const ask = (signal?: AbortSignal) =>
    questions.ask({ title: 'Adopt?', options: [{ id: 'yes', label: 'Yes' }], dismissId: 'no' }, signal);
  const first = ask();
  owner = owners[1]!;
  questions.answer(sent[0]!.id, 'yes');
  const second = ask();
  expect(questions.openCount).toBe(2);
  questions.cancelOwner(owners[0]!);
  questions.answer(sent[1]!.id, 'yes');
  expect(await Promise.all([first, second, ask(AbortSignal.abort())])).toEqual(['no', 'yes', 'no']);
  expect(questions.openCount).toBe(0);
});

test('an activation that fails leaves the window where it was', async () => {
  let folder: string | null = '/old';
  let roots: readonly string[] = ['/old', '/library'];
  const secrets: (string | null)[] = [];
  const shown: (string | null)[] = [];
  const ports: ActivationPorts = {
    access: { mayOpenFolder: (path) => path !== '/secret', setWorkspaceRoots: () => {} },
    store: {
      get activeWorkspace() {
        return folder;
      },
      setActiveWorkspace: (path) => void (folder = path),
    },
    secrets: { setActiveWorkspace: (path) => void secrets.push(path) },
    workspaces: {
      activate: async (path) => {
        if (path === '/broken') throw new Error('disk full');
      },
    },
    roots: { list: () => roots, sync: (next) => void (roots = next) },
    isSameFolder: (left, right) => left.replace(/\/$/, '') === right.replace(/\/$/, ''),
    assertProjectCurrent: () => {},
    endObservationTurn: () => {},
    applyPluginReadPaths: () => {},
    rewatchProjectSettings: () => {},
    onActivated: () => void shown.push(folder),
    refuse: (path) => new Error(`refused ${path}`),
    assertFolder: async (path) => {
      if (path === '/gone') throw new Error('no folder');
    },
  };
  await expect(activateWindowWorkspace(ports, '/gone')).rejects.toThrow('no folder');
  await expect(activateWindowWorkspace(ports, '/secret')).rejects.toThrow('refused /secret');
  await expect(activateWindowWorkspace(ports, '/broken')).rejects.toThrow('disk full');
  expect([folder, roots, secrets]).toEqual(['/old', ['/old', '/library'], ['/broken', '/old']]);
  expect(await activateWindowWorkspace(ports, '/old/')).toBe(false);
  expect(await activateWindowWorkspace(ports, '/new')).toBe(true);
  expect([folder, roots]).toEqual(['/new', ['/new']]);
  expect(await activateWindowWorkspace(ports, null)).toBe(true);
  expect(roots).toEqual([]);
  expect(shown).toEqual(['/old', '/new', null]);
});
