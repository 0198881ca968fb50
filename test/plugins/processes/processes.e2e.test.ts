import { expect, test, vi } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { isProcessAlive } from '#core/main/platform/process/process-alive.ts';
import { HANDSHAKE, PROCESSES_FILES, PROCESSES_MANIFEST } from './package.ts';
import { PATIENT } from './waiting.ts';

test('a plugin starts, calls and loses a sidecar, runs git in its project, and leaves nothing behind', async () => {
  const contributes = { commands: [{ id: 'run', title: 'Run' }] };
  const manifest = {
    id: 'tools',
    name: 'tools',
    version: '1.0.0',
    api: 3,
    main: 'main.js',
    activationEvents: ['onCommand:run'],
  };
  const shipped = makeFolder({
    ...PROCESSES_FILES,
    'plugin.json': JSON.stringify({ ...manifest, contributes, ...PROCESSES_MANIFEST }),
    'main.js': 'export function activate() {}',
  });
  const folder = makeFolder({ 'notes.txt': '' });
  let left: number[];
  {
    await using application = await startApplication({ folder, builtinPackages: [shipped] });
    const seen = await application.page.evaluateHandle(
      async ([sidecarHandshake, project]) => {
        const { vorn } = globalThis as unknown as { vorn: HostApi };
        const principal = (await vorn.pluginsRuntimeList()).find(({ id }) => id === 'tools')!.principal!;
        const exits: number[] = [];
        vorn.onServiceExit(({ code }) => exits.push(code));
        const pidBehind = async (path: string): Promise<number> => {
          const { id } = (await vorn.serviceStart('', [], { sidecar: 'http', sidecarHandshake }, principal)) as {
            id: string;
          };
          const { body } = await vorn.serviceSidecarCall(
            id,
            path,
            { method: 'GET', timeoutMs: 30_000 },
            'r',
            principal,
          );
          return JSON.parse(body).pid;
        };
        const cwd = { root: (await vorn.locateInRoots(project, principal))!.root, relativePath: '' };
        await vorn.exec('git', ['init', '-q'], project, null, principal);
        const { stdout: status } = await vorn.nativeRun('git', 'status', {}, { cwd }, principal);
        return {
          status,
          exits,
          pids: [await pidBehind('/echo'), await pidBehind('/echo'), await pidBehind('/stubborn')],
        };
      },
      [HANDSHAKE, folder] as const,
    );
    const { status, pids } = await seen.jsonValue();
    expect(status).toContain('notes.txt');
    process.kill(pids[0]!, 'SIGKILL');
    await vi.waitFor(async () => expect((await seen.jsonValue()).exits).toEqual([-1]), PATIENT);
    left = pids.slice(1);
    expect(left.map(isProcessAlive)).toEqual([true, true]);
    await application.person.close((await application.person.windows())[0] as string);
    expect(await application.ended()).toBe(0);
    await application.kill();
  }
  await vi.waitFor(() => expect(left.filter(isProcessAlive)).toEqual([]), PATIENT);
});
