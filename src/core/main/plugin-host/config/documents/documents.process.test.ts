/*
 * Runs the protected editor service against a settings file in a temporary folder and checks what
 * reaches the file, the draft directory and the caller. One helper assembles the service with its
 * catalogue, registry, draft store and publisher, and another writes the file first and then calls
 * it. A crash or a second process is played by building another editor on the same folder under a
 * different instance id, so that the drafts on disk are the only thing the two share. Revisions
 * start at 0, and the tests pass them by hand as a page would.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { PluginConfigTargetCatalogue } from '../catalog/catalogue.ts';
import { descriptorRow, descriptorSource, identitiesOf } from '../catalog/testing.ts';
import { builtConfigFilePublisher } from '../publication/native/testing.ts';
import { CONFIG_CONTEXT, configTestHost, testVault } from '../publication/testing.ts';
import { createTextPublication } from '../publication/text-publication.ts';
import { PluginConfigProtectedDocumentRegistry } from './document-registry.ts';
import { PluginConfigProtectedDraftStore } from './draft-store.ts';
import {
  PluginConfigProtectedEditorService,
  type ProtectedConfigPresenter,
  type ProtectedDraftOffer,
} from './editor-service.ts';
import { createProtectedSavePublisher } from './save-publisher.ts';

const { publisherIn } = builtConfigFilePublisher();
const ROW = descriptorRow();
const owner = { windowId: 'window', lifecycleId: 'life' };

/**
 * Takes coordinate, digest and operations from the same row that the catalogue adopts, so the
 * target resolves.
 */
const manifestOf = (row: typeof ROW) => ({
  dependencies: {
    configTargets: [
      {
        id: 'mcp',
        catalog: row.entry.coordinate,
        contractDigest: row.entry.contractDigest,
        operations: row.entry.operations,
        required: false,
      },
    ],
  },
});

/**
 * What a presenter is asked when the file is unchanged and no second text waits; tests spread it
 * and override single fields.
 */
const OFFER: ProtectedDraftOffer = { title: 'Tool settings', hasFileChanged: false, others: 0 };

/**
 * `alive` lists the instances that count as running. By default that is the new editor alone, so
 * drafts of 'this' count as left behind once an editor named 'next' is built; naming 'this' in the
 * list keeps them hidden.
 */
function editorIn(userData: string, instance = 'this', alive: readonly string[] = [instance], row = ROW) {
  const file = path.join(userData, 'settings.json');
  const catalogue = new PluginConfigTargetCatalogue(null, null, () => file, identitiesOf([row]));
  catalogue.adoptDescriptors([descriptorSource([row])], userData);
  const publisher = publisherIn(userData);
  const host = configTestHost({ userData, files: userData, publisher });
  const drafts = new PluginConfigProtectedDraftStore(path.join(userData, 'drafts'), testVault, {
    id: instance,
    isAlive: (id) => alive.includes(id),
  });
  const { installationId, packageDigest, catalogueDigest } = CONFIG_CONTEXT;
  const ports = { ...host.ports, cleanup: host.ports.cleanup!, probe: (target: string) => publisher.probe(target) };
  // A hook that a test may replace after the editor is built. The publisher calls it through the
  // closure below while a save is under way.
  const saving = { beforePublish: () => {} };
  const publish = createTextPublication(host.journal, host.recoveryStore, ports);
  const savePublisher = createProtectedSavePublisher(publish, () => {
    saving.beforePublish();
    return { installationId, packageDigest, catalogueDigest };
  });
  const service = new PluginConfigProtectedEditorService({
    catalogue,
    admittedGenerationFor: () => 1,
    registry: new PluginConfigProtectedDocumentRegistry(),
    drafts,
    parser: host.parser,
    publisher: savePublisher,
  });
  const shown: Parameters<ProtectedConfigPresenter['open']>[0][] = [];
  const offered: ProtectedDraftOffer[] = [];
  // Opens with a fixed answer to each offer and records what was shown and offered. The id and
  // content come from the last payload shown, so after a refused open they are those of an earlier
  // one, or empty and undefined.
  const open = async (choice: 'restore' | 'discard' | 'keep' = 'keep') => {
    const { outcome } = await service.open('tool', manifestOf(row), owner, 'mcp', {
      open: async (payload) => {
        shown.push(payload);
        return { outcome: 'opened' };
      },
      offerDraft: async (offer) => {
        offered.push(offer);
        return choice;
      },
    });
    return { outcome, documentId: shown.at(-1)?.documentId ?? '', content: shown.at(-1)?.content };
  };
  const draftNames = () => readdirSync(path.join(userData, 'drafts'));
  return { file, service, open, shown, offered, draftNames, saving };
}

