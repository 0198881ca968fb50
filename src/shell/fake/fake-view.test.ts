/*
 * Takes one fake view through loading, refusal, failure and history, then reloads the window's
 * page to see the view and a port end together. The `events` list gathers the view's whole life in
 * order and is compared once, at the end.
 */
import { expect, test } from 'vitest';
import { createChannel } from '../ports/host-port.ts';
import { listenTo } from '../testing/ports.ts';
import { FakeShell } from './fake-shell.ts';

test('a fake view loads, fails and goes back as a real one does, and ends with its window’s document and ports', async () => {
  const shell = new FakeShell();
  await shell.ready();
  const bounds = { x: 0, y: 0, width: 9, height: 9 };
  const window = shell.createWindow({ bounds, minimum: bounds, background: '#000', title: '', page: {} });
  await window.page.load('file:///index.html');
  const view = window.createView({ label: 'View', mayNavigate: (url) => url !== 'http://refused/' });
  view.server = (url) => (url === 'http://down/' ? null : `Title of ${url}`);
  const events: string[] = [];
  for (const event of ['loaded', 'failed', 'destroyed'] as const) view.on(event, () => events.push(event));

  await view.load('http://one/');
  expect([await view.goTo('http://two/'), await view.goTo('http://refused/')]).toEqual([true, false]);
  await expect(view.load('http://down/')).rejects.toThrow('could not be loaded');
  // The failed address has taken its place in the history: one, two, down. A step back therefore
  // lands on two, with an entry on either side.
  await view.history(-1);
  expect(view.state()).toEqual({
    url: 'http://two/',
    title: 'Title of http://two/',
    canGoBack: true,
    canGoForward: true,
  });

  const [own, handed] = createChannel();
  window.page.onDelivery((value, [port]) => port?.post(value));
  window.page.postMessage('claim', [handed]);
  const port = listenTo(own);
  expect(await port.next()).toBe('claim');
  // The new document inherits nothing: the reload closes the port that the old one held and
  // destroys the view.
  window.page.reload();
  await port.closed;
  expect(events).toEqual(['loaded', 'loaded', 'failed', 'loaded', 'destroyed']);
});
