import { describe, expect, it } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import { effectiveHistoryMode, type LaunchPorts, readyLaunch, type TerminalSettings } from './terminal-launch.ts';

const page = { id: 1 } as Page;
const size = { cols: 80, rows: 24 };

function ports(settings: Partial<TerminalSettings> = {}): LaunchPorts {
  return {
    settings: () => ({
      terminalProfiles: [
        { id: 'work', name: 'Work', command: 'zsh', args: ['-f'], env: { A: '1' } },
        { id: 'plain', name: 'Plain', command: '', args: [] },
      ],
      defaultTerminalProfile: '',
      terminalHistoryMode: 'persist',
      ...settings,
    }),
    authorizeFolder(folder) {
      if (!folder.startsWith('/project')) throw new Error(`${folder} is not allowed`);
      return folder;
    },
    defaultFolder: () => '/project',
    redeemLaunch: (to, token) => (to === page && token === 'good' ? { command: 'make', args: ['all'] } : null),
  };
}

describe('a new terminal', () => {
  it.each([
    ['the shell without a profile', {}, {}, {}],
    ['a chosen profile', { profileId: 'work' }, {}, { command: 'zsh', args: ['-f'], env: { A: '1' } }],
    ['the default profile', {}, { defaultTerminalProfile: 'work' }, { command: 'zsh', args: ['-f'], env: { A: '1' } }],
    ['the default for a removed one', { profileId: 'gone' }, { defaultTerminalProfile: 'plain' }, {}],
    ['a prepared launch', { launch: { runToken: 'good' } }, {}, { command: 'make', args: ['all'] }],
  ])('starts %s', (_what, options, settings, program) => {
    const { launch } = readyLaunch(page, { ...size, ...options }, ports(settings));
    expect(launch).toEqual({ ...size, cwd: '/project', ...program });
  });

  it('starts in no folder that is closed to the window, and for no token twice', () => {
    expect(() => readyLaunch(page, { ...size, cwd: '/etc' }, ports())).toThrow('/etc is not allowed');
    expect(() => readyLaunch(page, { ...size, launch: { runToken: 'old' } }, ports())).toThrow();
  });
});

it.each([
  [undefined, 'persist', 'persist'],
  ['off', 'persist', 'off'],
  ['persist', 'session', 'session'],
  ['session', 'unheard-of', 'off'],
] as const)('history wanted %s and set to %s is %s', (wanted, setting, effective) => {
  expect(effectiveHistoryMode(wanted, setting)).toBe(effective);
});
