/*
 * Follows a file from the moment it is opened to the plugin that draws it: which of several claims
 * wins, how a file waits for a handler that is not there yet, and when it is left to the text
 * editor. The tests drive a real handler table and waitlist with a test clock, so waiting takes no
 * real time. Ports are stubs that a test replaces where its case needs it.
 */
import { expect, test, vi } from 'vitest';
import { resolveFileHandler } from '#core/shared/files/resolve-file-handler.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import type { Tab } from '../../workbench/tabs/contract.ts';
import { FileHandlers, type FileHandlersPorts } from './file-handlers.ts';
import { FileHandlerWaitlist } from './waitlist.ts';

const spec = (...extensions: string[]) => ({ extensions, open: () => undefined });

/**
 * Unless a test says otherwise, an unclaimed file is held for 1000 ms. The stub answers with the
 * plugin's id and the path, as in "draw/a.svg", so a result tells which handler took which file.
 */
function handlersWith(ports: Partial<FileHandlersPorts> = {}) {
  const clock = createTestClock();
  const openHandledFile = vi.fn<FileHandlersPorts['openHandledFile']>(async ({ pluginId }, path) => pluginId + path);
  const handlers = new FileHandlers({
    waitlist: new FileHandlerWaitlist(1000, clock),
    allTabs: () => [],
    requestClose: () => undefined,
    areHandlersEnding: () => false,
    openHandledFile,
    openFileWhenHandlerArrives: () => true,
    ...ports,
  });
  return { clock, handlers, openHandledFile };
}

// An exact name wins over the longest extension, and an extension over a media type. Between equal
// extensions the order of the claims does not decide: `a-short` wins though `b-short` stands
// before it. "/p/gz" has no dot, so ".gz" does not claim it.
test.each([
  ['/p/Data.TAR.gz', undefined, 'long'],
  ['/p/x.gz', 'application/gzip', 'a-short'],
  ['/p/exact.tar.gz', undefined, 'name'],
  ['/p/x', 'Application/Gzip', 'media'],
  ['/p/x.bin', undefined, 'spare'],
  ['/p/gz', undefined, undefined],
])('%s of the type %s goes to %s', (path, mediaType, pluginId) => {
  const claims = [
    { pluginId: 'spare', patterns: ['exact.tar.gz', '.bin'], fallback: true },
    { pluginId: 'media', patterns: ['application/gzip', ''] },
    { pluginId: 'b-short', patterns: ['.gz'] },
    { pluginId: 'a-short', patterns: [' .GZ'] },
    { pluginId: 'long', patterns: ['.gz', '.tar.gz'] },
    { pluginId: 'name', patterns: ['exact.tar.gz'] },
  ];
  expect(resolveFileHandler(path, claims, { mediaType })?.claim.pluginId).toBe(pluginId);
});

test('a new handler gets the waiting files that it claims, once; the others become text when their time is up', async () => {
  const { clock, handlers, openHandledFile } = handlersWith();
  // The second "/a.svg" gets the promise of the first, so two paths wait, not three. The handler
  // for ".SVG" takes one of them, which leaves a size of 1.
  const openings = ['/a.svg', '/a.svg', '/b.csv'].map((path) => handlers.open(path, {}));
  handlers.register('draw', spec('.SVG'));
  expect(handlers.waitlist.size).toBe(1);
  await clock.advance(1000);
  expect(await Promise.all(openings.map(async (opening) => opening))).toEqual(['draw/a.svg', 'draw/a.svg', undefined]);
  // The wait for "/b.csv" is over by now, so this late handler is not offered it and the stub's
  // count stays at one.
  handlers.register('table', spec('.csv'));
  expect(openHandledFile).toHaveBeenCalledOnce();
});

test('a file waits as long as its plugin may take to start', async () => {
  const clock = createTestClock();
  const { handlers } = handlersWith({ waitlist: new FileHandlerWaitlist(undefined, clock) });
  const slow = handlers.open('/a.svg', {});
  const never = handlers.open('/b.csv', {});
  // At 19,000 ms a handler still gets its file; by 20,000 ms the other file is given up. Together
  // they pin the default wait between these two.
  await clock.advance(19_000);
  handlers.register('draw', spec('.svg'));
  await clock.advance(1000);
  expect([await slow, await never]).toEqual(['draw/a.svg', undefined]);
});

test('a handler that is about to end takes no file, which waits for the next one', async () => {
  let areEnding = true;
  const { handlers } = handlersWith({ areHandlersEnding: () => areEnding });
  const last = handlers.register('last', spec('.svg'));
  const opening = handlers.open('/a.svg', {});
  last.dispose();
  // This has to change before the next handler registers: registering offers the waiting files at
  // once, and that offer checks the same port.
  areEnding = false;
  handlers.register('next', spec('.svg'));
  expect(await opening).toBe('next/a.svg');
});

test('a file waits for no plugin that nobody declares, or that did not start', async () => {
  expect(handlersWith({ openFileWhenHandlerArrives: () => false }).handlers.open('/a.svg', {})).toBeUndefined();
  const { handlers } = handlersWith({
    openFileWhenHandlerArrives(_path, _open, undelivered) {
      // By the time the microtask runs the file is already held, so this also covers that a failed
      // start releases it without the clock moving.
      queueMicrotask(undelivered);
      return true;
    },
  });
  expect(await handlers.open('/a.svg', {})).toBeUndefined();
  expect(handlers.waitlist.size).toBe(0);
});

test('the end of a handler asks to close the files of its plugin, and no other tab', () => {
  const tabs = [
    { id: 'file', ownerPluginId: 'draw', filePath: '/a.svg' },
    { id: 'view', ownerPluginId: 'draw' },
    { id: 'other', ownerPluginId: 'table', filePath: '/b.csv' },
  ] as Tab[];
  const requestClose = vi.fn();
  const { handlers } = handlersWith({ allTabs: () => tabs, requestClose });
  handlers.register('draw', spec('.svg')).dispose();
  // "view" has the right owner but no file path, and "other" another owner, so only "file" is
  // asked to close.
  expect([handlers.table.size, requestClose.mock.calls]).toEqual([0, [['file']]]);
});
