/*
 * Suggests tasks from the manifests that lie in a project's root. A table pairs each manifest with
 * a function, and detectTasks calls the functions whose file is present, in the order of the
 * table. They return raw records in the form of a tasks file, which the reader of the catalog
 * still has to turn into definitions.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { MAX_NPM_MANIFEST_BYTES, MAX_NPM_SCRIPTS_PER_PACKAGE } from '#contracts/shared/developer/run-limits.ts';
import type { TaskSource } from '#contracts/shared/developer/tasks.ts';
import type { RawRecord } from '#core/shared/developer/tasks/task-fields.ts';
import type { LanguageRunProjectFs } from '../targets/project-fs.ts';

export interface DetectedTask {
  readonly source: TaskSource;
  readonly file: string;
  /** As a tasks file would write it. */
  readonly written: RawRecord;
}

type Suggest = (project: LanguageRunProjectFs) => RawRecord[];

const npm: Suggest = (project) => {
  const manifest = project.json(project.path.join(project.root, 'package.json'), MAX_NPM_MANIFEST_BYTES);
  if (!isPlainRecord(manifest) || !isPlainRecord(manifest['scripts'])) return [];
  // Only the names of the scripts are used; npm looks up their text when it runs them. A script
  // called build or test also joins that group.
  return Object.keys(manifest['scripts'])
    .slice(0, MAX_NPM_SCRIPTS_PER_PACKAGE)
    .map((script) => ({
      label: `npm: ${script}`,
      command: 'npm',
      args: ['run', script],
      group: script === 'build' || script === 'test' ? script : 'none',
    }));
};

const typescript: Suggest = (project) => {
  const own = 'node_modules/.bin/tsc';
  // The compiler installed in the project goes before one found by name. The escaped dollar sign
  // keeps `${workspaceFolder}` as text, to be filled in when the task is resolved.
  const command = project.file(project.path.join(project.root, own)) === null ? 'tsc' : `\${workspaceFolder}/${own}`;
  const [build, args] = [{ command, group: 'build' }, ['-p', 'tsconfig.json']];
  return [
    { ...build, label: 'tsc: build', args, problemMatcher: '$tsc' },
    { ...build, label: 'tsc: watch', args: [...args, '--watch'], problemMatcher: '$tsc-watch', isBackground: true },
  ];
};

/**
 * One word serves as subcommand, group and end of the label: for go, `build` gives `go build
 * ./...` under the label "go: build".
 */
function buildAndTest(command: string, args: readonly string[], problemMatcher: string): Suggest {
  return () =>
    ['build', 'test'].map((group) => ({
      label: `${command}: ${group}`,
      command,
      args: [group, ...args],
      group,
      problemMatcher,
    }));
}

const DETECTORS: readonly (readonly [TaskSource, string, Suggest])[] = [
  ['npm', 'package.json', npm],
  ['typescript', 'tsconfig.json', typescript],
  ['cargo', 'Cargo.toml', buildAndTest('cargo', [], '$rustc')],
  ['go', 'go.mod', buildAndTest('go', ['./...'], '$go')],
  ['make', 'Makefile', () => [{ label: 'make', command: 'make', group: 'build', problemMatcher: '$gcc' }]],
];

/** The usual tasks of the manifests in a project's root. */
export function detectTasks(project: LanguageRunProjectFs): DetectedTask[] {
  // The file only has to be there. What it says matters to the npm row alone, which returns
  // nothing for a manifest without scripts.
  return DETECTORS.filter(([, file]) => project.file(project.path.join(project.root, file)) !== null).flatMap(
    ([source, file, suggest]) => suggest(project).map((written) => ({ source, file, written })),
  );
}
