/*
 * Runs a test host with two plugins and checks what each may reach through roots, resources,
 * picked files and text streams. Every test begins with start(), which enables both plugins and
 * returns their principals, a workspace root and the composed services. Some steps go through the
 * window's api with a principal, others call the services directly with an actor. The last group
 * fills the host with held things, ends the plugin's hold in one of four ways and expects nothing
 * to remain.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import type { PluginResources } from '../../bootstrap/plugins/compose-resources.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { startPluginTestHost } from '../manager/testing.ts';
import { digestOfBytes, filesBelow, refusalOf } from './testing.ts';

/**
 * vi.mock is lifted above the imports, so the array its factory uses must be created by vi.hoisted
 * to exist in time.
 */
const composed = vi.hoisted(() => [] as PluginResources[]);
// The real function still runs; its result is only recorded. push answers the new length, so the
// first result is read back from index 1 - 1 = 0 and returned to the caller.
vi.mock(import('../../bootstrap/plugins/compose-resources.ts'), async (original) => {
  const { composeResources } = await original();
  return { composeResources: (...ports) => composed[composed.push(composeResources(...ports)) - 1]! };
});

async function start() {
  const started = await startPluginTestHost({
    notes: { capabilities: ['files-workspace', 'files-picked', 'files-private'] },
    other: { capabilities: ['files-private'] },
  });
  const { api, shell, host, page, folder } = started;
  shell.answers.messageBox = () => 0;
  for (const id of ['notes', 'other']) await api.pluginsSetEnabled(id, true);
  const running = await api.pluginsRuntimeList();
  const [notes, other] = ['notes', 'other'].map((id) => running.find((entry) => entry.id === id)!.principal!) as [
    string,
    string,
  ];
  // The array is never emptied between tests, so the last entry is the one for the host just
  // started.
  const services = composed.at(-1)!;
  const inWindow = <Value>(work: () => Value): Value => host.contexts.run(page, work);
  // The controller is not kept, so this signal never aborts, and the call's assertCurrent never
  // throws.
  const actor = inWindow(() =>
    services.actors.running({ page, signal: new AbortController().signal, assertCurrent() {} }, notes),
  );
  const { root } = (await api.locateInRoots(folder, notes))!;
  writeFileSync(path.join(folder, 'log'), 'one\ntwo 😀\n');
  return {
    ...started,
    notes,
    other,
    root,
    services,
    actor,
    inWindow,
    spool: path.join(host.userDataDirectory, 'plugin-spool'),
  };
}

it('a plugin reaches its roots and nothing beside them, and no refusal names a path', async () => {
  const { api, folder, root, notes, other } = await start();
  const dropped = temporaryFolder();
  // The photo lies outside the workspace. It can be read through the dropped root, but the same
  // file reached through the workspace's link must be refused as an escape.
  writeFileSync(path.join(dropped, 'photo'), 'photo');
  symlinkSync(dropped, path.join(folder, 'link'));
  const droppedRoot = await api.adoptDroppedRoot(dropped, notes);
  expect(await api.readResourceBase64(await api.snapshotResource(droppedRoot, 'photo', notes), notes)).toBe(
    btoa('photo'),
  );
  expect(await api.resolveInWorkspaceRoot(root, 'log', notes)).toBe(
    path.join(await api.workspaceRootLocation(root, notes), 'log'),
  );

  // The plugin without workspace files meets two different refusals: the other's dropped root is
  // unknown to it, while the workspace root answers EACCES.
  const refusals = [
    [api.snapshotResource(root, 'link/photo', notes), 'root_escape'],
    [api.writeTextInRoot(droppedRoot, 'new', '', undefined, notes), 'root_read_only'],
    [api.snapshotResource(droppedRoot, 'photo', other), 'root_unknown'],
    [api.snapshotResource(root, 'log', other), 'EACCES'],
    [api.snapshotResource(root, 'missing', notes), 'ENOENT'],
    [api.adoptDroppedRoot('/etc', notes), 'EACCES'],
  ] as const;
  // Turning each rejection into a value keeps Promise.all from stopping at the first, and keeps
  // the failures in the order of the table for matching.
  const failures = await Promise.all(refusals.map(([call]) => call.catch((failure: unknown) => failure)));
  expect(failures).toMatchObject(refusals.map(([, code]) => ({ code })));
  expect(JSON.stringify(failures)).not.toContain('/');
  // These three need only be refused; no particular code is asked of them.
  for (const refused of [
    api.adoptDroppedRoot(dropped, other),
    api.admitProductRoot('.ssh', notes),
    api.locateInRoots(folder, 'forged'),
  ].map((call) => refusalOf(() => call))) {
    expect(await refused).not.toBeNull();
  }
  // Once closed, the root answers its own holder with the same code that a foreign plugin got
  // above.
  await api.closeDroppedRoot(droppedRoot, notes);
  expect(await refusalOf(() => api.snapshotResource(droppedRoot, 'photo', notes))).toBe('root_unknown');
});

