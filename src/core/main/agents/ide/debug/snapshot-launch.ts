import { existsSync } from 'node:fs';
import path from 'node:path';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import { isInsideFsPath } from '../../../platform/paths/comparable-path.ts';

/** These name tools, which a copy often lacks: what a project ignores is not copied. */
const TOOL_FIELDS: ReadonlySet<string> = new Set([
  'env',
  'javaExec',
  'miDebuggerPath',
  'python',
  'pythonPath',
  'runtimeExecutable',
]);

/** The same launch in an agent's copy of the project, stopped at its start, with a name that says whose it is. */
export function debugConfigurationForIdeSnapshot(
  configuration: DebugLaunchConfiguration,
  origin: string,
  snapshot: string,
): DebugLaunchConfiguration {
  const move = (value: unknown, isTool: boolean): unknown => {
    if (Array.isArray(value)) return value.map((each) => move(each, isTool));
    if (isRecord(value)) {
      return Object.fromEntries(
        Object.entries(value).map(([name, member]) => [name, move(member, isTool || TOOL_FIELDS.has(name))]),
      );
    }
    if (typeof value !== 'string' || !path.isAbsolute(value) || !isInsideFsPath(value, origin)) return value;
    const moved = path.join(snapshot, path.relative(origin, value));
    return isTool && !existsSync(moved) ? value : moved;
  };
  const moved = move(configuration, false) as DebugLaunchConfiguration;
  const { cwd } = moved;
  return {
    ...moved,
    name: `✨ Agent · ${configuration.name}`,
    cwd: typeof cwd === 'string' && isInsideFsPath(cwd, snapshot) ? cwd : snapshot,
    stopOnEntry: true,
  };
}
