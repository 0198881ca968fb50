/*
 * Checks how launch files are read, filled in, started from and created, and how an attach
 * configuration is completed. The reading and starting tests use a test debugger whose world holds
 * the files, the active file and the notices. The creation and attach tests pass small hand-made
 * ports instead, so each answer of the host or the user is fixed by the test.
 */
import { describe, expect, test, vi } from 'vitest';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { MAIN, openTestDebugger, ROOT } from '../testing.ts';
import { resolveAttachConfiguration } from './attach.ts';
import { readLaunchConfigurations } from './launch-configurations.ts';
import { createDebugConfiguration, type CreateDebugConfigurationPorts } from './launch-templates.ts';

setLanguage('en');

const LAUNCH_FILE = '/project/.vscode/launch.json';
const launch = (name: string, more = {}) => ({ name, type: 'node', request: 'launch', ...more });

describe('launch files', () => {
  test('all files of a folder count, and a damaged one costs only what it has to', async () => {
    const { ui, world } = openTestDebugger();
    world.files = {
      [LAUNCH_FILE]: `// mine\n${JSON.stringify({
        configurations: [
          launch('a', { args: [{ '${workspaceFolder}': '${workspaceRoot}/x' }] }),
          launch('x'.repeat(65)),
        ],
        compounds: [{ name: 'all', configurations: ['a'] }],
      })}`,
      '/project/launch.json': JSON.stringify({
        configurations: [launch('b'), null],
        compounds: [{ name: 'lost', configurations: ['b'] }],
      }),
      '/project/.vorn/launch.json': '{',
    };
    const entries = await readLaunchConfigurations({ ...ui, platform: 'linux' });
    // The name of 65 characters is one over MAX_LAUNCH_NAME_CHARS and is missing here, as are the
    // null entry and the compound 'lost'. Their sound neighbours stay.
    expect(entries.map(({ configuration }) => configuration.name)).toEqual(['a', 'all', 'b']);
    // Only values are filled: the key keeps its variable, while ${workspaceRoot} in the value
    // becomes /project.
    expect(entries[0]?.configuration['args']).toEqual([{ '${workspaceFolder}': '/project/x' }]);
    // One notice for each of two files; the path of LAUNCH_FILE does not contain
    // '/project/launch.json', so the first cannot be about it.
    expect(world.notices).toEqual([expect.stringContaining('/project/launch.json'), expect.stringContaining('.vorn')]);
  });

  test('without one the active file is debugged, but not in the place of one that is broken', async () => {
    const { controller, host, world } = openTestDebugger();
    world.files[LAUNCH_FILE] = '{ "configurations": [';
    await controller.startOrContinue();
    // The JSON is cut off, and a fallback to the active file here would hide that from the user.
    expect(host.debugStart).not.toHaveBeenCalled();
    world.files = {};
    await controller.startOrContinue();
    expect(host.debugStart.mock.calls[0]?.[0]).toMatchObject({
      name: 'Current file: main.js',
      type: '',
      program: MAIN,
      cwd: ROOT,
    });
  });

  test("the active file's variables are filled, others are left, and the window keeps the tasks", async () => {
    const { controller, host, world } = openTestDebugger();
    const fields = { program: '${file}', args: ['${fileDirname}', '${relativeFile}', '${port}'], postDebugTask: 'x' };
    world.files[LAUNCH_FILE] = JSON.stringify({ configurations: [launch('a', fields)] });
    await controller.startOrContinue();
    // ${port} is passed on as written, and postDebugTask is missing from what the host receives.
    expect(host.debugStart.mock.calls[0]?.[0]).toEqual(
      launch('a', { program: MAIN, args: [ROOT, 'main.js', '${port}'] }),
    );
    await controller.stopSession();
    // The same configuration now has nothing to put in ${file}. The failure shows in the session's
    // state, and the awaited start does not reject.
    world.activeFile = undefined;
    await controller.startOrContinue();
    expect(controller.session).toMatchObject({ status: 'failed', error: '${file} needs an open file of this folder' });
  });

  // Each row gives a name, the snapshot that reading answers, whether the project changes during
  // the question, and the expected writes. The content '{' shows that a damaged file still counts
  // as present.
  test.each([
    ['there is none', null, false, 1],
    ['there is one', { content: '{' }, false, 0],
    ['the project changes during the question', null, true, 0],
  ])('a new one is written only where it is missing and wanted: %s', async (_name, snapshot, changes, writes) => {
    let generation = 1;
    const mutateFileResource = vi.fn();
    const open = vi.fn();
    const host = {
      readFileSnapshot: async () => snapshot,
      // No folder is found, so the run also passes through createDir.
      statFile: async () => null,
      createDir: vi.fn(),
      mutateFileResource,
    };
    await createDebugConfiguration({
      // The trailing slash must not survive, since the opened path is compared with LAUNCH_FILE.
      root: () => '/project/',
      generation: () => generation,
      host: host as unknown as CreateDebugConfigurationPorts['host'],
      async pick() {
        // The generation moves while the question is open. The answer 'go' stays valid, so only
        // the check of the generation can prevent the write.
        if (changes) generation += 1;
        return 'go';
      },
      open,
    });
    expect(mutateFileResource).toHaveBeenCalledTimes(writes);
    // An existing file is opened without a write; after a change of project even the opening is
    // left out.
    expect(open.mock.calls).toEqual(changes ? [] : [[LAUNCH_FILE]]);
  });
});

describe('an attach', () => {
  const complete = (fields: object, port?: string) =>
    resolveAttachConfiguration({ name: 'a', type: 'node', request: 'attach', ...fields } as DebugLaunchConfiguration, {
      processes: async () => [{ id: 42, name: 'node' }],
      current: () => true,
      // Takes the first process, so a picked process is 42 in the table below.
      pick: async (items) => items[0]?.id,
      port: async (suggested) => port ?? suggested,
    });

  // The default port depends on the type and stands in a different place: 9229 at the top for
  // node, 5678 within connect for debugpy. A picked process id is text for node but a number for
  // lldb.
  test.each([
    [{}, { port: 9229 }],
    [{ type: 'debugpy' }, { connect: { host: '127.0.0.1', port: 5678 } }],
    [{ connect: { host: 'box', port: '${command:pickPort}' } }, { connect: { host: 'box', port: 9229 } }],
    [{ processId: '${command:pickProcess}' }, { processId: '42' }],
    [{ type: 'lldb', processId: '${command:pickProcess}' }, { processId: 42 }],
  ])('%j is completed to %j', async (given, completed) => {
    // The completed fields are spread last, so they replace the command variables of the given
    // ones.
    expect(await complete(given)).toEqual({ name: 'a', type: 'node', request: 'attach', ...given, ...completed });
  });

  // 0 and 65536 lie just outside the range, '80a' is not a number, and '000080' is refused
  // although it would convert to 80.
  test.each(['0', '65536', '80a', '000080'])('the port "%s" is refused', async (port) => {
    await expect(complete({}, port)).rejects.toThrow('Attach port must be a number from 1 to 65535');
  });
});
