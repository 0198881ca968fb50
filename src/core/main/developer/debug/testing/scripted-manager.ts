/*
 * Runs a real debug manager against the scripted adapter process, for tests that need exact
 * control over what an adapter answers. The script travels as JSON on the adapter's command line,
 * the manager starts that process, and every event it emits is collected in one array. The helpers
 * read that array, so they see events in the order of emission.
 */
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, vi } from 'vitest';
import type { DebugLaunchConfiguration, DebugSessionEvent } from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { bundled } from '#test/bundled.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { ProtocolJsonPool } from '../../../language-services/protocol/json-pool.ts';
import { DEBUG_TIMEOUTS, type DebugTimeouts } from '../limits.ts';
import { DebugManager, type DebugManagerStartOptions } from '../manager.ts';
import { PATIENCE } from './patience.ts';
import type { AdapterScript } from './scripted-adapter.ts';

/** An adapter of the type "scripted". The mark stands on its command line. */
export function scriptedAdapter(script: AdapterScript, mark = ''): ConfiguredDebugAdapter {
  // The order matters: the adapter reads its script from the first argument after its own file and
  // doesn't read the mark.
  const args = [fileURLToPath(bundled(new URL('scripted-adapter.ts', import.meta.url))), JSON.stringify(script), mark];
  return {
    id: 'scripted',
    label: 'Scripted',
    command: process.execPath,
    args,
    transport: 'stdio',
    extensions: [],
    enabled: true,
  };
}

/** A window's manager alone, with one adapter. It is disposed with the test. */
export function startScriptedManager(
  script: AdapterScript | ((root: string) => AdapterScript),
  {
    adapter = {},
    timeouts = {},
  }: { adapter?: Partial<ConfiguredDebugAdapter>; timeouts?: Partial<DebugTimeouts> } = {},
) {
  const root = temporaryFolder();
  const events: DebugSessionEvent[] = [];
  // Java is out of reach here, so a launch that asks for it fails with this error.
  const noJava = () => Promise.reject(new Error('no Java'));
  const manager = new DebugManager({
    protocolRuntime: new ProtocolJsonPool(
      bundled(new URL('../../../language-services/protocol/protocol-json.worker.ts', import.meta.url)),
    ),
    timeouts: { ...DEBUG_TIMEOUTS, ...timeouts },
    // The root serves as the mark, which ties the process to this test's folder. A script that
    // needs the folder is given as a function of it, and the adapter fields given by the test come
    // last, so they win.
    adapters: () => [{ ...scriptedAdapter(typeof script === 'function' ? script(root) : script, root), ...adapter }],
    launchEnvironment: () => process.env,
    authorize: (path) => path,
    java: { startServer: noJava, metadata: noJava },
    emit: (event) => events.push(event),
  });
  onTestFinished(() => manager.dispose());
  const outputs = (category: string): string[] =>
    events.flatMap((event) => (event.kind === 'output' && event.category === category ? [event.text] : []));
  return {
    root,
    manager,
    events,
    outputs,
    /** What the adapter has got so far. */
    heard: () =>
      outputs('heard').map((text) => JSON.parse(text) as { command: string; arguments: Record<string, unknown> }),
    // Given fields and options override these defaults, even the type and the working folder.
    start: (fields: Partial<DebugLaunchConfiguration> = {}, options: Partial<DebugManagerStartOptions> = {}) =>
      manager.start({ name: 'Test', type: 'scripted', request: 'launch', ...fields }, { cwd: root, ...options }),
    /** Waits for the one end, which nothing follows. */
    ended: () =>
      vi.waitFor(() => {
        // Holds when there is exactly one end and it is the last event so far. A second end, or an
        // event after the end, keeps this failing until the wait runs out.
        expect(events.filter(({ kind }) => kind === 'ended')).toEqual([events.at(-1)]);
        return events.at(-1)!;
      }, PATIENCE),
  };
}
