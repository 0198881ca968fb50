import { statSync } from 'node:fs';
import path from 'node:path';
import { readBridgeArguments } from '#contracts/shared/channels/bridge-arguments.ts';

/** The home directory that an end-to-end run asks for on its command line, or the empty text. */
export function selectE2EHomeDirectory(
  argv: readonly string[],
  environment: NodeJS.ProcessEnv,
  isAbsolute: (directory: string) => boolean = path.isAbsolute,
  isExistingDirectory = (directory: string): boolean => statSync(directory).isDirectory(),
): string {
  if (environment['VORN_E2E'] !== '1') return '';
  const { homeDir } = readBridgeArguments(argv);
  try {
    return homeDir !== '' && isAbsolute(homeDir) && isExistingDirectory(homeDir) ? homeDir : '';
  } catch {
    return '';
  }
}

/** The absolute path that a variable gives an automated run. No other run can be led elsewhere so. */
export function automationPath(automation: boolean, value: string | undefined): string | undefined {
  return automation && value !== undefined && path.isAbsolute(value) ? value : undefined;
}