function world(text: string | Buffer = '{}\n') {
  const userData = temporaryFolder();
  writeFileSync(path.join(userData, 'settings.json'), text);
  return { userData, ...editorIn(userData) };
}

test('a text is edited and saved over the very file that was opened', async () => {
  const { service, open, file, draftNames } = world();
  const { documentId, content } = await open();
  expect(content).toBe('{}\n');
  expect(service.edit(owner, documentId, 0, '{"a":1}')).toEqual({ outcome: 'accepted', documentRevision: 1 });
  // The first edit moved the document from 0 to 1, so a second one that still names 0 is refused
  // and 'late' is not stored.
  expect(service.edit(owner, documentId, 0, 'late')).toEqual({ outcome: 'unavailable' });
  expect(service.edit({ ...owner, lifecycleId: 'other' }, documentId, 1, 'foreign')).toEqual({
    outcome: 'unavailable',
  });
  expect(draftNames()).toEqual([`${documentId}.recovery`]);
  // A save keeps the revision: the next edit names 1 again and yields 2. The draft goes with the
  // save, which is why the directory is empty.
  expect(await service.save(owner, documentId, 1)).toEqual({ outcome: 'saved' });
  expect([readFileSync(file, 'utf8'), draftNames()]).toEqual(['{"a":1}', []]);
  service.edit(owner, documentId, 1, '{broken');
  expect(await service.save(owner, documentId, 2)).toEqual({ outcome: 'invalid' });
  // The same text and revision as the refused save; only the explicit permission for malformed
  // text differs.
  expect(await service.save(owner, documentId, 2, { allowInvalid: true })).toEqual({ outcome: 'saved' });
  service.edit(owner, documentId, 2, 'mine');
  // Another program writes between opening and saving. The save must leave that text alone, and
  // closing then keeps 'mine' as a draft instead of losing it.
  writeFileSync(file, 'theirs');
  expect(await service.save(owner, documentId, 3)).toEqual({ outcome: 'conflict' });
  expect(readFileSync(file, 'utf8')).toBe('theirs');
  expect(service.close(owner, documentId, 3)).toEqual({ outcome: 'recovered' });
});

test('an edit during a save stays a draft, now of the saved file', async () => {
  const { userData, service, open, saving, file, draftNames } = world();
  const { documentId } = await open();
  service.edit(owner, documentId, 0, 'first');
  // Types at revision 1 while revision 1 is being published. The save has already taken its copy,
  // so 'first' reaches the file and 'second' stays as the one draft.
  saving.beforePublish = () => service.edit(owner, documentId, 1, 'second');
  expect(await service.save(owner, documentId, 1)).toEqual({ outcome: 'saved' });
  expect([readFileSync(file, 'utf8'), draftNames()]).toMatchObject(['first', { length: 1 }]);
  // The process dies here.
  const next = editorIn(userData, 'next');
  expect(await next.open('restore')).toMatchObject({ content: 'second' });
});