it('files in a root: tokens stand for paths, listings name no host path, and a link is removed as a link', async () => {
  const { api, shell, folder, root, notes, services, actor, inWindow } = await start();
  const { files } = services;
  await inWindow(async () => {
    const data = await files.dataRoot(actor);
    // Asking again must give an equal ref, not a second root.
    expect(await files.dataRoot(actor)).toEqual(data);
    const facts = { project: root };
    // Each line has 30 characters, so the text is 600,000 long. Comparing to a boolean keeps a
    // failure from printing all of it.
    const text = 'cwd={{vorn-root:project}}/src\n'.repeat(20_000);
    await api.writeTextInRoot(data, 'config', text, { facts }, notes);
    // Reading the file from disk shows the real path in place of the token; readText below must
    // turn it back into the token.
    expect(
      readFileSync(files.openLocation(actor, data, 'config'), 'utf8') === `cwd=${folder}/src\n`.repeat(20_000),
    ).toBe(true);
    expect((await files.readText(actor, data, 'config', { facts })) === text).toBe(true);
    expect(await refusalOf(() => files.writeText(actor, data, 'config', '{{vorn-root:home}}', { facts }))).toBe(
      'root_fact_unknown',
    );

    await files.createDir(actor, root, 'a/b', { ignoreExisting: true });
    expect(await files.readDir(actor, root, 'a')).toEqual([{ name: 'b', path: 'a/b', type: 'directory', size: 0 }]);
    writeFileSync(path.join(folder, 'large'), Buffer.alloc(5 * 1024 * 1024));
    // One bad file does not fail the batch: each path keeps its place and its spelling, even
    // './log', and carries either content or an error.
    expect(await files.readFiles(actor, root, ['large', 'gone', './log'])).toEqual([
      { path: 'large', error: 'too-large' },
      { path: 'gone', error: 'ENOENT' },
      { path: './log', content: 'one\ntwo 😀\n' },
    ]);
    // Reading a directory as text and asking for the stat of a missing file both answer null
    // instead of refusing.
    expect([await files.readText(actor, root, 'a'), await files.stat(actor, root, 'gone')]).toEqual([null, null]);

    symlinkSync('log', path.join(folder, 'link'));
    await files.trash(actor, root, 'link');
    expect(shell.systemCalls.at(-1)).toEqual({ call: 'trash', target: path.join(folder, 'link') });
    // The second round finds nothing and must still succeed, whereas trashing a missing entry
    // below is refused with ENOENT.
    for (let time = 0; time < 2; time += 1) await files.delete(actor, root, 'link');
    expect(['link', 'log'].map((name) => existsSync(path.join(folder, name)))).toEqual([false, true]);
    expect(await refusalOf(() => files.trash(actor, root, 'link'))).toBe('ENOENT');

    // The write is not awaited before its data root is retired, so it must notice the loss while
    // under way and leave no file behind.
    const writing = refusalOf(() => files.writeText(actor, root, 'late', '{{vorn-root:data}}', { facts: { data } }));
    services.retireRef(actor.ownerId, actor.pluginId, actor.installationId, data);
    expect([await writing, existsSync(path.join(folder, 'late'))]).toEqual(['root_unknown', false]);
  });
});

