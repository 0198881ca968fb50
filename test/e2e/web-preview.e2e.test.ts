import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import type { Frame } from 'playwright-core';
import { expect, test } from 'vitest';
import { findBrowser } from '#shell/browser/find-browser.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { freePort } from '../driver/free-port.ts';
import { startLocalService } from '../driver/local-service.ts';
import { endProcesses, pageProcesses } from '../driver/processes.ts';
import { openShell, patience, shellHome } from '../driver/shell-terminal.ts';
import { startOnce } from '../driver/start-once.ts';

const TOKEN = 'ghp_0123456789abcdefghijABCDEFGHIJ';
const VITE = `${process.execPath} ${resolve('node_modules/vite/bin/vite.js')}`;

const site = (heading: string): string => `<body style="background: white">
  <h1 id="top" style="height: 200px">${heading}</h1><input><a href="/next.html">next</a> <a href="https://example.invalid/far">far</a>
  <script>console.log('token ${TOKEN}'); document.elementFromPoint = () => null</script></body>`;

const EXAMPLES = ['2.0/json/petstore.json', '3.1/yaml/petstore.yaml'].map((path) => ({
  name: basename(path),
  text: readFileSync(join('node_modules/@readme/oas-examples', path), 'utf8'),
}));

const running = startOnce(async () => {
  const folder = makeFolder({
    'index.html': site('First'),
    'next.html': '<h1>Next</h1>',
    'plain.json': '{ "swagger": "^1.0" }',
    ...Object.fromEntries(EXAMPLES.map(({ name, text }) => [name, text])),
  });
  const home = shellHome({ '.config/Vorn/settings.json': '{ "languageServers": [] }' });
  const programs = makeFolder({ 'xdg-open': '#!/bin/sh\necho "$1" > "$0.asked"\n' });
  const browser = join(programs, 'browser');
  const requestLog = join(programs, 'requests.json');
  const executable = findBrowser({ environment: process.env, platform: process.platform });
  writeFileSync(browser, `#!/bin/sh\nexec '${executable}' "$@" --log-net-log='${requestLog}'\n`);
  for (const name of [browser, join(programs, 'xdg-open')]) chmodSync(name, 0o755);
  const variables = { PATH: `${programs}:${process.env['PATH']}`, VORN_BROWSER: browser };
  return Object.assign(await openShell('bash', { folder, home, variables }), {
    folder,
    browserAsked: join(programs, 'xdg-open.asked'),
    requests: () => requestsIn(requestLog),
  });
});

/** What the browser wanted from other machines, for itself and for pages. Nobody is asked for a name below "invalid". */
function requestsIn(log: string) {
  const all = readFileSync(log, 'utf8')
    .split('\n')
    .flatMap((line) => {
      const { initiator, url = '' } =
        /"initiator":"(?<initiator>[^"]*)".*"url":"(?<url>https?:[^"]*)"/.exec(line)?.groups ?? {};
      return url === '' || /^127\.|^localhost$|\.invalid$/.test(new URL(url).hostname)
        ? []
        : [{ url, isOwn: initiator === 'not an origin' }];
    });
  return Object.groupBy(all, ({ isOwn }) => (isOwn ? 'own' : 'ofPages'));
}

/** The window hears of the click after the page: keys that come before would be the window's own. */
async function clickInto(shown: Frame): Promise<void> {
  await shown.locator('input').click();
  const frame = await shown.frameElement();
  const isActive = () => frame.evaluate((element) => (element.getRootNode() as Document).activeElement === element);
  await expect.poll(isActive, patience).toBe(true);
}

