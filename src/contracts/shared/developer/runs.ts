import type { EnvironmentBindingRef } from './environment.ts';

export type LanguageRunMode = 'file' | 'php-server';
export type TypeScriptRunner = 'tsx' | 'ts-node';

/** What running a file means. Its paths are relative to the workspace root; only the host makes a command of it. */
export type RunPresetPlan =
  | LanguageRunPlan
  | { readonly kind: 'go-run'; readonly bindingRef: EnvironmentBindingRef; readonly moduleDir: string }
  | { readonly kind: 'python-file' | 'node-file'; readonly bindingRef: EnvironmentBindingRef; readonly file: string }
  | {
      readonly kind: 'ts-project-runner';
      readonly runner: TypeScriptRunner;
      readonly bindingRef: EnvironmentBindingRef;
      readonly file: string;
    };

export interface LanguageRunPlan {
  readonly kind: 'language-run';
  readonly file: string;
  readonly mode: LanguageRunMode;
  readonly bindingRef: EnvironmentBindingRef | null;
}

export interface ConfigurationRunRequest {
  readonly kind: 'configuration';
  readonly workspaceRoot: string;
  readonly name: string;
  /** Of the catalogue that it was chosen from. */
  readonly digest: string;
}

export interface NpmScriptRunRequest {
  readonly kind: 'npm-script';
  readonly workspaceRoot: string;
  readonly bindingRef: EnvironmentBindingRef;
  readonly packageId: string;
  readonly scriptName: string;
  /** These three are of the listing that it was chosen from. */
  readonly digest: string;
  readonly workspaceId: string;
  readonly generation: number;
}

export type RunPrepareRequest =
  | ConfigurationRunRequest
  | NpmScriptRunRequest
  | { readonly kind: 'preset'; readonly workspaceRoot: string; readonly plan: RunPresetPlan };

/** A launch that the host keeps under the token. */
export interface PreparedRun {
  readonly ok: true;
  readonly label: string;
  readonly commandPreview: string;
  /** Of a task, without passwords and the values of environment variables. */
  readonly args: readonly string[];
  readonly runToken: string;
}

export type RunPrepareAnswer =
  | PreparedRun
  | {
      readonly ok: false;
      readonly failureCode: string;
      /** The dotenv file that could not be used, and its "VORN_ENV_FILE_" code. */
      readonly envFile?: { readonly file: string; readonly code: string };
    };

/** What a window must know of a project to plan the run of one of its files. */
export interface RunProjectFacts {
  readonly tsx: boolean;
  readonly tsNode: boolean;
  /** Empty for the root. */
  readonly nearestGoModuleDir: string | null;
  /** For a PHP file only. */
  readonly phpDocroot?: string | null;
}

export interface NpmPackageDescriptor {
  readonly packageId: string;
  readonly name: string;
  /** Empty for the root's own package. */
  readonly directory: string;
  readonly scripts: readonly { readonly name: string; readonly commandPreview: string }[];
  readonly digest: string;
}

export interface NpmScriptsSnapshot {
  readonly contractVersion: number;
  readonly workspaceId: string;
  readonly generation: number;
  readonly packages: readonly NpmPackageDescriptor[];
}

export type NpmDiscoveryFault =
  | 'too-large'
  | 'unauthorized'
  | 'malformed'
  | 'limits'
  | 'unsupported-pattern'
  | 'traversal'
  | 'duplicate';

export type NpmScriptsListing =
  | { readonly kind: 'absent' }
  | { readonly kind: 'ok'; readonly snapshot: NpmScriptsSnapshot }
  | { readonly kind: 'invalid'; readonly reason: NpmDiscoveryFault };
