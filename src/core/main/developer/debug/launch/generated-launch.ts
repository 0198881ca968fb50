/** The launch that the window makes up for the active file. It has no type, and must work with nothing set up. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { ConfiguredDebugAdapter } from '#contracts/shared/settings/snapshot.ts';
import { recordIn } from '../protocol/untrusted.ts';
import { extensionOf, selectDebugAdapter, typeOfAdapter } from './adapter-choice.ts';

const COMPILED_SCRIPTS: ReadonlySet<string> = new Set(['ts', 'mts', 'cts', 'tsx', 'jsx']);

/** The type decides which interpreter a launch gets, so it is filled in first. Throws where no adapter fits. */
export function withAdapterType(
  configuration: DebugLaunchConfiguration,
  adapters: readonly ConfiguredDebugAdapter[],
): DebugLaunchConfiguration {
  if (configuration.type !== '') return configuration;
  const adapter = selectDebugAdapter(adapters, configuration);
  const type = typeOfAdapter(adapter.id);
  const typed = { ...configuration, type, __vorn: { generated: true } };
  return selectDebugAdapter(adapters, typed) === adapter ? typed : { ...typed, type: adapter.id };
}

/**
 * Runs the file itself, never a stale build of it: through the project's tsx where it has one. The application's own
 * Node stands in where none is selected, or where the selected one can't read TypeScript.
 */
export function withGeneratedNodeRuntime(
  configuration: DebugLaunchConfiguration,
  root: string,
  selectedVersion: string | null,
): DebugLaunchConfiguration {
  if (recordIn(configuration.__vorn).generated !== true) return configuration;
  const launch = { runtimeExecutable: process.execPath, ...configuration };
  if (!COMPILED_SCRIPTS.has(extensionOf(configuration.program))) return launch;
  if (existsSync(join(root, 'node_modules/tsx/package.json'))) {
    return { outFiles: [], runtimeArgs: ['--import', 'tsx'], ...launch };
  }
  return { outFiles: [], ...launch, ...(!readsTypeScript(selectedVersion) && { runtimeExecutable: process.execPath }) };
}

/** Whether a Node runs TypeScript by itself, each position as written. */
export function readsTypeScript(nodeVersion: string | null): boolean {
  const [major = 0, minor = 0] = nodeVersion?.match(/\d+/g)?.map(Number) ?? [];
  return major >= 24 || (major === 23 && minor >= 6) || (major === 22 && minor >= 18);
}
