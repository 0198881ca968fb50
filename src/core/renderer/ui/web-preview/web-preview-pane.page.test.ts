import { expect, test } from 'vitest';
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
  address.dispatchEvent(new Event('input'));
  if (way === 'Enter') pane.el.querySelector('form')!.requestSubmit();
  else {
    const open = pane.el.querySelector<HTMLButtonElement>('input + button')!;
    open.focus();
    open.click();
  }
  pane.update({ ...before, status: 'loading' });
  expect(address.value).toBe('http://localhost:2');

  answer.resolve({ ...before, url: 'http://localhost:2/' });
  await expect.poll(() => address.value).toBe('http://localhost:2/');
  pane.dispose();
  pane.el.remove();
});
