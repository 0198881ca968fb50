/** What the application sends by itself, and what it fetches. */
import { hash, randomBytes } from 'node:crypto';
import { chmodSync, existsSync, globSync, readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { pressLast } from '#shell/testing/press-last.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { type LocalService, startLocalService } from '../driver/local-service.ts';

const TOKEN = 'ghp_0123456789abcdefghijABCDEFGHIJ';

/** Lets the host fail at a signal, and lists the scripts that it loads. */
const HOST_PROBE = `
import { appendFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
if (process.argv[1]?.endsWith('main.js')) {
  registerHooks({ load(url, context, next) {
    appendFileSync(process.env.HOME + '/loaded', url + '\\n');
    return next(url, context);
  } });
  process.on('SIGUSR2', function failInHost() {
    appendFileSync(process.env.HOME + '/failed', '.');
    throw new Error('host broke in ' + process.env.HOME + '/notes with ${TOKEN}');
  });
}`;

function startReporting(
  collector: LocalService,
  { telemetry = true, isConfigured = true, environment = {} },
): Promise<Application> {
  const home = makeProject({ '.config/Vorn/settings.json': JSON.stringify({ telemetry }), 'probe.mjs': HOST_PROBE });
  return startApplication({
    home,
    folder: makeProject({ 'a.txt': 'private words of a file\n' }),
    environment: {
      NODE_OPTIONS: `--import=${pathToFileURL(join(home, 'probe.mjs')).href}`,
      VORN_TELEMETRY_TEST_EVENT: '1',
      VORN_APTABASE_HOST: ` ${collector.origin} `,
      VORN_TELEMETRY_DSN: isConfigured ? `${collector.origin.replace('//', '//public@')}/1` : undefined,
      VORN_E2E_ANALYTICS_KEY: isConfigured ? 'A-SH-0000000000' : undefined,
      ...environment,
    },
  });
}

async function failEverywhere({ host, page, home }: Application): Promise<void> {
  const failures = (): number => (existsSync(join(home, 'failed')) ? readFileSync(join(home, 'failed')).length : 0);
  const before = failures();
  host.kill('SIGUSR2');
  await expect.poll(failures).toBe(before + 1);
  await page.evaluate(`new Promise((done) => {
    console.error('private words of a file');
    vorn.analyticsTrack('terminal_link_opened', { parserId: 'tsc', kind: 'file', path: 'a.txt' });
    vorn.analyticsTrack('file_opened', { kind: 'file' });
    setTimeout(function failInWindow() {
      setTimeout(done);
      throw new Error('window broke in ${home}/notes with ${TOKEN}');
    });
  })`);
}

async function quit(application: Application): Promise<void> {
  await application.page.evaluate('vorn.automationQuit()');
  await application.ended();
}

/** The scripts of the two clients that the host has loaded. */
function loadedClients({ home }: Application): string[] {
  const scripts = readFileSync(join(home, 'loaded'), 'utf8')
    .split('\n')
    .filter((url) => url.startsWith('file:'));
  return scripts.filter((url) => /node_modules\/@(sentry|aptabase)/.test(readFileSync(fileURLToPath(url), 'utf8')));
}

const pageScripts = ({ page }: Application): Promise<string> =>
  page.evaluate(`performance.getEntriesByType('resource').map(({ name }) => name).join()`);

test('with consent, failures and usage arrive without anything personal, until the setting is switched off', async () => {
  const collector = await startLocalService();
  await using application = await startReporting(collector, {});
  const { page, home } = application;
  await new Editing(application).open('a.txt');
  const sent = (part: string): Record<string, unknown>[] =>
    collector.requests
      .filter(({ path }) => path.includes(part))
      .map(({ body }) => JSON.parse(body.split('\n').at(-1)!) as Record<string, unknown>);
  await expect.poll(() => sent('/event')).toMatchObject([{ eventName: 'app_started' }]);
  await expect.poll(() => sent('/envelope')).toMatchObject([{ message: 'Vorn telemetry check', level: 'info' }]);
  await expect.poll(() => pageScripts(application)).toContain('error-client');
  expect(loadedClients(application)).not.toEqual([]);

  await failEverywhere(application);
  const failure = (place: string, frame: object) =>
    expect.objectContaining({
      release: 'vorn@0.1.0',
      environment: 'development',
      tags: { shell: '0.1.0', engine: expect.stringMatching(/\/\d+/), arch: process.arch },
      exception: {
        values: [
          expect.objectContaining({
            value: `${place} broke in ~/notes with [redacted]`,
            stacktrace: { frames: expect.arrayContaining([expect.objectContaining(frame)]) },
          }),
        ],
      },
    }) as unknown;
  await expect.poll(() => sent('/envelope')).toContainEqual(failure('host', { filename: '~/probe.mjs' }));
  await expect.poll(() => sent('/envelope')).toContainEqual(failure('window', { function: 'failInWindow' }));
  await expect.poll(() => sent('/event')[1]?.['props']).toEqual({ parserId: 'tsc', kind: 'file' });
  const everything = JSON.stringify(collector.requests);
  for (const secret of [home, TOKEN, 'private words', 'a.txt', 'server_name', 'file_opened', `\\"${hostname()}\\"`]) {
    expect(everything).not.toContain(secret);
  }

  const count = collector.requests.length;
  await page.evaluate('vorn.patchSettings({ telemetry: false })');
  await failEverywhere(application);
  await quit(application);
  expect(collector.requests.slice(count)).toEqual([]);
});

/** Whatever fails and is used in it, until it has ended. */
async function sendsNothing(application: Application, collector: LocalService, end = quit): Promise<void> {
  await failEverywhere(application);
  await application.page.evaluate(`vorn.telemetryCapture('{"message":"from a page"}')`);
  expect(await application.page.evaluate('vorn.telemetryEnabled')).toBe(false);
  expect(await pageScripts(application)).not.toContain('error-client');
  await end(application);
  expect(loadedClients(application)).toEqual([]);
  expect(collector.connections()).toBe(0);
}

test('without an endpoint and a key no client is loaded and no connection is made', async () => {
  const collector = await startLocalService();
  await using application = await startReporting(collector, { isConfigured: false });
  await sendsNothing(application, collector);
});

test('a packaged build refuses a changed installer, hands the true one over when it has quit, and sends nothing without consent', async () => {
  const installer = randomBytes(200_000);
  const changed = Buffer.from(installer);
  changed[123_456]! ^= 1;
  const published = { version: '0.1.0', bytes: changed, rest: Promise.resolve() };
  const feed = await startLocalService(async (path, response) => {
    const files = [{ url: 'Vorn.deb', sha512: hash('sha512', installer, 'base64'), size: installer.length }];
    if (path === '/latest.json') return response.end(JSON.stringify({ version: published.version, files }));
    response.write(published.bytes.subarray(0, 100_000));
    await published.rest;
    return response.end(published.bytes.subarray(100_000));
  });
  const resources = makeProject({
    'update-feed.json': JSON.stringify({ url: `${feed.origin}/latest.json` }),
    'xdg-open': '#!/bin/sh\ncp "$1" "$0.part" && mv "$0.part" "$0.got"\n',
  });
  chmodSync(join(resources, 'xdg-open'), 0o755);
  const collector = await startLocalService();
  await using application = await startReporting(collector, {
    telemetry: false,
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
  Object.assign(published, { bytes: installer, rest: rest.promise });
  await slot.getByRole('button', { name: 'The update failed' }).click();
  await slot.getByText('Downloading 0.2.0: 50%').waitFor();
  rest.resolve();
  const install = slot.getByRole('button', { name: 'Quit and install 0.2.0' });
  await install.waitFor();
  await application.takePicture('update-ready');
  const handedOver = join(resources, 'xdg-open.got');
  expect(existsSync(handedOver)).toBe(false);
  await sendsNothing(application, collector, async () => {
    await pressLast(install);
    expect(await application.ended()).toBe(0);
  });
  await expect.poll(() => existsSync(handedOver) && readFileSync(handedOver).equals(installer)).toBe(true);
});
