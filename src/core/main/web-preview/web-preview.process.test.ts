import { PNG } from 'pngjs';
import { expect, test, vi } from 'vitest';
import { WEB_PREVIEW_LIMITS as LIMITS } from '#contracts/shared/web-preview.ts';
import { apiOf, startTestHost } from '../bootstrap/testing.ts';
import { WebPreviewConsole } from './captures.ts';
import { validatePreviewPng } from './preview-png.ts';

const LOCAL = 'http://localhost:5173/';
const SHOWN = { x: 10, y: 10, width: 16_000, height: 300, visible: true };
const picture = { png: PNG.sync.write(new PNG({ width: 4, height: 3 })), width: 4, height: 3 };

async function openPreview() {
  const running = await startTestHost();
  const api = apiOf(running.page);
  const { id } = await api.webPreview.open(LOCAL);
  const window = running.shell.windows()[0]!;
  const view = Object.assign(window.views[0]!, { picture });
  await api.webPreview.layout(id, SHOWN);
  return { ...running, api, window, view, id, previews: api.webPreview };
}

test('a preview stays inside its window, serves no other, and ends with its page', async () => {
  const { openWindow, page, window, view, id } = await openPreview();
  expect(view.bounds.x + view.bounds.width).toBe(window.contentSize().width);
  const other = apiOf(openWindow()).webPreview;
  for (const call of [other.close(id), other.capture(id, { kind: 'console' }), other.command(id, { type: 'reload' })]) {
    await expect(call).rejects.toMatchObject({ message: 'web_preview_owner_mismatch' });
  }
  page.reload();
  await vi.waitFor(() => expect(view.destroyed).toBe(true));
});

test.each(['file:///etc/passwd', 'http://me:secret@localhost/', 'javascript:1', `${LOCAL}${'é'.repeat(2100)}`])(
  'address %# is refused',
  async (url) => {
    const { previews, id } = await openPreview();
    await expect(previews.open(url)).rejects.toMatchObject({ message: 'web_preview_url_invalid' });
    await expect(previews.command(id, { type: 'navigate', url })).rejects.toMatchObject({
      message: 'web_preview_url_invalid',
    });
  },
);

test('an origin is allowed for one tab, and the page is out of sight while the person is asked', async () => {
  const { previews, host, window, view, id } = await openPreview();
  const url = 'https://example.org/a';
  expect(await view.goTo(url)).toBe(false);
  const ask = vi.spyOn(host.questions, 'ask').mockImplementation(async () => {
    await previews.layout(id, SHOWN);
    return view.visible ? 'cancel' : 'allow';
  });
  const snapshot = await previews.command(id, { type: 'navigate', url });
  expect([snapshot.url, snapshot.blockedUrl, view.visible]).toEqual([url, undefined, true]);
  expect([await view.goTo('https://example.org/b'), await view.goTo('http://example.org/')]).toEqual([true, false]);
  await previews.open(LOCAL);
  expect(await window.views[1]!.goTo(url)).toBe(false);
  expect(ask).toHaveBeenCalledOnce();
});

test('a server that wants a login is answered in the pane, once for each time that the person loads a page', async () => {
  const { previews, view, id } = await openPreview();
  const [local, other] = ['http://localhost:5173', 'http://localhost:1'];
  const login = async () => (await previews.command(id, { type: 'decline-login', origin: 'nobody' })).login;
  const want = (origin: string, isRefused = false) => view.options.loginWanted?.(origin, isRefused);
  want(local);
  want(other);
  expect(await login()).toEqual({ origin: local, isRefused: false });
  // An answer that was meant for another server reaches none.
  await previews.command(id, { type: 'sign-in', origin: other, name: 'me', password: 'secret' });
  await previews.command(id, { type: 'sign-in', origin: local, name: 'me', password: 'secret' });
  expect([...view.logins]).toMatchObject([[local, { name: 'me', password: 'secret' }]]);
  expect(await login()).toBeUndefined();
  want(local, true);
  expect(await login()).toEqual({ origin: local, isRefused: true });
  await previews.command(id, { type: 'decline-login', origin: local });
  want(local);
  await view.goTo(`${LOCAL}again`);
  want(local);
  expect(await login()).toBeUndefined();
  await previews.command(id, { type: 'reload' });
  want(local);
  expect(await login()).toEqual({ origin: local, isRefused: false });
});

test('only a consenting plugin gets a capture, and only one of the page that is still there', async () => {
  const { previews, host, view, id } = await openPreview();
  const screenshot = await previews.capture(id, { kind: 'screenshot' });
  const seal = (contextId = screenshot.id) => previews.sealCapture('bearer', id, contextId);
  const operations: string[] = [];
  const resource = { handle: 'image', revision: '1' };
  Object.assign(host.plugins, {
    resolvePluginPrincipal: () => 'agent',
    installationIdOf: () => 'installation',
    agentTaskOperations: () => operations,
    sealWebPreviewImage: async (_page: unknown, _principal: string, png: Uint8Array) =>
      picture.png.equals(png) && resource,
  });
  await expect(seal()).rejects.toThrow('web_preview_consumer_denied');
  operations.push('attach-context');
  expect(await seal()).toMatchObject({ kind: 'screenshot', resource });

  let latest = screenshot;
  for (let count = 0; count < LIMITS.contextDrafts; count++) latest = await previews.capture(id, { kind: 'console' });
  await expect(seal()).rejects.toMatchObject({ message: 'web_preview_context_stale' });
  expect(await seal(latest.id)).toMatchObject({ kind: 'console', text: '' });
  await view.goTo(`${LOCAL}other`);
  await expect(seal(latest.id)).rejects.toMatchObject({ message: 'web_preview_context_stale' });
});

test('the console keeps its end within the budget, and says what it left out', () => {
  const log = new WebPreviewConsole();
  for (let count = 0; count < 20; count++) log.append('я'.repeat(4000));
  log.append('я'.repeat(5000));
  const { text } = log.snapshot();
  expect(Buffer.byteLength(text)).toBeLessThanOrEqual(LIMITS.contextTextBytes);
  expect(text.split('\n').map((line) => line.slice(0, 8))).toEqual([...Array<string>(8).fill('яяяяяяяя'), '[console']);
});

test.each<[string, (png: Buffer) => Buffer, string]>([
  ['cut short', (png) => png.subarray(0, 23), 'invalid'],
  ['without its pixels', (png) => png.subarray(0, 45), 'invalid'],
  ['of another kind', (png) => png.fill(0, 1, 2), 'invalid'],
  ['with a header that lies', (png) => png.fill(9, 19, 20), 'invalid'],
  ['without rows', (png) => png.fill(0, 20, 24), 'budget'],
  ['too large', (png) => png.fill(255, 16, 20), 'budget'],
])('a PNG %s is refused', async (_name, change, code) => {
  await expect(validatePreviewPng(change(Buffer.from(picture.png)))).rejects.toThrow(`web_preview_screenshot_${code}`);
});
