/*
 * Checks what a window may ask to run without the debugger, and declares the calls for it. A
 * request to prepare takes one of three shapes: a named configuration, an npm script or a preset,
 * whose plan is checked by a table of its own. The root and token checks are shared with the
 * channels for tasks and tests, so a changed limit here applies there too.
 */
import { environmentBindingRef as bindingRef } from '../../developer/environment.ts';
import { languageRunKindOf, languageRunToolchain } from '../../developer/language-run.ts';
import type { RunConfigurationCatalog } from '../../developer/run-configurations.ts';
import { MAX_NPM_SCRIPT_NAME_CHARS, MAX_RUN_NAME_CHARS, MAX_RUN_PATH_CHARS } from '../../developer/run-limits.ts';
import type {
  LanguageRunPlan,
  NpmScriptsListing,
  RunPrepareAnswer,
  RunPrepareRequest,
  RunPresetPlan,
  RunProjectFacts,
} from '../../developer/runs.ts';
import { workspaceRelativePath } from '../../developer/workspace-relative-path.ts';
import { request } from '../channel.ts';
import { type Check, either, having, nullable, oneOf, record, text, wholeNumber } from '../checks.ts';
import { contentRevision as digest } from '../file-arguments.ts';

export const workspaceRoot = text({ min: 1, max: MAX_RUN_PATH_CHARS });
export const runToken = text({ min: 1, max: 128 });

const file = workspaceRelativePath;

/**
 * Runs only after the record check has passed, so the members can be read without further tests.
 * It ties together mode, file and toolchain, which the record can only check one by one.
 */
function fitsItsFile(plan: LanguageRunPlan): boolean {
  const kind = languageRunKindOf(plan.file);
  if (kind === null || kind === 'csharp-script') return false;
  // The php-server mode is left to PHP files, while the file mode suits each remaining kind. A
  // null binding counts as language null, so it passes only where languageRunToolchain answers
  // null as well.
  return (plan.mode === 'file' || kind === 'php') && (plan.bindingRef?.language ?? null) === languageRunToolchain(kind);
}

/**
 * The kinds do not overlap, so at most one alternative can accept a plan, and their order affects
 * only which fault is reported.
 */
const presetPlan: Check<RunPresetPlan> = either(
  having(
    record({ kind: oneOf('language-run'), file, mode: oneOf('file', 'php-server'), bindingRef: nullable(bindingRef) }),
    fitsItsFile,
    'does not fit its file',
  ),
  record({ kind: oneOf('go-run'), bindingRef, moduleDir: either(oneOf(''), workspaceRelativePath) }),
  record({ kind: oneOf('ts-project-runner'), runner: oneOf('tsx', 'ts-node'), bindingRef, file }),
  record({ kind: oneOf('python-file', 'node-file'), bindingRef, file }),
);

/**
 * Each shape refuses members of the others: a preset that also carries a digest fails, because
 * record accepts no unknown member.
 */
export const runPrepareRequest: Check<RunPrepareRequest> = either(
  record({ kind: oneOf('configuration'), workspaceRoot, name: text({ max: MAX_RUN_NAME_CHARS }), digest }),
  record({
    kind: oneOf('npm-script'),
    workspaceRoot,
    bindingRef,
    packageId: text({ max: 128 }),
    scriptName: text({ max: MAX_NPM_SCRIPT_NAME_CHARS }),
    digest,
    workspaceId: text({ max: 512 }),
    generation: wholeNumber({ min: 0 }),
  }),
  record({ kind: oneOf('preset'), workspaceRoot, plan: presetPlan }),
);

/** Running without the debugger. A window names what to run and gets a token; it never sends a command line. */
export const devRunChannels = {
  devRunConfigurations: request<(root: string) => RunConfigurationCatalog>('dev-run:configurations', [workspaceRoot]),
  devRunFacts: request<(root: string, file: string) => RunProjectFacts>('dev-run:facts', [workspaceRoot, file]),
  devRunScripts: request<(root: string) => NpmScriptsListing>('dev-run:scripts', [workspaceRoot]),
  devRunPrepare: request<(request: RunPrepareRequest) => RunPrepareAnswer>('dev-run:prepare', [runPrepareRequest]),
  /** For a run that will not be started. Any token may be discarded, also twice. */
  devRunDiscard: request<(runToken: string) => void>('dev-run:discard', [runToken], { binding: 'window' }),
};
