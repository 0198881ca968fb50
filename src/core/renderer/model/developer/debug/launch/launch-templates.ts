/*
 * Opens a project's .vscode/launch.json and, where reading finds none, asks for a template and
 * creates the file first. The project's root and generation are captured at the start and compared
 * again before the question, before the file is created and before it is opened, so a change of
 * project during one of those waits ends the run quietly.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { DebugPick } from '../contract.ts';

/** Of what can be debugged: nothing gives the Java language server its debugger. */
const TEMPLATES = [
  {
    id: 'node',
    label: 'Node.js / TypeScript',
    config: { type: 'node', program: '${file}', console: 'internalConsole' },
  },
  { id: 'python', label: 'Python', config: { type: 'python', program: '${file}' } },
  { id: 'go', label: 'Go', config: { type: 'go', program: '${fileDirname}' } },
  { id: 'coreclr', label: 'C# / .NET', config: { type: 'coreclr', program: '${workspaceFolder}/bin/Debug/app.dll' } },
  { id: 'lldb', label: 'C / C++ / Rust', config: { type: 'lldb', program: '${workspaceFolder}/build/app' } },
  { id: 'php', label: 'PHP (Xdebug)', config: { type: 'php', port: 9003 } },
] as const;

export interface CreateDebugConfigurationPorts {
  readonly root: () => string | undefined;
  readonly generation: () => number;
  readonly host: Pick<HostApi, 'readFileSnapshot' | 'statFile' | 'createDir' | 'mutateFileResource'>;
  readonly pick: DebugPick;
  readonly open: (path: string) => Promise<unknown>;
}

/** Opens the project's launch file, and first makes it from a template if there is none. It never overwrites. */
export async function createDebugConfiguration(ports: CreateDebugConfigurationPorts): Promise<void> {
  const { host } = ports;
  const root = ports.root();
  if (root === undefined) return;
  const generation = ports.generation();
  const isCurrent = (): boolean => ports.root() === root && ports.generation() === generation;
  // One trailing slash or backslash is dropped, so a root of '/project/' gives '/project/.vscode'
  // without a doubled separator.
  const folder = `${root.replace(/[\\/]$/, '')}/.vscode`;
  const path = `${folder}/launch.json`;

  if (!(await host.readFileSnapshot(path))) {
    if (!isCurrent()) return;
    const items = TEMPLATES.map(({ id, label }) => ({ id, label }));
    const picked = await ports.pick(items, t('debug.createLaunch'));
    const template = TEMPLATES.find(({ id }) => id === picked);
    // An answer that matches no template id ends here, before the folder or the file is touched.
    if (!template || !isCurrent()) return;
    if (!(await host.statFile(folder))) await host.createDir(folder);
    if (!isCurrent()) return;
    // Picking 'go' gives the name 'Go: Launch', with the type and program spread in after the
    // request.
    const configuration = { name: `${template.label}: Launch`, request: 'launch', ...template.config };
    const content = `${JSON.stringify({ version: '0.2.0', configurations: [configuration] }, null, 2)}\n`;
    // If this rejects, the error goes to the caller and nothing is opened.
    await host.mutateFileResource({ kind: 'create', path, expectedRevision: null, content });
  }
  if (isCurrent()) await ports.open(path);
}
