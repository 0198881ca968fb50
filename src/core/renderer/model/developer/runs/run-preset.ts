/*
 * Turns the active file's path into a plan for running it, or into a reason why it can't be run.
 * Kinds known to the language-run contract are settled first, and the file extension decides the
 * rest. A plan that needs a toolchain goes through `needing`, which looks up the selected binding
 * before the plan is built. For Go the nearest listed module is searched for upwards from the
 * file.
 */
import {
  bindingRefOf,
  type DeveloperEnvironmentSnapshot,
  type EnvironmentBindingRef,
  type EnvironmentLanguage,
} from '#contracts/shared/developer/environment.ts';
import { languageRunKindOf, languageRunToolchain, runFileExtension } from '#contracts/shared/developer/language-run.ts';
import type { LanguageRunMode, RunPresetPlan } from '#contracts/shared/developer/runs.ts';

export interface RunPresetInputs {
  /** Relative to the workspace root, as the paths of `goModFiles` are. */
  readonly activeFile: string | null;
  readonly snapshot: DeveloperEnvironmentSnapshot | null;
  readonly mode?: LanguageRunMode;
  readonly goModFiles?: readonly string[];
  readonly projectRunners?: { readonly tsx: boolean; readonly tsNode: boolean };
}

export interface RunUnavailable {
  readonly kind: 'unavailable';
  readonly reason:
    | 'no-active-file'
    | 'csharp-script-unsupported'
    | `${EnvironmentLanguage}-not-selected`
    | 'go-module-missing'
    | 'ts-runner-missing'
    | 'unsupported-extension';
  /**
   * The toolchain that the reason concerns; null when there is no active file or its extension is
   * unsupported.
   */
  readonly toolchain: EnvironmentLanguage | null;
}

type Planned = RunPresetPlan | RunUnavailable;

/** What running the active file means, or why it can't run. Reads nothing. */
export function planRunPreset(inputs: RunPresetInputs): Planned {
  const { activeFile: file, snapshot, mode = 'file', goModFiles = [], projectRunners } = inputs;
  if (file === null) return unavailable('no-active-file');
  // Builds the plan only when the language has a binding, so a missing toolchain is reported ahead
  // of what the plan itself may lack.
  const needing = (language: EnvironmentLanguage, plan: (bindingRef: EnvironmentBindingRef) => Planned): Planned => {
    const bindingRef = bindingRefOf(snapshot, language);
    return bindingRef ? plan(bindingRef) : unavailable(`${language}-not-selected`, language);
  };
  const kind = languageRunKindOf(file);
  if (kind === 'csharp-script') return unavailable('csharp-script-unsupported', 'dotnet');
  // A file with such a kind does not reach the extension checks below.
  if (kind !== null) {
    const plan = (bindingRef: EnvironmentBindingRef | null): Planned => ({
      kind: 'language-run',
      bindingRef,
      file,
      mode,
    });
    const language = languageRunToolchain(kind);
    // A kind without a toolchain is planned with a null binding instead of being refused.
    return language === null ? plan(null) : needing(language, plan);
  }
  const extension = runFileExtension(file);
  if (/^pyw?$/.test(extension)) return needing('python', (bindingRef) => ({ kind: 'python-file', bindingRef, file }));
  if (/^[mc]?js$/.test(extension)) return needing('node', (bindingRef) => ({ kind: 'node-file', bindingRef, file }));
  if (extension === 'go') {
    const moduleDir = nearestGoModuleDir(file, goModFiles);
    // The module is compared with null, since an empty string is a valid answer: the workspace
    // root.
    return needing('go', (bindingRef) =>
      moduleDir === null ? unavailable('go-module-missing', 'go') : { kind: 'go-run', bindingRef, moduleDir },
    );
  }
  // "tsx" and "jsx" have to be transformed, so they need a project runner. "ts", "mts" and "cts"
  // fall back to Node itself when the project has none.
  const needsTransform = /^[tj]sx$/.test(extension);
  if (!needsTransform && !/^[mc]?ts$/.test(extension)) return unavailable('unsupported-extension');
  return needing('node', (bindingRef) => {
    // tsx wins when the project has both runners.
    if (projectRunners?.tsx) return { kind: 'ts-project-runner', runner: 'tsx', bindingRef, file };
    if (projectRunners?.tsNode) return { kind: 'ts-project-runner', runner: 'ts-node', bindingRef, file };
    return needsTransform ? unavailable('ts-runner-missing', 'node') : { kind: 'node-file', bindingRef, file };
  });
}

/** Empty for the workspace root. */
export function nearestGoModuleDir(file: string, goModFiles: readonly string[]): string | null {
  // Listed paths and the file may use either separator; both are compared with forward slashes.
  const listed = new Set(goModFiles.map((each) => each.replaceAll('\\', '/')));
  const segments = file.split(/[\\/]/);
  // The first `pop` drops the file name, and each later one a directory. For "cmd\x\a.go" the
  // search tries "cmd/x/go.mod", then "cmd/go.mod", and answers "cmd" if that is listed. The
  // root's "go.mod" is tried last, with no segments left.
  while (segments.pop() !== undefined) {
    if (listed.has([...segments, 'go.mod'].join('/'))) return segments.join('/');
  }
  return null;
}

function unavailable(reason: RunUnavailable['reason'], toolchain: EnvironmentLanguage | null = null): RunUnavailable {
  return { kind: 'unavailable', reason, toolchain };
}
