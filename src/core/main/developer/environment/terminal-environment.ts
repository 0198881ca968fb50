/*
 * Derives the few variables that put the selected toolchains at the front of the search path, to
 * be laid over a base environment. The folder of each bound executable comes first, in the order
 * of the language list, and the inherited path follows.
 */
import { DEVELOPER_ENVIRONMENT_LANGUAGES, type EnvironmentLanguage } from '#contracts/shared/developer/environment.ts';
import { pathForPlatform } from '../../platform/paths/comparable-path.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { Variables } from './contract.ts';

export type BoundToolchains = {
  readonly [Language in EnvironmentLanguage]?: { readonly executablePath: string; readonly isVenv?: boolean } | null;
};

export interface TerminalEnvironmentInputs extends BoundToolchains {
  /**
   * Has an effect only when a java executable is bound too.
   */
  readonly javaHome?: string | null;
  readonly platform: NodeJS.Platform;
  readonly baseEnv: Environment;
  readonly pathWithUserToolDirectories?: ((path: string) => string) | undefined;
}

/** The variables that make a program find the selected toolchains first. */
export function derivedTerminalEnvironment(inputs: TerminalEnvironmentInputs): Variables {
  const { python, java, javaHome, platform, baseEnv, pathWithUserToolDirectories } = inputs;
  const path = pathForPlatform(platform);
  const folders = DEVELOPER_ENVIRONMENT_LANGUAGES.flatMap((language) => inputs[language] ?? [])
    .map(({ executablePath }) => path.dirname(executablePath))
    .filter((folder, index, all) => all.findIndex((other) => other.toLowerCase() === folder.toLowerCase()) === index);
  // With nothing bound the path stays untouched, and the user's tool directories are not added
  // either.
  if (folders.length === 0) return {};
  // Reuses the spelling of the base, such as Path, so that the result replaces that variable and
  // does not stand beside it.
  const name = 'PATH' in baseEnv ? 'PATH' : (Object.keys(baseEnv).find((key) => /^path$/i.test(key)) ?? 'PATH');
  const inherited = baseEnv[name] ?? '';
  const base = platform === 'win32' ? inherited : (pathWithUserToolDirectories?.(inherited) ?? inherited);
  // The environment's root is two levels up: /p/.venv/bin/python gives /p/.venv. An empty base is
  // filtered out of the path, because POSIX shells read an empty part as the current directory.
  return {
    ...(python?.isVenv && { VIRTUAL_ENV: path.dirname(path.dirname(python.executablePath)) }),
    ...(java && javaHome && { JAVA_HOME: javaHome }),
    [name]: [...folders, base].filter(Boolean).join(path.delimiter),
  };
}
