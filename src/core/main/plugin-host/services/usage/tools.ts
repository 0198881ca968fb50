/** Finding the agent tool that the person has installed. */
import { delimiter, isAbsolute } from 'node:path';
import { codesignTeamPort } from '../../../platform/process/tools/executable-identity.ts';
import { resolveProcessExecutable } from '../../../platform/process/tools/executable.ts';
import { ExternalToolBindings } from '../../../platform/process/tools/external-tool-bindings.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { NativeUsageRecipe } from './recipe.ts';

/** What admitting a tool rests on. */
export interface NativeUsageToolBindings extends Pick<ExternalToolBindings, 'ensure' | 'recheck'> {
  /** The real path of the executable, or null. */
  locate(name: string, searchPath?: string): Promise<string | null>;
  searchEnvironment(): { readonly PATH: string };
  readonly execute: ExecuteProcess;
  readonly codesignTeam: (realPath: string) => Promise<string | null>;
}

export interface NativeUsagePorts {
  readonly recipe: NativeUsageRecipe;
  readonly execute: ExecuteProcess;
  readonly homeDir: string;
  readonly workspaceDir: string | null;
  readonly path: string;
  readonly bindings: NativeUsageToolBindings;
}

export function createNativeUsageToolBindings(ports: {
  readonly execute: ExecuteProcess;
  readonly path?: string | undefined;
  /** For when there is no `path`. */
  readonly pathWithUserToolDirectories?: ((path: string) => string) | undefined;
}): NativeUsageToolBindings {
  const { execute, pathWithUserToolDirectories = (path) => path } = ports;
  // Worked out on each call, so a later change of the process's PATH is seen. An empty `path`
  // counts as given and is not replaced; locate then answers null.
  const searchEnvironment = () => ({ PATH: ports.path ?? pathWithUserToolDirectories(process.env['PATH'] ?? '') });
  // Shared by the returned object and ExternalToolBindings, so admission is given the same search
  // path and process runner that callers see.
  const lookups = {
    locate(name: string, searchPath: string = searchEnvironment().PATH) {
      // A relative entry would find a program of whatever folder the tool is run in.
      const folders = searchPath.split(delimiter).filter(isAbsolute);
      // Where ":" is the delimiter, "bin:/usr/bin" leaves /usr/bin, which is searched and also
      // serves as working directory. With "bin" alone nothing is left and no lookup is made.
      if (!folders[0]) return Promise.resolve(null);
      return resolveProcessExecutable(name, { cwd: folders[0], env: { PATH: folders.join(delimiter) } });
    },
    searchEnvironment,
    execute,
    codesignTeam: codesignTeamPort(execute),
  };
  // Holds the admissions. Its methods are bound below, because on the frozen copy they would
  // otherwise run with the wrong `this`.
  const admitted = new ExternalToolBindings(lookups);
  return Object.freeze({
    ...lookups,
    ensure: admitted.ensure.bind(admitted),
    recheck: admitted.recheck.bind(admitted),
  });
}

/**
 * Building the pattern does not throw for a compiled descriptor, since isToolCheck has built it
 * once before. `minimumMajor` is left out when absent, while 0 is kept.
 */
export function nativeUsageToolSpec({ contract, probe }: Pick<NativeUsageRecipe, 'contract' | 'probe'>) {
  const { versionArgs, versionPattern, versionPatternFlags, minimumMajor } = probe.tool;
  return Object.freeze({
    tool: contract.address.executable,
    versionArgs,
    versionPattern: new RegExp(versionPattern, versionPatternFlags),
    ...(minimumMajor !== undefined && { minimumMajor }),
  });
}
