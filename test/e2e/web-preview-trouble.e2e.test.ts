import { once } from 'node:events';
import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { endProcesses, pageProcesses } from '../driver/processes.ts';
import { openShell, patience, shellHome } from '../driver/shell-terminal.ts';

test(
  'a page follows a split, stays below the palette, and comes back from a loop and a kill',
  { timeout: 300_000 },
  async () => {
    const requests: string[] = [];
    const server = createServer(({ url = '' }, response) => {
      requests.push(url);
      response.writeHead(200, { 'content-type': 'text/html' });
      response.end(`<body style="background: #fed"><h1>${url}</h1><input><a href="/next">next</a>
      <script>fetch('/ran')</script>`);
    });
    await once(server.listen(0), 'listening');
    onTestFinished(() => server.close().closeAllConnections());
    const site = `http://localhost:${(server.address() as AddressInfo).port}/`;
    const programs = makeFolder({ 'xdg-open': '#!/bin/sh\necho "$1" > "$0.asked"\n' });
    chmodSync(join(programs, 'xdg-open'), 0o755);
    await using terminal = await openShell('bash', {
      folder: makeFolder({ 'a.txt': 'text' }),
      home: shellHome({ '.config/Vorn/settings.json': '{ "theme": "light-modern", "language": "ru" }' }),
      variables: { PATH: `${programs}:${process.env['PATH']}` },
    });
    const { page, application } = terminal;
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
      requests.length = 0;
      await act();
      await expect.poll(() => requests, patience).toContain('/ran');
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

    await shown().locator('input').click();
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
    await shown().locator('input').click();
    await expectLoad(() => application.person.press('F5'));
    expect(requests).toContain('/next');

    await pane.getByRole('textbox').fill('https://example.invalid/far');
    await page.keyboard.press('Enter');
    await page.getByRole('dialog').waitFor();
    await application.takePicture('web-preview-origin');
    await page.getByRole('dialog').getByRole('button', { name: 'Системный браузер' }).click();
    const asked = join(programs, 'xdg-open.asked');
    await expect
      .poll(() => existsSync(asked) && readFileSync(asked, 'utf8'), patience)
      .toBe('https://example.invalid/far\n');
    expect(await heading()).toBe('/next');

    // The driver gives the window up when a frame's process ends, so the keyboard presses Reload.
    async function reloadByKey(): Promise<void> {
      requests.length = 0;
      await application.person.press('space');
      await expect.poll(() => requests, patience).toContain('/ran');
    }
    const others = renderers();
    await pane.getByRole('textbox').click();
    await page.keyboard.press('Shift+Tab');
    await shown().evaluate(`setInterval(() => { navigator.sendBeacon('/spins'); for (;;); }, 100)`);
    await expect.poll(() => requests, patience).toContain('/spins');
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
