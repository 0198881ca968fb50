import { lstatSync, readdirSync } from 'node:fs';
import path from 'node:path';
import type { SettingScope } from '#core/shared/settings/scopes.ts';
import { isNotFound } from '../filesystem/file-errors.ts';

/** Far more projects than anyone opens; past it a scan would hold the host. */
const MAX_PROJECTS = 4096;

export interface PluginStateFile {
  readonly path: string;
  readonly scope: SettingScope;
}

/**
 * Every settings file that may hold the state of a plugin that is to be uninstalled. Fails when the
 * list could be incomplete: what is left behind would come back to life with the next installation.
 */
export function pluginStateFilesForUninstall(
  machineFile: string,
  noFolderProjectFile: string,
): readonly PluginStateFile[] {
  const projects = path.dirname(path.dirname(noFolderProjectFile));
  const fileName = path.basename(noFolderProjectFile);
  return [
    { path: machineFile, scope: 'machine' },
    ...projectDirectories(projects).map((directory): PluginStateFile => ({
      path: path.join(projects, directory, fileName),
      scope: 'project',
    })),
  ];
}

function projectDirectories(projects: string): readonly string[] {
  try {
    if (!lstatSync(projects).isDirectory()) throw unknownEvidence();
    const entries = readdirSync(projects, { withFileTypes: true });
    if (entries.length > MAX_PROJECTS || entries.some((entry) => entry.isSymbolicLink())) throw unknownEvidence();
    return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  } catch (error) {
    if (isNotFound(error)) return [];
    throw unknownEvidence(error);
  }
}

function unknownEvidence(cause?: unknown): Error {
  return new Error('plugin_uninstall_retention_evidence_unknown', { cause });
}
