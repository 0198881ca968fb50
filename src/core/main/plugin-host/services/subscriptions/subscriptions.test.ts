/*
 * Tests subscriptions from control to posted event, on real files in a temporary folder.
 * createProject wires the subscriptions to fake roots and sources: want sends a control, which can
 * open, update or end the source of its kind, and tell plays an event into that source and hands
 * back what was posted. The cases cover filtering by root and pattern, the order of revisions,
 * single events for themes and folders, and the end of a subscription.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { MAX_FS_CHANGED_PATHS } from '#contracts/plugin-api/workers/limits.ts';
import type {
  PluginWorkerSubscriptionEvent,
  PluginWorkerSubscriptionFilter,
} from '#contracts/plugin-api/workers/subscriptions.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent } from '../../../platform/paths/real-path.ts';
import { capturePluginSubscriptionLocation } from './location.ts';
import { PluginMainSubscriptions, type OnSubscriptionEvent } from './subscriptions.ts';

type Kind = 'fs' | 'fileSave' | 'theme' | 'folders';
const ref = (): PluginRef => ({ handle: mintPluginRefHandle(), revision: mintPluginRefHandle() });

/** A project with two roots, one inside the other, and a folder that the plugin may not read. */
function createProject() {
  const folder = temporaryFolder();
  for (const name of ['project/docs', 'secret']) mkdirSync(path.join(folder, name), { recursive: true });
  writeFileSync(path.join(folder, 'secret/key.md'), '');
  // Spelled as a path below the project, but its real path lies in "secret". Reading has to be
  // judged by the real path for this file to stay hidden.
  symlinkSync(path.join(folder, 'secret'), path.join(folder, 'project/link'));
  const at = (name: string) => path.join(folder, 'project', name);
  const open = new Map(
    [
      [ref(), at('')],
      [ref(), at('docs')],
    ].map(([root, place]) => [root as PluginRef, path.normalize(place as string).replace(/\/$/, '')]),
  );
  const [outer, inner] = [...open.keys()] as [PluginRef, PluginRef];
  const isReadable = (target: string) => isInsideFsPath(realPathOrParent(target), realPathOrParent(at('')));
  const roots = {
    list: () => [...open.keys()],
    // Matches on the handle alone and reads the map at each call, so deleting an entry from open
    // closes that root at once.
    pathOf: (_owner: string, asked: PluginRef) =>
      [...open].find(([{ handle }]) => handle === asked.handle)?.[1] ?? null,
  };
  const session = new AbortController();
  const state = { project: 'one', events: [] as PluginWorkerSubscriptionEvent[], failures: [] as unknown[] };
  const sources = new Map<Kind, { onEvent: OnSubscriptionEvent; revisions: number[] }>();
  const actor = {
    pluginId: 'notes',
    installationId: 'notes-1',
    ownerId: 'window',
    generation: 'first',
    signal: session.signal,
    assertCurrent() {},
  };
  const subscriptions = new PluginMainSubscriptions({
    signal: session.signal,
    assertCurrent() {},
    projectIdentity: () => state.project,
    admitLocation: async (filter) => capturePluginSubscriptionLocation(actor, roots, { allows: isReadable }, filter),
    reader: () => (target) => (isReadable(target) ? realPathOrParent(target) : null),
    subscribe(kind, onEvent, revision) {
      const source = { onEvent, revisions: [revision] };
      sources.set(kind, source);
      return {
        update: (next) => source.revisions.push(next),
        dispose() {
          // Compares the source itself, so that disposing an older one can't remove its successor
          // of the same kind.
          if (sources.get(kind) === source) sources.delete(kind);
        },
      };
    },
    post: (event) => state.events.push(event),
    reportFailure: (error) => state.failures.push(error),
  });
  return {
    at,
    open,
    outer,
    inner,
    session,
    sources,
    subscriptions,
    state,
    want: (
      kind: Kind,
      revision: number,
      filters: Readonly<Record<string, PluginWorkerSubscriptionFilter | undefined>>,
    ) =>
      subscriptions.accept({
        protocol: 3,
        type: 'subscription-control',
        kind,
        revision,
        entries: Object.entries(filters).map(([id, filter]) => ({ id, ...(filter && { filter }) })),
      }),
    tell: (
      kind: Kind,
      payload: unknown,
      ...sequence: Parameters<OnSubscriptionEvent> extends [unknown, ...infer Rest] ? Rest : never
    ) => {
      sources.get(kind)?.onEvent(payload, ...sequence);
      // Empties the list as it returns it, so the next tell doesn't show these events again. With
      // no source for the kind, nothing new is posted.
      return state.events.splice(0);
    },
  };
}

