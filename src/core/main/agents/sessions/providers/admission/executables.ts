/** Makes sure that the tool which is about to run is the one that the attempt was bound to. */
import { realpathSync } from 'node:fs';
import { isSameFsPath } from '../../../../platform/paths/comparable-path.ts';
import type { Environment } from '../../../../platform/process/environment.ts';
import { resolveProcessExecutable } from '../../../../platform/process/tools/executable.ts';
import {
  ExternalToolBindings,
  type ExternalToolAnswer,
} from '../../../../platform/process/tools/external-tool-bindings.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';

/** Some tools print their name before it, and one a full stop after it. */
export const SESSION_EXECUTABLE_VERSION_PATTERN = /(?<![\d.])(\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]*[0-9A-Za-z])?)/;

const MAX_CACHED_TOOLS = 8;
const SEARCH_VARIABLES: ReadonlySet<string> = new Set(['PATH', 'PATHEXT']);

export interface SessionExecutableInput {
  readonly providerId: string;
  /** As the attempt recorded them. */
  readonly version: string;
  readonly expectedPath: string;
  readonly cwd: string;
  readonly environment: Environment;
  readonly execute: ExecuteProcess;
  readonly assertCurrent: () => void;
}

export type ProbeSessionExecutable = (input: SessionExecutableInput, command: string) => Promise<ExternalToolAnswer>;

interface CachedTool {
  readonly bindings: ExternalToolBindings;
  /** Settles with the last probe, however that ended. */
  tail: Promise<unknown>;
}

/** Share one between sessions: a tool that was looked at is only run again once its file has changed. */
export function createSessionExecutableCache(): ProbeSessionExecutable {
  const tools = new Map<string, CachedTool>();
  return async (input, command) => {
    const { providerId, version, expectedPath, cwd, environment, execute } = input;
    const search: Environment = Object.fromEntries(
      Object.entries(environment).filter(([name]) => SEARCH_VARIABLES.has(name.toUpperCase())),
    );
    const key = JSON.stringify([providerId, version, expectedPath, cwd, command, search]);
    const tool = tools.get(key) ?? {
      bindings: new ExternalToolBindings({
        locate: () => resolveProcessExecutable(command, { cwd, env: search }),
        execute,
        searchEnvironment: () => search,
      }),
      tail: Promise.resolve(),
    };
    tools.delete(key);
    tools.set(key, tool);
    for (const oldest of tools.keys()) {
      if (tools.size <= MAX_CACHED_TOOLS) break;
      tools.delete(oldest);
    }
    const spec = { tool: providerId, versionArgs: ['--version'], versionPattern: SESSION_EXECUTABLE_VERSION_PATTERN };
    const probe = tool.tail.then(() => tool.bindings.ensure(spec));
    tool.tail = probe.catch(() => undefined);
    return await probe;
  };
}

/** Answers the real path of the executable; throws a code when it is another one by now. */
export function createSessionExecutableAdmission(
  input: SessionExecutableInput,
  cache: ProbeSessionExecutable = createSessionExecutableCache(),
): (command: string) => Promise<string> {
  return async (command) => {
    input.assertCurrent();
    const answer = await cache(input, command);
    input.assertCurrent();
    if (!answer.ok) throw new Error(answer.code);
    const expected = realpathSync(input.expectedPath);
    const { version, realPath } = answer.value;
    if (version !== input.version || !isSameFsPath(realPath, expected))
      throw new Error('agent_session_executable_changed');
    return realPath;
  };
}
