import { join } from 'node:path';
import { expect, vi } from 'vitest';
import type {
  DebugLaunchConfiguration,
  DebugSessionEvent,
  DebugSessionState,
} from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { DEFAULT_DEBUG_ADAPTERS } from '#core/shared/developer/default-debug-adapters.ts';
import { APPLICATION, writeFiles } from '#test/driver/fixture.ts';
import { processesWith } from '#test/driver/processes.ts';
import { startLanguageHost } from '../../../language-services/testing/language-host.ts';
import { publishJsDebug } from '../shipped-adapters.ts';
import { PATIENCE } from './patience.ts';

/**
 * The whole host with a window on a project of these files, which it reaches through a link. The given adapters stand
 * before the default ones, or in their place.
 */
export async function startDebugHost(
  files: Readonly<Record<string, string>>,
  adapters: readonly ConfiguredDebugAdapter[] = [],
) {
  const started = await startLanguageHost([]);
  const { api, folder, host } = started;
  writeFiles(folder, files);
  publishJsDebug({ appPath: APPLICATION, built: host.built });
  const defaults = DEFAULT_DEBUG_ADAPTERS.filter(({ id }) => !adapters.some((own) => own.id === id));
  await api.patchSettings({ debugAdapters: [...adapters, ...defaults] });

  const events: DebugSessionEvent[] = [];
  api.onDebugEvent((batch) => events.push(...batch));
  const ofKind = <Kind extends DebugSessionEvent['kind']>(kind: Kind) =>
    events.filter((event): event is Extract<DebugSessionEvent, { kind: Kind }> => event.kind === kind);
  const output = (): string =>
    ofKind('output')
      .map(({ text }) => text)
      .join('');
  const launchOf = (fields: Partial<DebugLaunchConfiguration>): DebugLaunchConfiguration => ({
    name: 'Test',
    type: '',
    request: 'launch',
    cwd: folder,
    ...fields,
  });
  const admitted = async () => ({ cwd: folder, admissionId: await api.debugStartAdmission() });
  let seenStops = 0;

  return {
    ...started,
    events,
    ofKind,
    output,
    launchOf,
    admitted,
    at: (name: string): string => join(folder, name),
    /** Answers the session's id. */
    async start(fields: Partial<DebugLaunchConfiguration>): Promise<string> {
      const answer = await api.debugStart(launchOf(fields), await admitted());
      if (!answer.ok) throw new Error(answer.error);
      return answer.state.sessionId;
    },
    /** Waits for the next stop, and reads it as a window does. */
    async stop() {
      const { sessionId, stoppedThreadId, stoppedReason } = await vi.waitFor((): DebugSessionState => {
        const stop = ofKind('state').filter(({ state }) => state.status === 'stopped')[seenStops];
        if (!stop) throw new Error(`No stop yet. The output so far: ${output()}`);
        return stop.state;
      }, PATIENCE);
      seenStops += 1;
      const frames = await api.debugStackTrace(sessionId, stoppedThreadId!);
      const frame = frames[0]!;
      const [scope] = await api.debugScopes(sessionId, frame.id);
      const variables = await api.debugVariables(sessionId, scope!.variablesReference);
      const values = Object.fromEntries(variables.map(({ name, value }) => [name, value]));
      return { ...frame, frames, values, stoppedReason };
    },
    /** Waits for the end of a session, and answers that event. */
    ended: (sessionId: string) =>
      vi.waitFor(() => {
        const ended = ofKind('ended').filter((event) => event.sessionId === sessionId);
        expect(ended).toHaveLength(1);
        return ended[0]!;
      }, PATIENCE),
    /** What the window knows last of a file's breakpoints. */
    verdicts: (name: string) =>
      ofKind('breakpoints').findLast(({ breakpoints }) => breakpoints[0]?.filePath === join(folder, name))?.breakpoints,
    /** Waits until no adapter and no program of this project runs. */
    nothingLeft: () =>
      vi.waitFor(() => expect(processesWith(started.home, started.realFolder, folder)).toEqual([]), {
        ...PATIENCE,
        interval: 100,
      }),
  };
}

export type DebugHost = Awaited<ReturnType<typeof startDebugHost>>;
