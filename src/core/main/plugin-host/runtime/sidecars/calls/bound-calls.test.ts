/*
 * Checks what a sidecar call leaves behind when it is cancelled while its secrets are still being
 * resolved. A real proxy runs the fill step of `callSidecar`, and only the process manager around
 * it is a small object that passes requests on. Both calls share one record, and so one set of
 * open sinks and one redaction set.
 */
import { expect, test } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import { PROCESSES_MANIFEST } from '#test/plugins/processes/package.ts';
import type { ServiceRecord } from '../contract.ts';
import type { ServiceProcessManager } from '../manager.ts';
import { ServiceRedactionSet } from '../output/redaction.ts';
import { callSidecar } from './bound-calls.ts';
import { SidecarProxy } from './proxy.ts';

test('a call that is cancelled before it leaves holds no place of a sink', async () => {
  const record = { declared: { sidecarId: 'http' }, redaction: new ServiceRedactionSet() } as unknown as ServiceRecord;
  const proxy = new SidecarProxy({
    ready: () => Promise.resolve(),
    // Nobody listens there.
    target: (path) => ({ url: `http://127.0.0.1:1${path}`, headers: { authorization: 'Bearer none' } }),
    filter: (body) => body,
  });
  const services = {
    owned: () => record,
    sidecarRequest: (_page, _id, _pluginId, path, request, requestId, fill) =>
      proxy.request(requestId, path, request, fill),
  } as Pick<ServiceProcessManager, 'owned' | 'sidecarRequest'> as ServiceProcessManager;
  let effects = 0;
  const open = (name: string, isCancelled: boolean) =>
    callSidecar(
      {
        services,
        manifest: PROCESSES_MANIFEST,
        networkCatalogue: [],
        resolvePackage: () => expect.unreachable(),
        async resolveBinding() {
          // The proxy has registered the request under this id by now, so the cancel reaches the
          // signal that the fill step tests after the last secret is in.
          if (isCancelled) proxy.cancel(name);
          return 'a long password';
        },
        resolveEndpoint: undefined,
        onDispatchedEffect: () => void (effects += 1),
      },
      { page: {} as Page, pluginId: 'sample', assertCurrent() {} },
      {
        id: 'service',
        path: '/open',
        request: { method: 'POST', timeoutMs: 5000, body: JSON.stringify({ operation: 'open', payload: { name } }) },
        requestId: name,
        lanes: { secrets: { password: { imported: 'draft' } } },
      },
    );
  await expect(open('first', true)).rejects.toThrow('sidecar_request_cancelled');
  // Neither the effect nor the secret was recorded, because the signal is tested before both.
  expect([effects, record.redaction.empty]).toEqual([0, true]);
  // This one passes the whole fill step and fails only at the connection. With the first sink
  // still counted, a limit of one would give `sidecar_sink_capacity` instead.
  await expect(open('second', false)).rejects.toThrow('sidecar_unavailable');
  expect(effects).toBe(1);
});
