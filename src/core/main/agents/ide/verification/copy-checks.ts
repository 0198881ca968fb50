/** Everything that the project itself can say of a changed copy: its language servers, its build and its tests. */
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { IdeVerification } from '#contracts/shared/ai-tasks/refactoring/values.ts';
import { IDE_TEXT_LENGTH } from '#contracts/shared/ai-tasks/refactoring/limits.ts';
import type { TaskPrepareService } from '../../../developer/run/tasks/task-prepare-service.ts';
import type { ShellPreview } from '../../../developer/run/tasks/contract.ts';
import type { TestPrepareService } from '../../../developer/test/test-prepare-service.ts';
import type { DocumentLoan } from '../../../language-services/document-loans.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import { type ChangedText, checkCopyDiagnostics } from './copy-diagnostics.ts';
import { BUILD_PLAN, type CopyTaskAuthority, prepareCopyTask } from './copy-task.ts';
import { prepareCopyTests, runCopyTests } from './copy-tests.ts';

/**
 * The two services are given as functions and fetched when their check begins; a check of the
 * changed files alone asks for neither.
 */
export interface CopyCheckPorts {
  readonly tests: () => Promise<TestPrepareService>;
  readonly tasks: () => Promise<TaskPrepareService>;
  readonly execute: ExecuteProcess;
  readonly confirmShell: (preview: ShellPreview) => Promise<boolean>;
}

/**
 * What the diagnostics need: documents on loan from the language servers, and whether any server
 * handles a given file.
 */
export interface CopyLanguages {
  readonly loan: DocumentLoan;
  readonly serves: (filePath: string) => boolean;
}

type Checked = IdeVerification['build'];

/**
 * Stands for the build, and with zero counts added for the tests, when just the changed files are
 * looked at.
 */
const NOT_RUN: Checked = { status: 'unavailable', summary: 'Run once the whole change is reviewed' };

function summary(text: string): string {
  // Cuts from the front, because the end of a long output usually tells what went wrong. A text 10
  // characters over the limit loses its first 10.
  return text.slice(-IDE_TEXT_LENGTH);
}

/** Packages are installed beside the project and ignored, so that no copy has them. */
function lacksPackages(directory: string): boolean {
  const manifest = path.join(directory, 'package.json');
  // Without a manifest there is nothing to install, and with node_modules present the packages are
  // there.
  if (!existsSync(manifest) || existsSync(path.join(directory, 'node_modules'))) return false;
  try {
    const { dependencies, devDependencies } = JSON.parse(readFileSync(manifest, 'utf8')) as Record<string, object>;
    // Spreading an undefined group adds nothing, so a manifest with one group or none works as
    // well. One declared package in either group is enough.
    return Object.keys({ ...dependencies, ...devDependencies }).length > 0;
  } catch {
    // A manifest that can't be read or parsed doesn't hold the build back; the task then runs and
    // reports for itself.
    return false;
  }
}

/**
 * Just an exit code other than 0 makes a build "failed". Whatever keeps the task from running is
 * "unavailable", since it tells nothing about the change.
 */
async function checkBuild(ports: CopyCheckPorts, authority: CopyTaskAuthority): Promise<Checked> {
  const unavailable = (text: string): Checked => ({ status: 'unavailable', summary: summary(text) });
  try {
    const task = await prepareCopyTask(await ports.tasks(), ports.execute, authority, BUILD_PLAN);
    if (!task) return unavailable('The project has no build task');
    try {
      const { source, label } = task.entry;
      // Without its packages such a build would fail whatever the change did. This comes before
      // the shell question, so that the person isn't asked about a task that won't run.
      if ((source === 'npm' || source === 'typescript') && lacksPackages(authority.directory)) {
        return unavailable("The copy has none of the project's installed packages");
      }
      // A task without a shell preview starts as a plain program and needs no answer.
      if (task.shell && !(await ports.confirmShell(task.shell)))
        return unavailable(`"${label}" was not allowed to run`);
      const { code, stdout, stderr } = await task.run(authority.signal);
      if (code === 0) return { status: 'passed', summary: `"${label}" succeeded` };
      return { status: 'failed', summary: summary(`"${label}" failed (${code})\n${stdout}\n${stderr}`) };
    } finally {
      // Reached from the early returns above too, so a declined or skipped task is also given
      // back.
      task.dispose();
    }
  } catch (error) {
    // A cancelled check must throw on; without this line it would be recorded as an unavailable
    // build.
    authority.signal.throwIfAborted();
    return unavailable((error as Error).message);
  }
}

async function checkTests(
  ports: CopyCheckPorts,
  authority: CopyTaskAuthority,
  revision: string,
): Promise<IdeVerification['tests']> {
  const { directory, signal, isCurrent } = authority;
  // Throws for an abort and for an attempt that is no longer the current one. runCopyTests calls
  // it between its steps.
  const current = (): void => {
    signal.throwIfAborted();
    if (!isCurrent()) throw new Error('ide_call_cancelled');
  };
  try {
    const copy = await prepareCopyTests(await ports.tests(), authority);
    try {
      const { outcome, passed, total, reasons } = await runCopyTests({ ...copy, directory, revision, current });
      // The two records use different words for a run that settles nothing; "passed" and "failed"
      // are the same in both.
      const status = outcome === 'unverified' ? 'unavailable' : outcome;
      return { status, summary: `${passed} of ${total} tests passed`, passed, total, reasons: reasons.map(summary) };
    } finally {
      await copy.dispose();
    }
  } catch (error) {
    // Tells a lapsed attempt, which throws on, from a real failure to run the tests, which becomes
    // an "unavailable" answer with its message as the reason.
    current();
    const { message } = error as Error;
    return { status: 'unavailable', summary: message, passed: 0, total: 0, reasons: [message] };
  }
}

/** A check that can't be made is "unavailable", and says why. Without `isWhole` only the changed files are looked at. */
export async function checkCopy(
  ports: CopyCheckPorts,
  authority: CopyTaskAuthority,
  { loan, serves }: CopyLanguages,
  changed: readonly ChangedText[],
  revision: string,
  isWhole: boolean,
): Promise<IdeVerification> {
  const { directory, signal } = authority;
  const { status, summary: found } = await checkCopyDiagnostics(loan, directory, changed, serves, signal);
  const diagnostics = { status, summary: summary(found) };
  if (!isWhole) return { diagnostics, build: NOT_RUN, tests: { ...NOT_RUN, passed: 0, total: 0, reasons: [] } };
  // The tests run after the build whatever its result, so one report can carry both failures.
  const build = await checkBuild(ports, authority);
  return { diagnostics, build, tests: await checkTests(ports, authority, revision) };
}