test('each entry hears of the files that it asked for, and of none that the plugin may not read', async () => {
  const { at, want, tell, outer, inner } = createProject();
  await want('fs', 1, {
    markdown: { include: ['**/*.md'] },
    docs: { root: inner, include: ['*.md'] },
    top: { root: outer, exclude: ['**/*', '*.md'] },
  });
  const paths = ['docs/a.md', 'docs/deep/b.md', 'notes.md', 'link/key.md', 'docs'].map(at);
  // Below the deeper root "docs/a.md" counts as "a.md", which the first entry's pattern doesn't
  // match because it wants a folder in front; "docs/deep/b.md" becomes "deep/b.md" and matches.
  // The last entry names the outer root, where its two patterns shut out everything readable but
  // the bare "docs".
  expect(tell('fs', { paths, bulk: false }, { epoch: 1, seq: 2 })).toMatchObject([
    // A path below both roots counts from the deeper one.
    { subscriptionId: 'markdown', paths: [at('docs/deep/b.md')], bulk: false, epoch: 1, seq: 2 },
    { subscriptionId: 'docs', paths: [at('docs/a.md')], subscriptionRevision: 1 },
    { subscriptionId: 'top', paths: [at('docs')] },
  ]);
  expect(tell('fs', { paths: [at('link/key.md')], bulk: false })).toEqual([]);

  const many = Array.from({ length: MAX_FS_CHANGED_PATHS + 1 }, (_, index) => at(`new/${index}.txt`));
  // One path over the limit turns the event into a bulk one without paths. It goes to all three
  // entries, even to "docs", whose root contains none of the new files.
  const bulk = tell('fs', { paths: many, bulk: false });
  expect(bulk).toMatchObject([{ paths: [], bulk: true }, { bulk: true }, { bulk: true }]);
});

test('a newer control takes the place of the older one, and keeps its source', async () => {
  const { at, want, tell, sources, subscriptions, state } = createProject();
  await want('fileSave', 2, { all: undefined });
  const [source] = sources.values();
  // Revision 1 is older than the 2 already accepted, so its empty list doesn't end the source, and
  // the recorded revisions go from 2 straight to 4.
  await want('fileSave', 1, {});
  await want('fileSave', 4, { all: undefined, markdown: { include: ['*.md'] } });
  expect(source!.revisions).toEqual([2, 4]);
  expect(tell('fileSave', at('a.txt'))).toMatchObject([
    { type: 'file-saved', subscriptionRevision: 4, path: at('a.txt') },
  ]);
  expect(subscriptions.inspection()).toEqual({ subscribers: 2, sources: 1, projected: 1, filtered: 1 });

  await want('fileSave', 5, {});
  // The last revision counts even when no entry is left: 3 comes after 5 and must not open a
  // source again.
  await want('fileSave', 3, { all: undefined });
  // Called on the source directly, because tell no longer finds one. An event that arrives this
  // late must post nothing.
  source!.onEvent(at('a.txt'));
  expect([sources.size, subscriptions.active, state.events]).toEqual([0, 0, []]);
});

test('themes and folders come once, whatever the number of entries', async () => {
  const { want, tell } = createProject();
  await want('theme', 1, { one: undefined, two: undefined });
  await want('folders', 1, { one: undefined });
  // Two entries, yet one event, and it carries no subscriptionId.
  expect(tell('theme', 'dark', { initial: true })).toEqual([
    { protocol: 3, type: 'theme-changed', subscriptionRevision: 1, initial: true, theme: 'dark' },
  ]);
  expect(tell('folders', ['/a'])).toMatchObject([{ type: 'workspace-changed', folders: ['/a'] }]);
});

test('a subscription ends with its root, its project and its session', async () => {
  const { at, open, inner, want, tell, sources, session, state, subscriptions } = createProject();
  await want('fs', 1, { docs: { root: inner } });
  open.delete(inner);
  expect([tell('fs', { paths: [at('docs/a')] }), sources.size]).toEqual([[], 0]);
  await expect(want('fs', 2, { docs: { root: inner } })).rejects.toMatchObject({ code: 'root_unknown' });
  expect(state.failures).toHaveLength(1);

  await want('fs', 3, { all: undefined });
  state.project = 'two';
  // The source opened under the old project identity ends here, and a control with a higher
  // revision then opens one for the new project.
  subscriptions.reconcile();
  expect(sources.size).toBe(0);
  await want('fs', 4, { all: undefined });
  expect(sources.size).toBe(1);
  session.abort();
  expect(sources.size).toBe(0);
  // After the abort a control is ignored without an error; a rejection would fail the test at this
  // await.
  await want('theme', 1, { one: undefined });
  expect(sources.size).toBe(0);
});