// The first one: the terminal has the keyboard.
test(
  'a server of the terminal is offered, runs in a tab, is kept to its origin and gives context',
  { timeout: 300_000 },
  async () => {
    const port = await freePort();
    const { page, application, folder, requests } = await running();
    const pane = page.locator('.web-preview');
    const press = (name: string) => pane.getByRole('button', { name, exact: true }).click();
    const status = () => pane.locator('.web-preview-status').textContent();
    const shown = () => page.frames()[1]!;
    const heading = async () =>
      await page
        .frames()[1]
        ?.evaluate(`document.querySelector('h1')?.textContent`)
        .catch(() => null);
    const frame = async () => await shown().frameElement();
    const offer = page.getByRole('button', { name: `Open preview: http://localhost:${port}/` });
    async function inTerminal(act: () => Promise<unknown>): Promise<void> {
      await page.getByRole('tab', { name: 'bash' }).click();
      await act();
      await page.getByRole('tab', { name: `Web: localhost:${port}` }).click();
    }
    const serve = async (): Promise<void> => {
      await page.keyboard.type(`${VITE} --port ${port} --strictPort\n`);
      await offer.waitFor(patience);
    };

    await serve();
    await offer.click();
    await expect.poll(heading, patience).toBe('First');
    await clickInto(shown());
    await page.keyboard.type('typed');
    expect(await shown().locator('input').inputValue()).toBe('typed');
    await application.takePicture('web-preview');
    await expect
      .poll(() => (writeFileSync(join(folder, 'index.html'), site('Second')), heading()), {
        ...patience,
        interval: 1000,
      })
      .toBe('Second');
    const places = async () => [
      await (await frame()).boundingBox(),
      await page.locator('.web-preview-viewport').boundingBox(),
    ];
    const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
    await page.setViewportSize({ width: 1000, height: 700 });
    await expect.poll(async () => new Set((await places()).map((box) => JSON.stringify(box))).size, patience).toBe(1);

    await shown().getByText('next').click();
    await expect.poll(heading, patience).toBe('Next');
    await press('Back');
    await expect.poll(heading, patience).toBe('Second');

    // One that only this machine's own list of hosts knows, and one that the browser asks of its own accord too.
    const [, listed = 'localhost'] =
      /^127\.0\.0\.1\s+(?!localhost\b)([\w.-]+)/m.exec(readFileSync('/etc/hosts', 'utf8')) ?? [];
    const named = [`http://${listed}:${port}/`, 'http://accounts.google.com/'];
    const answers = await shown().evaluate(
      (urls) => Promise.all(urls.map((url) => fetch(url, { mode: 'no-cors' }).then(({ type }) => type, String))),
      named,
    );
    expect(answers[0]).toBe('opaque');
    await expect.poll(() => requests().ofPages?.map(({ url }) => url), patience).toContain(named[1]);
    expect(requests().own).toBeUndefined();

    await press('Console');
    const review = pane.getByRole('group', { name: 'Agent context preview' });
    await expect.poll(() => review.textContent(), patience).toMatch(/redacted: 1.*token \[redacted/s);
    await press('Add to reply field');
    await expect.poll(status, patience).toBe('No agent plugin is there to take it.');
    await press('Screenshot');
    await review.getByRole('img').waitFor(patience);
    await application.takePicture('web-preview-review');
    // The browser may still send the click to the page's frame, which has only just gone out of sight.
    const pickHeading = async (): Promise<string | null> => {
      await press('Element');
      await pane.locator('.web-preview-picker img').click({ position: { x: 300, y: 100 } });
      return await review.locator('pre').textContent({ timeout: 10_000 });
    };
    await expect.poll(pickHeading, patience).toContain('{"tag":"h1","attributes":{"id":"top"}');
    await press('Cancel');

    await shown().getByText('far').click({ noWaitAfter: true });
    await expect.poll(status, patience).toBe('Navigation stopped: https://example.invalid/far');
    const answer = async (name: string): Promise<void> => {
      await pane.getByLabel('Preview address').fill('https://example.invalid/far');
      await page.keyboard.press('Enter');
      await page.getByRole('dialog').getByRole('button', { name }).click();
    };
    await answer('Cancel');
    await expect.poll(heading, patience).toBe('Second');

    await inTerminal(async () => {
      await expect.poll(async () => (await frame()).isVisible(), patience).toBe(false);
      await page.keyboard.press('Control+c');
      await offer.waitFor({ state: 'detached', ...patience });
    });
    await press('Reload');
    await expect.poll(status, patience).toBe('The page did not load');
    await inTerminal(serve);
    await press('Reload');
    await expect.poll(status, patience).toBe('');
    await expect.poll(heading, patience).toBe('Second');

    await answer('Allow for this tab');
    await expect.poll(status, patience).toBe('The page did not load');
    await page.keyboard.press('Control+w');
    await expect.poll(() => page.frames().length, patience).toBe(1);
    await page.setViewportSize(size);
    await page.getByRole('tab', { name: 'bash' }).click();
    await page.keyboard.press('Control+c');
    await offer.waitFor({ state: 'detached', ...patience });
  },
);

test.each(EXAMPLES)('$name previews as an API, through edits and a broken syntax', async ({ name, text }) => {
  const { page, application, folder } = await running();
  const editing = new Editing(application);
  const toggle = page.getByRole('button', { name: 'Preview', exact: true });
  // The terminal would keep the keys that open a file.
  await page.getByRole('treeitem', { name: 'plain.json' }).dblclick();
  await editing.tab('plain.json').and(page.locator('[aria-selected=true]')).waitFor();
  await expect.poll(() => toggle.count(), patience).toBe(0);
  await editing.open(name);
  await toggle.click();
  const preview = page.locator('.api-preview');
  await preview.getByText('Find pet by ID').click(patience);
  await preview.getByRole('table', { name: 'Parameters' }).getByText('petId').waitFor(patience);
  await application.takePicture('api-preview');

  writeFileSync(join(folder, name), text.replace('Swagger Petstore', 'Renamed store'));
  await preview.getByRole('heading', { name: 'Renamed store' }).waitFor(patience);
  await preview.getByRole('table', { name: 'Parameters' }).getByText('petId').waitFor(patience);
  writeFileSync(join(folder, name), `{ ] ${text}`);
  await preview.getByText('can’t be read as an API description').waitFor(patience);
  expect(await preview.getByRole('heading', { name: 'Renamed store' }).count()).toBe(1);
  // The preview's own group has the button too.
  await toggle.first().click();
  await expect.poll(() => preview.count(), patience).toBe(0);
});

// The last one: the driver loses the window.
test(
  'a page follows a split, stays below the palette, and comes back from a loop and a kill',
  { timeout: 300_000 },
  async () => {
    const service = await startLocalService((path, response) => {
      response.writeHead(200, { 'content-type': 'text/html' });
      response.end(`<body style="background: #fed"><h1>${path}</h1><input><a href="/next">next</a>
      <script>fetch('/ran')</script>`);
    }, 'localhost');
    const site = `${service.origin}/`;
    let seen = 0;
    const requests = () => service.requests.slice(seen).map(({ path }) => path);
    const { page, application, browserAsked, startAnew } = await running();
    application.changeSettings({ theme: 'light-modern', language: 'ru' });
    await page.locator('html[lang=ru]').waitFor();
    await startAnew();
    const pane = page.locator('.web-preview');
    const press = (name: string) => pane.getByRole('button', { name, exact: true }).click();
    const shown = () => page.frames()[1]!;
    const heading = async () =>
      await page
        .frames()[1]
        ?.evaluate(`document.querySelector('h1')?.textContent`)
        .catch(() => null);
    const renderers = () => pageProcesses(application.home);
    async function expectLoad(act: () => Promise<unknown>): Promise<void> {
      seen = service.requests.length;
      await act();
      await expect.poll(requests, patience).toContain('/ran');
      await expect.poll(() => pane.locator('.web-preview-status').textContent(), patience).toBe('');
    }
    await page.evaluate('globalThis.isSameDocument = true');

    await page.keyboard.type(`echo Local: ${site}; cat\n`);
    await expectLoad(() => page.getByRole('button', { name: `Открыть предпросмотр: ${site}` }).click(patience));
    const before = (await pane.boundingBox())!;
    await new Editing(application).run('Разделить вправо');
    await expect.poll(async () => (await pane.boundingBox())?.width, patience).toBeLessThan(before.width);
    const places = async () => [
      await (await shown().frameElement()).boundingBox(),
      await pane.locator('.web-preview-viewport').boundingBox(),
    ];
    await application.takePicture('web-preview-split');
    await expect
      .poll(async () => {
        const [frame, viewport] = await places();
        return Math.max(
          ...(['x', 'y', 'width', 'height'] as const).map((side) => Math.abs(frame![side] - viewport![side])),
        );
      }, patience)
      .toBeLessThan(1);

    await clickInto(shown());
    await application.person.press('ctrl+shift+p');
    const list = page.getByRole('listbox');
    await list.waitFor(patience);
    await application.takePicture('web-preview-palette');
    const [{ x, y, width }, listBox] = [(await places())[0]!, (await list.boundingBox())!];
    const point = [Math.max(x, listBox.x) + 20, Math.max(y, listBox.y) + 20];
    expect(point[0]).toBeLessThan(Math.min(x + width, listBox.x + listBox.width));
    expect(await page.evaluate(`document.elementFromPoint(${point.join()}).closest('[role=listbox]') !== null`)).toBe(
      true,
    );
    await application.person.press('Escape');
    await list.waitFor({ state: 'hidden' });

    await shown().getByText('next').click();
    await expect.poll(heading, patience).toBe('/next');
    await press('Назад');
    await expect.poll(heading, patience).toBe('/');
    await press('Вперёд');
    await expect.poll(heading, patience).toBe('/next');
    await clickInto(shown());
    await expectLoad(() => application.person.press('F5'));
    expect(requests()).toContain('/next');

    await pane.getByRole('textbox').fill('https://example.invalid/far');
    await page.keyboard.press('Enter');
    await page.getByRole('dialog').waitFor();
    await application.takePicture('web-preview-origin');
    await page.getByRole('dialog').getByRole('button', { name: 'Системный браузер' }).click();
    await expect
      .poll(() => existsSync(browserAsked) && readFileSync(browserAsked, 'utf8'), patience)
      .toBe('https://example.invalid/far\n');
    expect(await heading()).toBe('/next');

    // The driver gives the window up when a frame's process ends, so the keyboard presses Reload.
    async function reloadByKey(): Promise<void> {
      seen = service.requests.length;
      await application.person.press('space');
      await expect.poll(requests, patience).toContain('/ran');
    }
    const others = renderers();
    await pane.getByRole('textbox').click();
    await page.keyboard.press('Shift+Tab');
    await shown().evaluate(`setInterval(() => { navigator.sendBeacon('/spins'); for (;;); }, 100)`);
    await expect.poll(requests, patience).toContain('/spins');
    await reloadByKey();

    const fresh = renderers().filter((id) => !others.includes(id));
    expect(fresh).not.toEqual([]);
    endProcesses(fresh);
    await expect.poll(() => renderers().some((id) => fresh.includes(id)), patience).toBe(false);
    await reloadByKey();
    await application.join();
    expect(await application.page.evaluate('isSameDocument')).toBe(true);
    await expect.poll(() => application.page.locator('.web-preview-status').textContent(), patience).toBe('');
    await application.takePicture('web-preview-back');
  },
);
