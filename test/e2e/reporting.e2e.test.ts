import { existsSync, readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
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

function startReporting(collector: LocalService, telemetry: boolean, isConfigured = true): Promise<Application> {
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
  await using application = await startReporting(collector, true);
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

test.each([
  ['without consent', false, true],
  ['without an endpoint and a key', true, false],
])('%s no client is loaded and no connection is made', async (_case, telemetry, isConfigured) => {
  const collector = await startLocalService();
  await using application = await startReporting(collector, telemetry, isConfigured);
  await failEverywhere(application);
  await application.page.evaluate(`vorn.telemetryCapture('{"message":"from a page"}')`);
  expect(await application.page.evaluate('vorn.telemetryEnabled')).toBe(false);
  expect(await pageScripts(application)).not.toContain('error-client');
  await quit(application);
  expect(loadedClients(application)).toEqual([]);
  expect(collector.connections()).toBe(0);
});
