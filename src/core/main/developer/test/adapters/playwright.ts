/*
 * Makes a plan for Playwright to run or list tests, record a new one or show a trace.
 * preparePlaywrightRun finds the installed runner, makes the file relative to its package and lets
 * argumentsOf choose the arguments by mode, before planOf checks the whole. Traces and recordings
 * have argument lists of their own, so the chosen test, project and filters count only for the
 * test command. An unavailable runner or trace ends in a plain error, a failed demand in a type
 * error.
 */
import path from 'node:path';
import type { EnvironmentBindingRef } from '#contracts/shared/developer/environment.ts';
import type { TestPrepareRequest } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunPlan, TestRunRef } from '#contracts/shared/developer/test/runs.ts';
import { isWorkspaceRelativePath } from '#contracts/shared/developer/workspace-relative-path.ts';
import { namePatternOf } from '#core/shared/developer/test/candidates.ts';
import type { JavaScriptTest } from '#core/shared/developer/test/javascript-tests.ts';
import { escapePattern } from '#core/shared/files/text-search.ts';
import type { ProjectAccess, ResolveBinding } from '../contract.ts';
import { PLAYWRIGHT_REPORT_BYTES } from '../limits.ts';
import { chosenTest } from './javascript-names.ts';
import { below, demand, planOf } from './plan-parts.ts';
import { resolveProjectJavaScriptTestRunner } from './runner-probes.ts';
import { authorizerOf } from './test-adapter-plan.ts';

export const RECORDING_FILE = 'recording.spec.ts';

interface PlaywrightInput {
  readonly root: string;
  readonly bindingRef: EnvironmentBindingRef;
  readonly ports: ProjectAccess & {
    readonly resolveBinding: ResolveBinding;
    readonly resolvePlaywrightArtifact?: (root: string, traceRef: string) => string | null;
  };
  readonly request: TestPrepareRequest;
  readonly directory: string;
  readonly ref: TestRunRef;
  /** Those that the file declares. */
  readonly tests: readonly JavaScriptTest[];
}

export async function preparePlaywrightRun(input: PlaywrightInput, packageDir: string): Promise<TestRunPlan> {
  const { root, ports, request, ref, bindingRef } = input;
  const search = {
    workspaceRoot: root,
    packageDir,
    bindingRef,
    resolveBinding: ports.resolveBinding,
    authorize: authorizerOf(ports, root),
  };
  // Some package managers show a project only the package that it declares.
  let runner = await resolveProjectJavaScriptTestRunner({ ...search, packageName: '@playwright/test' });
  // The second search follows any failure of the first, also one of the binding. Its own reason is
  // dropped, so the caller sees a single error.
  if (runner.kind !== 'ready')
    runner = await resolveProjectJavaScriptTestRunner({ ...search, packageName: 'playwright' });
  if (runner.kind !== 'ready') throw new Error('playwright_unavailable');
  // The file has to lie in the package in every mode, even for a trace or a recording, whose
  // arguments do not name it.
  const file = below(packageDir, request.scope.path);
  demand(file !== null, 'playwright_file_outside_package');
  demand(isWorkspaceRelativePath(file), 'playwright_invalid_file');
  return planOf(
    { ref, scope: request.scope },
    { command: runner.nodeExecutablePath, args: [runner.entryPath, ...argumentsOf(input, file)], cwd: packageDir },
    { format: 'playwright-json', maxBytes: PLAYWRIGHT_REPORT_BYTES },
    'playwright_invalid_plan',
  );
}

function argumentsOf(input: PlaywrightInput, file: string): string[] {
  const { request, directory, tests } = input;
  const { scope } = request;
  const { mode, project, grep, headed, inspector, url } = request.playwright ?? {};
  // Port 0 lets the system pick a free port, and the loopback address keeps the viewer on this
  // machine.
  if (mode === 'trace') return ['show-trace', '--host=127.0.0.1', '--port=0', traceFile(input)];
  if (mode === 'codegen') {
    return ['codegen', '--target=playwright-test', `--output=${path.join(directory, RECORDING_FILE)}`, url ?? ''];
  }
  const test = scope.kind === 'node' ? chosenTest(tests, scope.selector) : null;
  // A test that only a run has named has no declaration and so no line; its title alone must then
  // select it.
  const line = test?.declared ? `:${test.declared.callLine}` : '';
  return [
    'test',
    // The filter is an expression, in which "./" would match no file.
    ...(mode === 'list' ? [] : [`${escapePattern(file).replace(/^-/, '[-]')}$${line}`]),
    '--reporter=json',
    '--workers=1',
    `--output=${path.join(directory, 'attachments')}`,
    // Tags follow the title. Without the slashes it would also take other capitals.
    ...(test ? ['--grep', `/(?:^| )${namePatternOf(test.titles.slice(-1), ' ')}(?: @[^ ]+)*$/`] : []),
    ...(project ? ['--project', project] : []),
    ...(grep ? ['--grep', grep] : []),
    ...(headed ? ['--headed'] : []),
    ...(inspector ? ['--debug'] : []),
    ...(mode === 'list' ? ['--list'] : []),
  ];
}

/**
 * A traceRef goes before a trace path, and the path is not tried when the reference leads nowhere.
 * The path is taken from the root and has to pass authorizeWithin. Without the optional port, a
 * reference counts as unavailable.
 */
function traceFile({ root, ports, request }: PlaywrightInput): string {
  const { trace, traceRef } = request.playwright ?? {};
  const file = traceRef
    ? ports.resolvePlaywrightArtifact?.(root, traceRef)
    : trace && ports.authorizeWithin(path.join(root, trace), root);
  if (!file) throw new Error('playwright_trace_unavailable');
  return file;
}
