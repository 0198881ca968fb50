import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { PLUGIN_DECODER_SCHEME } from '#contracts/plugin-api/contracts/schemes.ts';
import { joinBrowser } from '#test/driver/browser-connection.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { startOnce } from '#test/driver/start-once.ts';
import { findBrowser } from '../browser/find-browser.ts';
import { startTestDesktop } from './test-desktop.ts';

/** The browser with little room for a page's heap: the four gigabytes that it has else take long to fill. */
function browserOfSmallHeap(): string {
  const browser = findBrowser({ environment: process.env, platform: process.platform });
  const folder = makeFolder({ browser: `#!/bin/sh\nexec '${browser}' --js-flags=--max-old-space-size=400 "$@"\n` });
  chmodSync(join(folder, 'browser'), 0o755);
  return join(folder, 'browser');
}

/** One desktop with a window for all tests of a file, whichever of its parts they are in. */
export const sharedDesktop = startOnce(async () => {
  const application = await startTestDesktop({
    automation: true,
    schemes: ['own', PLUGIN_DECODER_SCHEME],
    browser: browserOfSmallHeap(),
  });
  return { application, opened: await application.open(), [Symbol.asyncDispose]: () => application.end() };
});

/** An outside driver for the rest of a part. While it is there, every page believes to have the keyboard. */
export const driveOnce = () =>
  startOnce(async () => {
    const { application } = await sharedDesktop();
    const driver = await joinBrowser(application.desktop.automationEndpoint() as string);
    return { driver, [Symbol.asyncDispose]: () => driver.close() };
  });
