import { describe, expect, test } from 'vitest';
import { acceleratorsEqual, canonicalAccelerator, formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import { isKeybindingOverrides, keybindingFor, migrateKeybindingOverrides } from './keybindings.ts';

test.each([
  ['cmdorctrl+k', 'darwin', 'command+k'],
  ['cmdorctrl+k', 'linux', 'control+k'],
  ['Shift+Ctrl+K', 'linux', 'control+shift+k'],
  ['Ctrl+Ctrl+K', 'linux', 'control+k'],
  ['Meta+K', 'linux', 'super+k'],
  ['Meta+K', 'darwin', 'command+k'],
  ['Ctrl+Enter', 'linux', 'control+return'],
  ['Ctrl+Plus', 'linux', 'control+plus'],
  ['   ', 'linux', ''],
  ['Ctrl+K+L', 'linux', null],
  ['Ctrl++', 'linux', null],
  ['Ctrl+', 'linux', null],
  ['Win+K', 'linux', null],
  ['Ctrl', 'linux', null],
])('%s on %s reads as %s', (accelerator, platform, canonical) => {
  expect(canonicalAccelerator(accelerator, platform)).toBe(canonical);
});

test('accelerators without keys equal nothing', () => {
  expect(acceleratorsEqual('CmdOrCtrl+K', 'Ctrl+k', 'linux')).toBe(true);
  expect(acceleratorsEqual('CmdOrCtrl+K', 'Ctrl+k', 'darwin')).toBe(false);
  expect(acceleratorsEqual('', '', 'linux')).toBe(false);
  expect(acceleratorsEqual('Ctrl+', 'Ctrl+', 'linux')).toBe(false);
});

test('a Mac shows signs, other systems words', () => {
  expect(formatAccelerator('CmdOrCtrl+Shift+P', true)).toBe('⌘⇧P');
  expect(formatAccelerator('CmdOrCtrl+Shift+P', false)).toBe('Ctrl+Shift+P');
  expect(formatAccelerator('Control+Alt+Delete', true)).toBe('⌃⌥Delete');
});

describe('keys that a person chose', () => {
  test('win over the defaults, the older form over the newer', () => {
    const command = 'builtin.command-palette';
    expect(keybindingFor({ keybindings: {} }, 'command-palette')).toBe('CmdOrCtrl+Shift+P');
    expect(keybindingFor({ keybindings: { [command]: 'F1' } }, 'command-palette')).toBe('F1');
    expect(keybindingFor({ keybindings: { [command]: 'F1', 'command-palette': '' } }, 'command-palette')).toBe('');
  });

  test('stay in force when the stored form moves on', () => {
    const before = {
      'some.plugin': 'F3',
      'command-palette': 'F1',
      'builtin.save': 'F2',
      'builtin.command-palette': 'F4',
    };
    const { keybindings, ...rest } = migrateKeybindingOverrides({ ...before, broken: 'F5\0' });
    expect(rest).toEqual({ changed: true, migrated: 1, dropped: 1 });
    expect(Object.entries(keybindings)).toEqual([
      ['builtin.save', 'F2'],
      ['builtin.command-palette', 'F1'],
      ['some.plugin', 'F3'],
    ]);
    expect(migrateKeybindingOverrides(keybindings).changed).toBe(false);
  });

  test('are refused as a whole by the strict check, and a list is no map', () => {
    expect(isKeybindingOverrides({ a: 'F1', b: 'x'.repeat(1000) })).toBe(false);
    expect(migrateKeybindingOverrides(['F1'])).toEqual({ keybindings: {}, changed: false, migrated: 0, dropped: 0 });
  });
});
