import { expect, test } from 'vitest';
import { pluginNativeEntityArgv } from '../entities.ts';
import { NATIVE_MANIFEST } from '../testing.ts';
import { buildPluginLaunchArgv } from './launch-template.ts';
import {
  pluginNativeLaunchTemplate,
  pluginNativeOperation,
  pluginNativeOutputCeiling,
  pluginNativeTerminalEnvironment,
} from './materialisation.ts';
import type { PluginLaunchParameter } from './parameters.ts';
import { OUTPUT_CEILING, type PluginLaunchSegment } from './vocabulary.ts';

const operationOf = (id: string) => pluginNativeOperation(NATIVE_MANIFEST, 'git', id)!.operation;

function spelled(declaration: object, value: unknown, argv: PluginLaunchSegment[] = [{ param: 'it' }]) {
  const params = [{ name: 'it', ...declaration } as PluginLaunchParameter];
  const built = buildPluginLaunchArgv({ id: 'run', executableId: 'tool', argv, params }, { it: value });
  return built.ok ? built.argv : built.code;
}

test.each<[object, unknown[], unknown[]]>([
  [{ type: 'relative-path' }, ['a/b c/я'], ['a//b', './a', 'a/..', '/a', 'a\\b', 'C:a', 'a\n', 'a'.repeat(4097)]],
  [{ type: 'revision' }, ['HEAD~2', 'origin/main'], ['-x', 'a..b', 'a b']],
  [{ type: 'text', maxLength: 3 }, ['', 'a\nb'], ['a\0', 'four']],
  [{ type: 'value', exclude: [','] }, ['a=b'], ['', '-a', 'a,b']],
  [{ type: 'prompt', maxBytes: 5, maxLines: 2 }, ['я\nя'], ['яяя', 'a\nb\nc', '\ud800', '-a', 'a\x1b']],
  [{ type: 'endpoint' }, ['https://example.com:8/v1', '[::1]:80'], ['https://a@b', 'http://a b', '-a', 'a/`b`']],
  [{ type: 'url' }, ['ssh://a/b'], ['-o://a', 'a']],
  [{ type: 'identifier' }, ['web-1'], ['-a', 'a..b', 1]],
])('%j admits and refuses', (declaration, admitted, refused) => {
  expect(admitted.map((value) => spelled(declaration, value))).toEqual(admitted.map((value) => [value]));
  expect(refused.filter((value) => spelled(declaration, value) !== 'launch_param_out_of_domain')).toEqual([]);
});

test('flags and lists are spelled out', () => {
  const flag = { type: 'boolean', onTrue: '--all', onFalse: '' };
  expect([true, false, 'true', null].map((value) => spelled(flag, value))).toEqual([
    ['--all'],
    [],
    'launch_param_out_of_domain',
    'launch_param_missing',
  ]);
  expect(spelled({ type: 'option-values', option: '-e', domain: 'text' }, ['a', '-b'])).toEqual([
    '-e',
    'a',
    '-e',
    '-b',
  ]);
  expect(spelled({ type: 'operand-list' }, [])).toBe('launch_param_out_of_domain');
});

test('a path that looks like an option begins an argument only after "--"', () => {
  const [path, hostile, it] = [{ type: 'relative-path' }, '--output=home/.bashrc', { param: 'it' }];
  expect(spelled(path, hostile)).toBe('launch_param_out_of_domain');
  expect(spelled({ type: 'relative-path-list' }, ['a', hostile])).toBe('launch_param_out_of_domain');
  expect(spelled(path, hostile, [{ join: [it, { literal: '.txt' }] }, { literal: '--' }])).toBe(
    'launch_param_out_of_domain',
  );
  expect(spelled(path, hostile, [{ literal: '--' }, it])).toEqual(['--', hostile]);
  expect(spelled(path, '-a', [{ join: [{ literal: 'HEAD:' }, it] }])).toEqual(['HEAD:-a']);
});

test('an operation becomes its command line, with the paths of its private files', () => {
  const template = pluginNativeLaunchTemplate(operationOf('log'), { key: '/private/key' });
  expect(buildPluginLaunchArgv(template, { count: 3, paths: ['a', 'b'] })).toEqual({
    ok: true,
    argv: ['log', '-n3', '/private/key', 'a', 'b'],
  });
  expect(buildPluginLaunchArgv(template, { paths: ['a'] })).toEqual({ ok: true, argv: ['log', '/private/key', 'a'] });
  expect(buildPluginLaunchArgv(template, { paths: ['a'], other: 1 })).toMatchObject({
    code: 'launch_param_unknown',
    parameter: 'other',
  });
  expect(
    [{ mode: 'text', maxBytes: 2 ** 40 }, { mode: 'text', maxBytes: 7 }, { mode: 'other' }].map(
      pluginNativeOutputCeiling,
    ),
  ).toEqual([OUTPUT_CEILING.text, 7, 0]);
});

test('a terminal gets its credential by the environment, and its entity as arguments', () => {
  const shell = operationOf('shell');
  expect(pluginNativeTerminalEnvironment(shell, { name: 'web', key: 'k3y' })).toEqual({
    ok: true,
    argvParams: { name: 'web' },
    env: { MODE: 'plain', KEY: 'k3y' },
  });
  expect(pluginNativeTerminalEnvironment(shell, { name: 'web', key: null })).toEqual({
    ok: false,
    code: 'launch_param_missing',
    parameter: 'key',
  });
  const context = pluginNativeEntityArgv('docker.compose-project', { name: 'shop', configFiles: ' /a.yml,, /b.yml' })!;
  expect(buildPluginLaunchArgv(pluginNativeLaunchTemplate(shell, { context }), { name: 'web' })).toMatchObject({
    argv: ['--file=/a.yml', '--file=/b.yml', '--project-name=shop', 'web'],
  });
  expect(buildPluginLaunchArgv(pluginNativeLaunchTemplate(shell), { name: 'web' })).toMatchObject({ argv: ['web'] });
  expect(pluginNativeEntityArgv('docker.compose-project', { name: 'shop', configFiles: '' })).toBeNull();
});
