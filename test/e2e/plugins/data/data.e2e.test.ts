/** What plugins keep, read, fetch and send. All these parts share one application, in this order. */
import { describe } from 'vitest';
// Here, since an application that a part imports first would end with it.
import './samples.ts';

describe('what the workbench keeps', async () => {
  await import('./storage.part.test.ts');
});
describe('updates and removals', async () => {
  await import('./data.part.test.ts');
});
describe('the network', async () => {
  await import('./network.part.test.ts');
});
// The last one: it closes the window.
describe('the project', async () => {
  await import('./files.part.test.ts');
});
