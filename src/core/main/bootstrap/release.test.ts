/*
 * Runs release, revocation and shutdown against steps that fail, and checks their order, which
 * failures are reported and what is left alone. One proxy stands for a feature with all steps; it
 * notes each name as it is called, and comparing these names with the reported errors shows which
 * steps stayed silent.
 */
import { expect, test, vi } from 'vitest';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { PageRooms } from '../windows/page-rooms.ts';
import { releaseOwnerResources, revokePluginResources } from './release.ts';
import { joinMainShutdownResources } from './shutdown.ts';

const pageOf = (destroyed: boolean) => ({ id: 1, documentId: 'life', destroyed }) as Page;

/** A feature that has every step, of which each fails later. */
function setUp() {
  const ran: string[] = [];
  const failures: FailureInput[] = [];
  // The step principals has to answer a list, because the release goes through it to end host
  // service calls. The others reject with their own name as the message, by which unreported
  // matches a failure to its step.
  const stepOf = (name: string) => () => {
    ran.push(name);
    return name === 'principals' ? ['a', 'b'] : Promise.reject(new Error(name));
  };
  // The proxy has a function for whatever name is looked up, so a step that the procedure adds,
  // drops or moves changes the recorded order.
  const ports = {
    steps: [new Proxy({}, { get: (_steps, name: string) => stepOf(name) })],
    windowOwnerId: () => 'owner',
    reportFailure: (failure: FailureInput) => void failures.push(failure),
  };
  const unreported = () => ran.filter((name) => !failures.some(({ error }) => (error as Error).message === name));
  return { ports, ran, failures, unreported };
}

// The second value is inserted into the expected order and carries its own trailing space, so the
// empty one leaves the spacing intact.
test.each([
  [false, ''],
  [true, 'protectedDocuments '],
])('a release runs in order within one turn (page destroyed: %s)', async (destroyed, documents) => {
  const { ports, ran, failures, unreported } = setUp();
  // Deliberately not awaited yet: comparing the order first proves that no step waits for the
  // promise of an earlier one. hostServiceCalls appears twice, once for each of the plugins a and
  // b.
  const settled = releaseOwnerResources(ports, pageOf(destroyed), 'life');
  expect(ran.join(' ')).toBe(
    'agentSessions workspaceContext projectSettingsWatch containerSessions principals hostServiceCalls hostServiceCalls ' +
      `protectedDocumentsOfLifecycle ${documents}pluginRoots resourceTextIndexes nativeProcesses nativeTerminalLaunches ` +
      'textStreams packageLeases resources agentTaskContent targets pluginSecrets managedRuntime machineGateway',
  );
  await settled;
  // principals did not fail, and the other two run with a null report, which drops their errors.
  expect(unreported()).toEqual(['principals', 'managedRuntime', 'machineGateway']);
  expect(failures[0]).toMatchObject({ operationId: 'session.window-lost', code: 'agent_session_cleanup_failed' });
});

test("a revocation runs in order, and ends the plugin's work in the room and no other", async () => {
  const { ports, ran, failures, unreported } = setUp();
  const [page, rooms] = [pageOf(false), new PageRooms()];
  const room = rooms.resourcesFor(page);
  // Both plugins get one stream, one request and one job in the same room, so that ending the work
  // of git could wrongly touch the other.
  const controllers = ['git', 'other'].map((pluginId) => {
    const [stream, request, job] = [new AbortController(), new AbortController(), new AbortController()];
    room.streams.set(pluginId, { pluginId, controller: stream });
    room.requests.set(pluginId, { pluginId, controller: request });
    room.execJobs.set(job, { pluginId });
    return [stream, request, job] as const;
  });
  const known = { installationIdOf: () => 'installation', isGatewayConsumer: () => true, resourcesOf: () => room };
  await revokePluginResources({ ...ports, ...known }, page, 'git', 'uninstall');
  // Must come before the splice below, because unreported filters the names that the splice
  // removes.
  expect(unreported()).toEqual(['managedRuntime', 'machineGateway']);
  // Emptying the array here lets the second revocation be compared by its own steps alone.
  expect(ran.splice(0).join(' ')).toBe(
    'agentSessions containerSessions resourceTextIndexes nativeProcesses textStreams packageLeases resources pluginRoots ' +
      'targets pluginSecrets managedRuntime machineGateway fileStreams hostServiceCalls terminals serviceProcesses principal',
  );
  expect(failures[0]).toMatchObject({ operationId: 'session.plugin-disabled' });
  // Flattened, the first three signals belong to git and the last three to the other plugin.
  expect(controllers.flat().map(({ signal }) => signal.aborted)).toEqual([true, true, true, false, false, false]);
  expect(controllers[0]![1].signal.reason).toBe('cancelled');
  expect([room.streams.size, room.requests.size, room.execJobs.size]).toEqual([1, 1, 1]);

  // resourcesOf still answers the same room, so the missing fileStreams below depends on the room
  // being marked as disposed.
  await rooms.clear(page);
  // Without an installation id the six steps that need one are skipped, and a plugin that is no
  // gateway consumer skips machineGateway.
  const unknown = { ...known, installationIdOf: () => null, isGatewayConsumer: () => false };
  await revokePluginResources({ ...ports, ...unknown }, page, 'git', 'uninstall');
  expect(ran.join(' ')).toBe(
    'agentSessions containerSessions targets pluginSecrets managedRuntime hostServiceCalls terminals serviceProcesses principal',
  );
});

test('a shutdown starts all owners at once, and looks for survivors when all have settled', async () => {
  // Holds one owner open, so the test can look at the state in which the others have settled and
  // this one has not.
  const slow = Promise.withResolvers<void>();
  const last = vi.fn();
  const terminate = vi.fn(async () => [{ command: 'sleep', pid: 7, since: 0 }]);
  const failures: string[] = [];
  const joined = joinMainShutdownResources(
    [() => slow.promise, () => Promise.reject(new Error('broken')), last],
    ({ code, message }) => failures.push(`${code}: ${message}`),
    terminate,
  );
  // Called although the first owner is pending and the second has failed, so owners do not wait
  // for each other.
  expect(last).toHaveBeenCalled();
  // The rejection is reported in a later turn, hence the polling.
  await expect.poll(() => failures).toEqual(['main_cleanup_failed: MAIN resource cleanup failed']);
  // Survivors are not looked for while an owner may still be stopping its processes.
  expect(terminate).not.toHaveBeenCalled();
  slow.resolve();
  await joined;
  expect(failures[1]).toBe('process_outlived_application: «sleep» (pid 7) did not stop and outlives the application');
});
