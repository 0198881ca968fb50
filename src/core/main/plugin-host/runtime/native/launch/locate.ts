import { access, constants, stat } from 'node:fs/promises';
import { delimiter, isAbsolute, join } from 'node:path';
import { environmentValue, type Environment } from '../../../../platform/process/environment.ts';
import { isPathLike, resolveProcessExecutable } from '../../../../platform/process/tools/executable.ts';

/**
 * Where a command lies on a search path, for a launch whose own environment may have none; else the command as it is.
 * A link is not followed: many programs do what their name says.
 */
export async function locateCommand(command: string, env: Environment): Promise<string> {
  if (isPathLike(command)) return command;
  // A relative entry would find a program of whatever folder the tool is run in.
  const folders = (environmentValue(env, 'PATH') ?? '').split(delimiter).filter(isAbsolute);
  if (process.platform === 'win32' && folders[0]) {
    const search = {
      cwd: folders[0],
      env: { PATH: folders.join(delimiter), PATHEXT: environmentValue(env, 'PATHEXT') },
    };
    return (await resolveProcessExecutable(command, search)) ?? command;
  }
  const files = folders.map((folder) => join(folder, command));
  const isProgram = (file: string): Promise<boolean> =>
    access(file, constants.X_OK)
      .then(async () => (await stat(file)).isFile())
      .catch(() => false);
  return files[(await Promise.all(files.map(isProgram))).indexOf(true)] ?? command;
}
