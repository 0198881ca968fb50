import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pressLast } from '#shell/testing/press-last.ts';
import { type Application, startApplication } from '../../../driver/application.ts';
import { makeFolder, makeProject } from '../../../driver/fixture.ts';
import { freePort } from '../../../driver/free-port.ts';
import { openPanel, openPlugins } from '../../../driver/plugins.ts';
import { startOnce } from '../../../driver/start-once.ts';
import { bundleCourier, LARGE_BYTES, startCourierServer } from '../../../plugins/courier/server.ts';
import { program } from '../../../program.ts';

const SLOWLY = { timeout: 60_000 };
const LONG = 480_000;
const SECRET = 'correct-horse-battery';
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

class Courier {
  readonly #application: Application;

  constructor(application: Application) {
    this.#application = application;
  }

  get panel() {
    return this.#application.page.locator('[data-plugin-view="courier"]');
  }

  async show(): Promise<void> {
    const icon = this.#application.page.locator('[data-panel-key="courier:courier"]');
    await openPanel(icon, this.panel.locator('p[role=status]'));
  }

  /** Presses a button, and answers what the plugin tells of it. */
  async press(name: string, meanwhile?: () => Promise<unknown>): Promise<unknown> {
    const status = async () => JSON.parse((await this.panel.locator('p[role=status]').textContent())!);
    const [presses] = await status();
    await this.panel.getByRole('button', { name, exact: true }).click();
    await meanwhile?.();
    await expect.poll(async () => (await status())[0], SLOWLY).toBe(presses + 1);
    return (await status())[1];
  }