it('an editor’s text becomes a resource, is read by lines and saved where the person says', async () => {
  const { api, shell, notes, other, services, actor, inWindow } = await start();
  const bytes = new TextEncoder().encode('first\nsecond');
  // The order is begin with the total length, append at an offset, then seal with the digest of
  // all bytes; only sealing yields a resource.
  const ticket = await api.beginEditorSnapshot(bytes.length, notes);
  await api.appendEditorSnapshot(ticket, 0, bytes, notes);
  const resource = await api.sealEditorSnapshot(ticket, digestOfBytes(bytes), notes);
  const { stream, lines } = await api.openResourceText(resource, notes);
  // Nine lines are asked for from index 1, but the text has two, so the answer is cut to the
  // single line left.
  expect([lines, await api.readResourceTextLines(stream, 1, 9, notes)]).toEqual([2, ['second']]);
  expect(await refusalOf(() => api.readResourceBase64(resource, other))).toBe('resource_unknown');

  const outside = temporaryFolder();
  shell.answers.saveDialog = ({ defaultName }) => path.join(outside, defaultName);
  // The dialog joins the proposed name to its folder, so the file lands there as 'export' only if
  // the leading '../../' was removed before the dialog was asked.
  const saved = await api.writeResourceToTarget((await api.pickSaveTarget('../../export', notes))!, resource, notes);
  // Each letter takes two bytes in UTF-8, so this writes 200,000 bytes.
  await api.writeSaveTarget((await api.pickSaveTarget('text', notes))!, 'я'.repeat(100_000), notes);
  expect(readFileSync(path.join(outside, 'export'), 'utf8')).toBe('first\nsecond');
  await api.revealSavedLocation(saved, notes);
  expect(shell.systemCalls).toEqual([{ call: 'reveal', target: path.join(outside, 'export') }]);
  expect(await refusalOf(() => api.revealSavedLocation(saved, other))).not.toBe('');
  expect(readFileSync(path.join(outside, 'text'), 'utf8') === 'я'.repeat(100_000)).toBe(true);
  shell.answers.saveDialog = () => null;
  // A cancelled dialog holds no place in the pool, and the zero also shows that the two targets
  // written above were given back.
  expect([await api.pickSaveTarget('x', notes), services.pluginTargets.poolUsage('save')]).toEqual([null, 0]);

  shell.answers.openDialog = () => [path.join(outside, 'later')];
  const picked = (await api.pickFileTarget(notes))!;
  expect(await api.describePickedFile(picked, notes)).toEqual({ displayName: 'later' });
  // The picked path is looked at when the snapshot is taken, not when it is picked: the same ref
  // first finds nothing, then a directory.
  const snapshot = () => refusalOf(() => inWindow(() => services.targetEffects.snapshotPicked(actor, picked)));
  expect(await snapshot()).toBe('picked_file_not_found');
  mkdirSync(path.join(outside, 'later'));
  expect(await snapshot()).toBe('picked_file_not_regular');
});

it('a web preview’s screenshot becomes a generated PNG of the plugin, which it may put on the clipboard', async () => {
  const { api, host, page, notes, shell, inWindow, pluginHost } = await start();
  const { manager } = await pluginHost();
  // The spread calls the spy while it still runs the real method, so everything in the consent but
  // its operations is real.
  vi.spyOn(manager, 'agentTaskConsent').mockReturnValue({
    ...manager.agentTaskConsent('notes'),
    operations: ['attach-context'],
  });
  inWindow(() => host.settings.set({ 'workbench.webPreview': true }));
  // latin1 keeps \x89 as one byte; UTF-8 would encode it as two and spoil the signature.
  const png = Buffer.from('\x89PNG\r\n\x1a\npicture', 'latin1');
  const ref = await inWindow(() => host.plugins.sealWebPreviewImage(page, notes, png));
  await api.copyResourceImage(ref, notes);
  expect(await shell.clipboard.hasImage()).toBe(true);
});

type Started = Awaited<ReturnType<typeof start>>;

it.each<[string, (started: Started) => unknown]>([
  ['a revoke', ({ api, notes }) => api.pluginsReleasePrincipal(notes)],
  ['switching the plugin off', ({ api }) => api.pluginsSetEnabled('notes', false)],
  ['a change of project', ({ api }) => api.activateWorkspace(null)],
  ['the end of the page', ({ features, page }) => features.releasePage(page)],
])('after %s nothing that the plugin held is left', async (_name, end) => {
  const started = await start();
  const { api, shell, folder, root, notes, services, actor, spool } = started;
  const { ownerId, installationId } = actor;
  const resource = await api.snapshotResource(root, 'log', notes);
  await api.openResourceText(resource, notes);
  await api.beginEditorSnapshot(10, notes);
  const dropped = await api.adoptDroppedRoot(temporaryFolder(), notes);
  shell.answers.saveDialog = () => path.join(folder, 'saved');
  await api.pickSaveTarget('saved', notes);
  const output = services.pluginTextStreams.open(ownerId, installationId, { mode: 'data' });
  // The wait starts at cursor 0 while the stream is still empty, so it is the write that follows
  // which settles it.
  const arrived = api.textStreamWait(output.ref, 0, 30_000, notes);
  output.write(Buffer.from('output'));
  expect([await arrived, (await api.textStreamRead(output.ref, 0, notes)).text]).toEqual([true, 'output']);
  // Two files exist before the end, which gives the empty list expected afterwards its meaning.
  expect(filesBelow(spool)).toHaveLength(2);

  await end(started);
  // Polling allows for spool files that are removed after the ending call has already returned.
  await expect.poll(() => filesBelow(spool)).toEqual([]);
  expect([services.pluginResources.textStreams.usage(), services.pluginTargets.poolUsage('location')]).toEqual([0, 0]);
  // The producer still has its handle on the stream; a late write gets 'refused' back and does not
  // throw.
  expect([output.write(Buffer.from('x')), services.pluginRoots.pathOf(ownerId, dropped, 'notes')]).toEqual([
    'refused',
    null,
  ]);
});
