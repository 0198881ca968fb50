/*
 * Plays the publisher of updates with a local service, and follows an update from the check to the
 * hand-over. The service reads `published` at each request, so the test changes what is on offer
 * by changing that object. First it offers the running version, then a newer one with altered
 * bytes, and at last the true bytes.
 */
import { hash, randomBytes } from 'node:crypto';
import { chmodSync, existsSync, globSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { pressLast } from '#shell/testing/press-last.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { startLocalService } from '../driver/local-service.ts';

test('a packaged build refuses a changed installer, and hands the true one over when it has quit', async () => {
  const installer = randomBytes(200_000);
  const changed = Buffer.from(installer);
  // One changed bit leaves the size the same, so only the hash can tell the two apart.
  changed[123_456]! ^= 1;
  const published = { version: '0.1.0', bytes: changed, rest: Promise.resolve() };
  const feed = await startLocalService(async (path, response) => {
    const files = [{ url: 'Vorn.deb', sha512: hash('sha512', installer, 'base64'), size: installer.length }];
    if (path === '/latest.json') return response.end(JSON.stringify({ version: published.version, files }));
    response.write(published.bytes.subarray(0, 100_000));
    await published.rest;
    return response.end(published.bytes.subarray(100_000));
  });
  // This `xdg-open` is found first in PATH. It copies under another name and then renames, so
  // `.got` is there only when it is complete.
  const resources = makeProject({
    'update-feed.json': JSON.stringify({ url: `${feed.origin}/latest.json` }),
    'xdg-open': '#!/bin/sh\ncp "$1" "$0.part" && mv "$0.part" "$0.got"\n',
  });
  chmodSync(join(resources, 'xdg-open'), 0o755);
  await using application = await startApplication({
    environment: { VORN_E2E_PACKAGED_RESOURCES: resources, PATH: `${resources}${delimiter}${process.env['PATH']}` },
  });
  const { page } = application;
  const slot = page.locator('#status-update');
  const editing = new Editing(application);
  await editing.run('Check for updates');
  await page.getByText('This is the latest version').waitFor();
  expect(await slot.textContent()).toBe('');

  published.version = '0.2.0';
  await page.evaluate('vorn.updateCheck()');
  await slot.getByRole('button', { name: 'Update to 0.2.0' }).click();
  await page.getByText('the file is not the one that was published').waitFor();
  expect(globSync(join(application.userData, 'updates/*'))).toEqual([]);

  const rest = Promise.withResolvers<void>();
  // The service stops after 100,000 of 200,000 bytes until `rest` resolves, which holds the
  // display at 50%.
  Object.assign(published, { bytes: installer, rest: rest.promise });
  await slot.getByRole('button', { name: 'The update failed' }).click();
  await slot.getByText('Downloading 0.2.0: 50%').waitFor();
  rest.resolve();
  const install = slot.getByRole('button', { name: 'Quit and install 0.2.0' });
  await install.waitFor();
  await application.takePicture('update-ready');
  const handedOver = join(resources, 'xdg-open.got');
  expect(existsSync(handedOver)).toBe(false);
  await pressLast(install);
  expect(await application.ended()).toBe(0);
  // Polled, because the copying may end later than the application.
  await expect.poll(() => existsSync(handedOver) && readFileSync(handedOver).equals(installer)).toBe(true);
});
