/** The shell with the real browser. One desktop serves the tests of all these parts, in this order. */
import { describe } from 'vitest';
// Here, since a desktop that a part imports first would end with it.
import './testing/shared-desktop.ts';

describe('hidden pages', async () => {
  await import('./hidden/hidden-page.part.test.ts');
});
describe('child views', async () => {
  await import('./views/child-view.part.test.ts');
  await import('./views/view-logins.part.test.ts');
});
describe('the decoder of plugins’ files', async () => {
  await import('#core/main/plugin-host/runtime/decoder/decoder.part.test.ts');
});
describe('windows', async () => {
  await import('./windows.part.test.ts');
});
describe('services', async () => {
  await import('./services/services.part.test.ts');
});
// The last one: it ends the desktop.
describe('life of the browser', async () => {
  await import('./browser/life.part.test.ts');
});