  /** As a person does with an installed plugin that asks for private addresses. */
  async allow(): Promise<void> {
    const { page } = this.#application;
    await openPlugins(this.#application);
    const card = page.locator('.plugin-card[data-plugin=courier]');
    await card.getByRole('switch').check();
    const row = card.locator('[data-capability=http]');
    if (!(await row.isVisible())) await card.getByText('Permissions', { exact: true }).click();
    await row.getByRole('button', { name: 'Allow' }).click();
    await this.#application.answer('Allow');
    await row.getByText('Allowed').waitFor();
  }

  async revoke(): Promise<void> {
    await openPlugins(this.#application);
    const row = this.#application.page.locator('.plugin-card[data-plugin=courier] [data-capability=http]');
    await row.getByRole('button', { name: 'Revoke' }).click();
    await row.getByText('Denied').waitFor();
  }
}

/** Picks a place to save, where a file is already. */
async function replace(application: Application, path: string): Promise<void> {
  const dialog = await application.dialog();
  const closed = dialog.waitForEvent('close');
  await dialog.getByRole('textbox').last().fill(path);
  await dialog.locator('.v-primary').click();
  await pressLast(dialog.getByRole('button', { name: 'Replace', exact: true }));
  await closed;
}

function unfinished(folder: string): string[] {
  return readdirSync(folder).filter((name) => name.endsWith('.part'));
}

/** The sample as somebody has installed it. */
const running = startOnce(async () => {
  await using ends = new AsyncDisposableStack();
  const atEnd = (end: () => void): void => ends.defer(end);
  const [server, other] = [await startCourierServer(atEnd), await startCourierServer(atEnd)];
  const installedPackages = [await bundleCourier(server, other)];
  const application = ends.use(await startApplication({ folder: makeFolder(), installedPackages }));
  const started = ends.move();
  return { application, server, other, [Symbol.asyncDispose]: () => started.disposeAsync() };
});

test(
  'an installed plugin reaches the server that it declares, and no other address on this machine',
  async () => {
    const { application, server, other } = await running();
    const courier = new Courier(application);
    await courier.allow();
    await courier.show();

    const { answer, cancelled } = (await courier.press('Request')) as Record<string, Record<string, unknown>>;
    expect(answer).toMatchObject({ status: 200, ok: true, body: 'heard hello' });
    expect([JSON.stringify(answer).includes('hidden'), cancelled]).toEqual([false, expect.any(String)]);
    expect(await courier.press('Stream')).toEqual({ heard: ['open', 'first', 'done'], long: ['open', 'first'] });
    const refused = (await courier.press('Forbidden')) as Record<string, string>;
    expect(Object.values(refused).map((text) => /127\.0\.0\.1|169\.254\.169\.254/.exec(text)?.[0])).toEqual([
      '127.0.0.1',
      '169.254.169.254',
      '127.0.0.1',
      '169.254.169.254',
    ]);
    expect(other.heard).toEqual([]);
    expect(await courier.press('Product')).toBe('plugin_broker_refused');
    await application.takePicture('plugin-network');
    await courier.press('Listen');
    expect(server.listeners()).toBe(1);
    await courier.revoke();
    await expect.poll(() => server.listeners(), SLOWLY).toBe(0);
    expect(await courier.press('Request')).toBe('plugin_broker_failed');
  },
  LONG,
);

test(
  'a plugin asks for an origin, logs in with a secret it never sees, and saves a large file',
  async () => {
    const { application, server } = await running();
    const place = makeProject();
    const file = join(place, 'saved.bin');
    writeFileSync(file, 'old');
    const courier = new Courier(application);
    await courier.allow();
    await courier.show();
    expect(await courier.press('Use')).toContain('http_origin_not_granted');
    const dismissed = async (): Promise<void> => {
      const dialog = await application.dialog();
      await dialog.getByRole('button', { name: 'Cancel' }).waitFor();
      await dialog.keyboard.press('Escape').catch(() => {});
    };
    expect(await courier.press('Ask', dismissed)).toEqual({ outcome: 'declined', origin: server.origin });
    expect(await courier.press('Use')).toContain('http_origin_not_granted');
    const agree = async () => application.answer('Allow');
    expect(await courier.press('Ask', agree)).toEqual({ outcome: 'granted', origin: server.origin });
    expect(await courier.press('Use')).toBe(200);

    await courier.panel.getByLabel('Token').pressSequentially(SECRET);
    expect(await courier.press('Try typed')).toEqual({
      status: 200,
      ok: true,
      capture: { ok: true, captured: { '/name': 'Ada' } },
    });
    expect(server.heard.at(-1)).toMatchObject({ authorization: `Bearer ${SECRET}` });
    await courier.press('Keep');
    expect(await courier.press('Log in')).toEqual({ body: '{"user":"ada"}', cookies: [], status: 200 });
    expect(server.heard.at(-2)!.body).toBe(`{"user":"ada","password":"${SECRET}"}`);
    expect(server.heard.at(-1)!.authorization).toBe('Bearer session-token-1');
    expect(await courier.press('Echo')).toContain('secret_echo_detected');
    expect(await courier.press('Download')).toBe('heard ');

    const choose = async () => replace(application, file);
    expect(await courier.press('Begin saving', choose)).toBe('running');
    expect(unfinished(place)).toHaveLength(1);
    expect(await courier.press('Stop saving')).toMatchObject({ state: 'cancelled' });
    expect([unfinished(place), readFileSync(file, 'utf8')]).toEqual([[], 'old']);
    expect(await courier.press('Begin saving', choose)).toBe('running');
    await application.kill();
    const told = [application.output];

    // The host was killed over an unfinished file.
    expect(unfinished(place)).toHaveLength(1);
    await application.start();
    await courier.show();
    await expect.poll(() => unfinished(place), SLOWLY).toEqual([]);
    expect(readFileSync(file, 'utf8')).toBe('old');
    expect(await courier.press('Use')).toBe(200);
    expect(await courier.press('Give up')).toEqual({ outcome: 'revoked' });
    expect(await courier.press('Use')).toContain('http_origin_not_granted');
    server.finish();
    expect(await courier.press('Save', async () => replace(application, file))).toMatchObject({
      state: 'succeeded',
      receivedBytes: LARGE_BYTES,
      location: { handle: expect.any(String) },
    });
    expect(statSync(file).size).toBe(LARGE_BYTES);
    const stored = readdirSync(application.userData, { recursive: true, encoding: 'utf8' })
      .map((name) => join(application.userData, name))
      .filter((path) => !path.includes('/browser/') && existsSync(path) && statSync(path).isFile())
      .map((path) => readFileSync(path, 'latin1'));
    told.push(application.output, ...stored);
    expect([SECRET, 'session-token-1'].filter((secret) => told.some((text) => text.includes(secret)))).toEqual([]);
  },
  LONG,
);

/** The sample as a part of the product, in a repository with a picture, and the port where notebooks will be run. */
const shipped = startOnce(async () => {
  await using ends = new AsyncDisposableStack();
  const server = await startCourierServer((end) => ends.defer(end));
  const port = await freePort();
  const jupyter = `http://127.0.0.1:${port}`;
  const folder = makeFolder({ 'main.py': '', '.gitignore': '.venv\n' });
  writeFileSync(join(folder, 'dot.png'), Buffer.from(DOT, 'base64'));
  execFileSync(program('git'), ['init', '-q'], { cwd: folder });
  const venv = ['-m', 'venv', '--without-pip', '--system-site-packages', join(folder, '.venv')];
  execFileSync(program('systemPython'), venv);
  const target = (address: string) =>
    ({ protocol: 'http:', hostname: '127.0.0.1', port: Number(new URL(address).port) }) as const;
  const placement = { type: 'header', name: 'authorization', scheme: 'raw' } as const;
  const scope = {
    id: 'jupyter',
    fixed: [jupyter],
    requestSecretSlots: [{ id: 'token', kind: 'utf8-text', placement }],
  } as const;
  const changes = {
    capabilities: ['http', 'secrets', 'files', 'exec'],
    privateHttp: [server.origin, jupyter].map(target),
  } as const;
  const sample = await bundleCourier(server, { origin: jupyter }, changes, [scope]);
  const application = ends.use(await startApplication({ folder, builtinPackages: [sample] }));
  const started = ends.move();
  return { application, server, port, jupyter, [Symbol.asyncDispose]: () => started.disposeAsync() };
});

test(
  'the product’s plugin runs git and posts a picture of the project',
  async () => {
    const { application, server } = await shipped();
    const courier = new Courier(application);
    await courier.show();
    expect(await courier.press('Product')).toEqual({ stdout: '?? .gitignore\n?? dot.png\n?? main.py\n', status: 200 });
    expect(server.heard[0]!.body).toBe(`{"image":"data:image/png;base64,${DOT}"}`);
  },
  LONG,
);

test(
  'a notebook runs on a server with the token that the person has stored',
  async () => {
    program('ipykernel');
    const { application, port, jupyter } = await shipped();
    const home = makeProject();
    const options = ['--allow-root', '--no-browser', '--ip=127.0.0.1', `--port=${port}`, `--ServerApp.token=${SECRET}`];
    const notebooks = spawn(program('jupyterServer'), options, {
      env: { HOME: home, PATH: '/usr/bin:/bin' },
      cwd: home,
      stdio: 'ignore',
    });
    onTestFinished(async () => {
      if (notebooks.kill()) await once(notebooks, 'exit');
    });
    const kernels = () =>
      fetch(`${jupyter}/api/kernels`, { headers: { authorization: `token ${SECRET}` } }).then((answer) =>
        answer.json(),
      );
    await expect.poll(kernels, SLOWLY).toEqual([]);

    const { page } = application;
    await page.locator('#statusbar').getByText('Toolchains ▾').click(SLOWLY);
    await page.getByRole('option', { name: /Python/ }).click();
    await page.getByPlaceholder('Choose a toolchain').waitFor(SLOWLY);
    await page.getByRole('option').filter({ hasText: '.venv' }).first().click();
    const courier = new Courier(application);
    await courier.show();
    await courier.panel.getByLabel('Token').pressSequentially(`token ${SECRET}`);
    await courier.press('Keep');
    expect(await courier.press('Compute')).toBe('42');
    await expect.poll(kernels, SLOWLY).toEqual([]);
  },
  LONG,
);
