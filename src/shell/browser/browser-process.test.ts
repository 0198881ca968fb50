import { expect, test } from 'vitest';
import { browserSwitches } from './browser-process.ts';

const options = { executable: 'chromium', profile: '/p', applicationName: 'Test' };

test.each([
  { automation: false, isRoot: false, risky: [] },
  { automation: false, isRoot: true, risky: ['--no-sandbox'] },
  { automation: true, isRoot: false, risky: ['--remote-debugging-port=0'] },
])('weakens the browser only where it must: %o', ({ risky, ...run }) => {
  const switches = browserSwitches({ ...options, ...run });
  // Views need it for plain http in the local network. Every other page's requests pass a gate of the shell.
  const forViews = '--allow-running-insecure-content';
  expect(
    switches.filter((one) => one !== forViews).filter((one) => /sandbox|debugging-port|security|allow/.test(one)),
  ).toEqual(risky);
});
