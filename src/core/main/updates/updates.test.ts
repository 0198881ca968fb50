/*
 * Runs the real UpdateCoordinator and the updater from pickAutoUpdater against a local HTTP
 * service that answers for both the feed and the installer. The helper writes a feed file, checks
 * and downloads, so a test starts where those two steps ended. From there the tests look at the
 * state, at the files on disk, and at the mocks for quit and handover.
 */
import { hash } from 'node:crypto';
import { globSync, statSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { startLocalService } from '#test/driver/local-service.ts';
import { temporaryFolder } from '../filesystem/testing/temporary-folder.ts';
import { pickAutoUpdater } from './feed-updater.ts';
import { UpdateCoordinator, type UpdatePorts } from './update-coordinator.ts';

// The expected outcomes below are pieces of English message text, so the language is fixed before
// any test runs.
setLanguage('en');

const INSTALLER = 'the installer';
/**
 * Digest and size are taken from the same text that the service sends, so the default case
 * verifies. The text is plain ASCII, so its length of 13 is also its number of bytes.
 */
const FILE = { url: 'Vorn.deb', sha512: hash('sha512', INSTALLER, 'base64'), size: INSTALLER.length };

interface Published {
  readonly description?: object;
  readonly serve?: (response: ServerResponse) => unknown;
  readonly feed?: string;
}

/**
 * The first argument shapes what the service publishes, the second replaces single ports of the
 * coordinator. Check and download have both settled when this returns, whether they succeeded or
 * not, because the coordinator turns their failures into a state.
 */
async function updating({ description, serve, feed }: Published = {}, changed: Partial<UpdatePorts> = {}) {
  const service = await startLocalService((asked, response) => {
    // The description is spread last, so a case replaces just the version or the files and keeps
    // the rest.
    if (asked === '/latest.json')
      return response.end(JSON.stringify({ version: '1.10.0', files: [FILE], ...description }));
    // A case's own answer applies to the installer's first address alone. A redirect to /moved
    // therefore ends at the real bytes, while one to /Vorn.deb meets the same redirect again and
    // never ends.
    return serve && asked === '/Vorn.deb' ? serve(response) : response.end(INSTALLER);
  });
  const folder = temporaryFolder();
  const downloads = path.join(folder, 'updates');
  writeFileSync(
    path.join(folder, 'update-feed.json'),
    JSON.stringify({ url: feed ?? `${service.origin}/latest.json` }),
  );
  const ports = { quit: vi.fn(), handOver: vi.fn(async () => {}) };
  const updates = new UpdateCoordinator({
    load: async () => pickAutoUpdater({ resourcesDirectory: folder, downloads, version: '1.9.0' }),
    canInstallAutomatically: true,
    onState() {},
    passesReleaseGate: async () => true,
    ...ports,
    ...changed,
  });
  await updates.check();
  // Two calls at once must lead to one download. The first enters 'downloading' before the second
  // looks at the phase, so the second returns without fetching.
  await Promise.all([updates.download(), updates.download()]);
  // The files are looked up anew at each call, one folder below the downloads folder.
  return { updates, ...ports, downloads, files: () => globSync(path.join(downloads, '*/*')) };
}

const sentOn = (location: string) => (response: ServerResponse) => response.writeHead(302, { location }).end();

// The last column is the final phase, or a part of the message where the case fails. In the last
// case 26 bytes arrive for a stated size of 13 and the response stays open, so the updater has to
// give up without waiting for its end.
test.each<[string, Published, string]>([
  ['a newer version', {}, 'ready'],
  ['one behind a redirect', { serve: sentOn('/moved') }, 'ready'],
  ['an older one', { description: { version: '1.8.9' } }, 'current'],
  ['a preview of this one', { description: { version: '1.9.0-beta' } }, 'current'],
  ['a feed in the open', { feed: 'http://example.invalid/latest.json' }, 'HTTPS'],
  ['a file in the open', { description: { files: [{ ...FILE, url: 'http://example.invalid/a' }] } }, 'HTTPS'],
  ['a redirect into the open', { serve: sentOn('http://example.invalid/a') }, 'HTTPS'],
  ['endless redirects', { serve: sentOn('/Vorn.deb') }, 'answered 302'],
  ['a file without a digest', { description: { files: [{ ...FILE, sha512: '' }] } }, 'can’t be read'],
  ['a file cut short', { serve: (response) => response.end('the') }, 'not the one'],
  ['a file without end', { serve: (response) => response.write(INSTALLER.repeat(2)) }, 'not the one'],
])('%s', async (_case, published, outcome) => {
  const { updates, files } = await updating(published);
  expect(updates.current.message ?? updates.current.phase).toContain(outcome);
  // A failed download must not leave a partial file behind.
  expect(files()).toHaveLength(outcome === 'ready' ? 1 : 0);
});

test('a build that can’t install offers the address and downloads nothing', async () => {
  // The check still finds the release, but download returns early because canInstall is false, so
  // the phase stays 'available'.
  const { updates, files } = await updating({}, { canInstallAutomatically: false });
  expect(updates.current).toMatchObject({ phase: 'available', downloadUrl: expect.stringMatching(/\/Vorn\.deb$/) });
  expect(files()).toEqual([]);
});

test('the installer lies in a private folder, and starts only at the end of its own quit', async () => {
  const { updates, quit, handOver, files, downloads } = await updating();
  // The mask picks the permission bits of group and others: a mode of 0o700 gives 0, one of 0o755
  // would not.
  expect(statSync(downloads).mode & 0o077).toBe(0);
  expect(await updates.install()).toBe(true);
  expect(quit).toHaveBeenCalledOnce();
  // Cancelling takes back the mark that install set, so the first finish returns before the
  // handover. The phase is still 'ready', which lets the second install set the mark again.
  updates.onQuitCancelled();
  await updates.finish();
  expect(handOver).not.toHaveBeenCalled();
  await updates.install();
  await updates.finish();
  expect(handOver).toHaveBeenCalledExactlyOnceWith(files()[0]);
});

test('a closed gate stops the quit', async () => {
  const { updates, quit } = await updating({}, { passesReleaseGate: async () => false });
  // A refusal is no failure: the phase stays 'ready', so the same file can be installed later.
  expect([await updates.install(), updates.current.phase]).toEqual([false, 'ready']);
  expect(quit).not.toHaveBeenCalled();
});

test('a file that changed after its download is never handed over', async () => {
  const { updates, handOver, files } = await updating();
  await updates.install();
  // Upper case keeps the length at 13 bytes, so it is the digest that gives the change away.
  writeFileSync(files()[0]!, INSTALLER.toUpperCase());
  await expect(updates.finish()).rejects.toThrow('not the one');
  // In finish the failed check rejects to the caller and leaves the phase alone. In install the
  // same check runs as a step, which turns the failure into the 'error' phase.
  expect([await updates.install(), updates.current.phase]).toEqual([false, 'error']);
  expect(handOver).not.toHaveBeenCalled();
});
