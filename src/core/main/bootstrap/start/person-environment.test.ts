/*
 * Feeds `composePersonEnvironment` made-up variables, with and without the npm marker
 * `npm_lifecycle_event`, and compares what is passed on.
 */
import { expect, it } from 'vitest';
import { composePersonEnvironment } from './person-environment.ts';

it('started by npm, the application hides what npm added for it', () => {
  const { variables, user } = composePersonEnvironment(
    {
      PATH: '/vorn/node_modules/.bin:/node_modules/.bin:/npm/lib/node-gyp-bin:/home/me/bin:/usr/bin',
      npm_lifecycle_event: 'start',
      npm_config_prefix: '/usr',
      INIT_CWD: '/home/me',
      NODE: '/usr/bin/node',
      EDITOR: 'vi',
      LANG: 'ru_RU.UTF-8',
    },
    '/home/me',
  );
  // The folder ending in `node-gyp-bin` is the third of five, so only the last two stay; `EDITOR`
  // goes because its value is exactly `vi`.
  expect(variables).toEqual({ PATH: '/home/me/bin:/usr/bin', LANG: 'ru_RU.UTF-8' });
  expect(user.pathWithUserToolDirectories().startsWith('/home/me/bin:/usr/bin:')).toBe(true);
});

// Without `npm_lifecycle_event` even `NODE` and a `node_modules/.bin` folder stay.
it('started otherwise, it passes on what it got', () => {
  const environment = { PATH: '/x/node_modules/.bin:/usr/bin', NODE: 'mine' };
  expect(composePersonEnvironment(environment, '/home/me').variables).toEqual(environment);
});