test('an unsaved text of a dead process is offered again, and lies nowhere in the clear', async () => {
  const { userData, service, open } = world();
  const { documentId } = await open();
  service.edit(owner, documentId, 0, 'my secret text');
  // Walks the whole folder, drafts included, so a plain copy written anywhere below it would fail
  // the test.
  const files = readdirSync(userData, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  for (const entry of files) {
    expect(readFileSync(path.join(entry.parentPath, entry.name), 'utf8')).not.toContain('secret text');
  }
  // Another process that runs beside it offers nothing.
  const beside = editorIn(userData, 'beside', ['beside', 'this']);
  expect([await beside.open('restore'), beside.offered]).toMatchObject([{ content: '{}\n' }, []]);
  const next = editorIn(userData, 'next');
  const restored = await next.open('restore');
  expect([restored.content, next.shown[0]?.unsaved, next.offered]).toEqual(['my secret text', true, [OFFER]]);
  // Restoring marks the document unsaved without raising its revision, so the save names 0.
  // Afterwards neither the old draft nor the one made on restoring remains.
  expect(await next.service.save(owner, restored.documentId, 0)).toEqual({ outcome: 'saved' });
  expect([readFileSync(next.file, 'utf8'), next.draftNames()]).toEqual(['my secret text', []]);
});

test('a page that ends leaves its unsaved texts as drafts', async () => {
  const { service, open, offered } = world();
  const { documentId } = await open();
  service.edit(owner, documentId, 0, 'typed');
  expect(service.revokeLifecycle('window', 'other')).toBe(0);
  expect(service.revokeLifecycle('window', 'life')).toBe(1);
  expect(service.close(owner, documentId, 1)).toEqual({ outcome: 'unavailable' });
  // The same running process may be offered this draft, because ending the page rewrote it without
  // an instance id.
  expect(await open('discard')).toMatchObject({ outcome: 'opened', content: '{}\n' });
  expect(offered).toHaveLength(1);
});

test('an unsaved text is offered whatever became of its file, and each of several', async () => {
  const { userData, file, service, open } = world();
  const beside = editorIn(userData, 'beside', ['beside', 'this']);
  // Both open the file while it still holds '{}', each in its own registry, so two drafts of one
  // target arise side by side.
  const [mine, theirs] = [await open(), await beside.open()];
  service.edit(owner, mine.documentId, 0, 'first');
  beside.service.edit(owner, theirs.documentId, 0, 'second');
  service.close(owner, mine.documentId, 1);
  beside.service.close(owner, theirs.documentId, 1);
  writeFileSync(file, 'the tool’s own');
  // An update of its package has changed the target's contract too.
  const next = editorIn(userData, 'next', ['next'], descriptorRow({ selector: ['mcp', 'other'] }));
  const restored = await next.open('restore');
  expect(restored.content).toBe('second');
  expect(await next.service.save(owner, restored.documentId, 0)).toEqual({ outcome: 'saved' });
  // Closing is needed for the second offer: an open document is shown again without asking about
  // drafts.
  next.service.close(owner, restored.documentId, 0);
  expect(await next.open('restore')).toMatchObject({ content: 'first' });
  // The first offer counts 'first' as the one other text. By the second, 'second' has been saved
  // and its draft removed, so none is left; the file still differs from the '{}' that 'first' was
  // based on.
  expect(next.offered).toEqual([
    { ...OFFER, hasFileChanged: true, others: 1 },
    { ...OFFER, hasFileChanged: true },
  ]);
});

test('an open document is shown again also after its file has changed or gone', async () => {
  const { file, service, open } = world();
  const { documentId } = await open();
  service.edit(owner, documentId, 0, 'mine');
  writeFileSync(file, 'the tool’s own');
  // The same id shows that the open document was found again instead of a second one being made
  // for the changed file.
  expect(await open()).toMatchObject({ outcome: 'opened', documentId });
  rmSync(file);
  expect(await open()).toMatchObject({ outcome: 'opened', documentId });
  expect(await service.save(owner, documentId, 1)).toEqual({ outcome: 'conflict' });
});

// The byte 0xff can't occur in UTF-8, and the long text is one byte over 1 MiB.
test.each([
  ['is not UTF-8', Buffer.from([0xff, 0x0a])],
  ['is too large', 'x'.repeat(1024 * 1024 + 1)],
])('a file that %s is not opened', async (_, text) => {
  expect(await world(text).open()).toMatchObject({ outcome: 'unavailable' });
});
