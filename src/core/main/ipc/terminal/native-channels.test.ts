/*
 * Registers the process channels on stub ports and calls the handler for a native run directly, as
 * a window's commit would. The root resolves but the folder inside it does not, so the refusal
 * comes from within the job. The stubs hold no runner, so the expected message can appear only if
 * the run stops before it.
 */
import { expect, test, vi } from 'vitest';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginNativeChannels as rows } from '#contracts/shared/channels/plugins/processes.ts';
import { gitProvider } from '../../plugin-host/runtime/native/testing.ts';
import { registerProcessIpc } from './native-channels.ts';
import type { NativeChannelPorts } from './native-contract.ts';

test('a commit in a folder that is not granted is refused without its path', async () => {
  const handlers = new Map<unknown, (...values: unknown[]) => Promise<unknown>>();
  const channels = { handle: (row: unknown, handler: never) => void handlers.set(row, handler) };
  const attributeCommit = vi.fn();
  registerProcessIpc(
    channels as unknown as ChannelRegistrar,
    {
      authorizeExec: () => 'git',
      installationFor: () => 'installation',
      ownerOf: () => 'window',
      manifestFor: () => gitProvider(),
      nativeOutput: { bundled: () => true, outputCatalogue: [], projector: () => undefined },
      jobs: {
        ownExec: (_page: unknown, _pluginId: string, _runId: string, work: (signal: AbortSignal) => unknown) =>
          work(new AbortController().signal),
      },
      homeDirectory: '/home/ann',
      // The empty path succeeds, which lets `nativePlaceOf` finish; 'private' then fails with an
      // error that names the folder.
      resolveRootCwd(_page: unknown, _root: unknown, relativePath: string) {
        if (relativePath === '') return '/home/ann/project';
        throw new Error('EACCES: /home/ann/project/private');
      },
      attributeCommit,
    } as unknown as NativeChannelPorts,
  );
  const cwd = { root: { handle: 'root', revision: '1' }, relativePath: 'private' };
  const run = handlers.get(rows.nativeRun)!({ page: {} }, 'git', 'commit', {}, { cwd }, 'bearer', 'run');
  // The pattern is anchored at both ends, so a path added anywhere to the message fails the test.
  await expect(run).rejects.toThrow(/^native_cwd_refused: that working directory is not granted here$/);
  expect(attributeCommit).not.toHaveBeenCalled();
});
