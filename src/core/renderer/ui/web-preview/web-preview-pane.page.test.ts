/*
 * Drives a real pane in a browser with a made-up host behind it. The first test follows the
 * address field from typing through loading to the host's answer. The second follows a login
 * through asking, answering, refusal and a change of origin, watching the focus and the two
 * fields.
 */
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { WebPreviewSnapshot } from '#contracts/shared/web-preview.ts';
import { WebPreviewPane } from './web-preview-pane.ts';

const before: WebPreviewSnapshot = {
  id: 'one',
  url: 'http://localhost:1/',
  title: '',
  canGoBack: false,
  canGoForward: false,
  status: 'ready',
};

test.each(['Enter', 'Open'])('an address entered by %s stays in its field while it loads', async (way) => {
  // Held open by hand, so the pane can be looked at while the command is still on its way.
  const answer = Promise.withResolvers<WebPreviewSnapshot>();
  const pane = new WebPreviewPane(before, {
    api: { command: () => answer.promise, layout: async () => {}, capture: () => Promise.reject(new Error('unused')) },
    stage: async () => {},
  });
  document.body.append(pane.el);
  const address = pane.el.querySelector('input')!;
  expect(address.value).toBe(before.url);

  address.focus();
  address.value = 'http://localhost:2';
  // Setting `value` by script fires no event, and the pane learns of an edit only from `input`.
  address.dispatchEvent(new Event('input'));
  if (way === 'Enter') pane.el.querySelector('form')!.requestSubmit();
  else {
    const open = pane.el.querySelector<HTMLButtonElement>('input + button')!;
    // This moves the focus off the field, so only the loading status can protect the text; with
    // Enter the field keeps the focus.
    open.focus();
    open.click();
  }
  // The snapshot still has the old address, which must not overwrite the entered one.
  pane.update({ ...before, status: 'loading' });
  expect(address.value).toBe('http://localhost:2');

  answer.resolve({ ...before, url: 'http://localhost:2/' });
  // The closing slash shows that the text now comes from the snapshot and not from the typing.
  await expect.poll(() => address.value).toBe('http://localhost:2/');
  pane.dispose();
  pane.el.remove();
});

test('a server’s wish for a login takes no keyboard, keeps what is typed, and belongs to its origin', async () => {
  const sent: unknown[] = [];
  const pane = new WebPreviewPane(before, {
    api: {
      // Answers with a snapshot that has no login, which is what hides the form later on.
      command: async (_id, command) => (sent.push(command), before),
      layout: async () => {},
      capture: () => Promise.reject(new Error('unused')),
    },
    stage: async () => {},
  });
  document.body.append(pane.el);
  pane.focus();
  const focused = document.activeElement;
  const login = { origin: 'http://localhost:1', isRefused: false };
  pane.update({ ...before, login });
  const form = pane.el.querySelector<HTMLFormElement>('.web-preview-login')!;
  const [name, password] = [...form.querySelectorAll('input')];
  expect([document.activeElement === focused, form.textContent]).toEqual([
    true,
    'http://localhost:1 просит войтиВойтиОтмена',
  ]);
  name!.value = 'me';
  password!.value = 'secret';
  // The same origin again, so this update must leave both fields alone.
  pane.update({ ...before, login, status: 'loading' });
  password!.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => form.hidden).toBe(true);
  expect(sent).toEqual([{ type: 'sign-in', origin: login.origin, name: 'me', password: 'secret' }]);
  pane.update({ ...before, login: { ...login, isRefused: true } });
  // The name outlives a refusal, but the password was emptied when it was sent.
  expect([name!.value, password!.value]).toEqual(['me', '']);
  pane.update({ ...before, login: { origin: 'http://localhost:2', isRefused: false } });
  // Another origin asks, so nothing typed for the first may remain.
  expect(name!.value).toBe('');
  pane.dispose();
  pane.el.remove();
});
