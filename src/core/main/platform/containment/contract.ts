/** What the launch of a program in a sandbox of the operating system is made of. */
import type { ContainmentConcern, Enforcement } from './concerns.ts';
import type { ContainedResourceLimits } from './limits.ts';

export interface ContainmentProfile {
  readonly backendId: string;
  /** What the backend must measure on this machine: "sha256:" and 64 lower-case hex digits. */
  readonly auditDigest: string;
  readonly workspaceView: 'immutable-read-only' | 'isolated-read-write';
  readonly network: {
    /** "none", or a mode in which the program reaches its model through a descriptor. */
    readonly mode: string;
    /** The methods that may be called over that descriptor. */
    readonly operationIds: readonly string[];
  };
}

export interface LaunchAuthority {
  /** "discard" drops a stream; anything else hands it to the host. */
  readonly output: { readonly stdout: string; readonly stderr: string };
}

/** What a contained program sees of the machine, by its host paths. */
export interface Enclosure {
  readonly workspaceRoot: string;
  readonly ephemeralHome: string;
  readonly privateTemp: string;
  /** Read-only, and the only places that programs are started from. On Linux the first one stands for "/usr". */
  readonly runtimeClosure: readonly string[];
  readonly sealedInputs?: readonly string[];
  /** Folders in the workspace that stay read-only, such as its git metadata. */
  readonly readOnlyWithin?: readonly string[];
  readonly readOnlyWorkspace?: boolean;
  /** Names the scope of the processes on Linux. */
  readonly label?: string;
}

export interface ContainedLaunchRequest {
  readonly operationId: string;
  readonly runtimeId: string;
  readonly purpose: string;
  readonly platform: NodeJS.Platform;
  /** The release of the operating system. */
  readonly osBuild: string;
  readonly enclosure: Enclosure;
  /** The person's project, which the program is never told of. */
  readonly originWorkspaceRoot: string;
  readonly executable: string;
  readonly argv: readonly string[];
  readonly operationEnv: Readonly<Record<string, string>>;
  readonly gateway: { readonly channelFd: number; readonly operationIds: readonly string[] } | null;
  /** "bounded-prompt" connects a pipe; anything else connects nothing. */
  readonly stdin: string;
  readonly deadlineMs: number;
}

export interface ContainedCommand {
  readonly file: string;
  readonly argv: readonly string[];
}

/** Where a contained program finds its folders. */
export interface ContainedView {
  readonly workspace: string;
  readonly home: string;
  readonly temp: string;
}

export interface ContainmentAttestation {
  readonly osBuild: string;
  readonly auditDigest: string;
  readonly proves: readonly ContainmentConcern[];
}

export interface ContainmentBackend {
  readonly backendId: string;
  readonly platform: NodeJS.Platform;
  /** Null when the release can't be read. */
  attest(osBuild: string): ContainmentAttestation | null;
  /** Throws a `ContainmentBackendError`. */
  enclose(command: ContainedCommand, enclosure: Enclosure): ContainedCommand;
  /** Only where the program sees its folders under their host names. */
  view?(enclosure: Enclosure): ContainedView;
}

/** An entry that is a number is the descriptor of the model channel. */
export type ContainedStdio = readonly ('pipe' | 'ignore' | number)[];

export interface ContainedLaunchPlan {
  readonly ok: true;
  readonly backendId: string;
  readonly profileDigest: string;
  /** As the program sees it. */
  readonly cwd: string;
  /** Where the host starts the wrapped command. */
  readonly hostCwd: string;
  readonly env: Readonly<Record<string, string>>;
  readonly stdio: ContainedStdio;
  readonly limits: ContainedResourceLimits;
  readonly enclosure: Enclosure;
  readonly command: ContainedCommand;
  readonly enforcement: Enforcement;
}

/** Launches that share all of this are alike: after a breach none of them is started again. */
export interface ContainmentTuple {
  readonly backendId: string;
  readonly osBuild: string;
  readonly runtimeId: string;
  readonly operationId: string;
  readonly profileDigest: string;
}

export type ContainmentRefusalCode =
  | 'agent_containment_denied'
  | 'agent_native_containment_unavailable'
  | 'agent_containment_integrity_failure';

export interface ContainmentRefusal {
  readonly ok: false;
  readonly code: ContainmentRefusalCode;
  readonly detail: string;
  readonly concerns: readonly ContainmentConcern[];
  /** Only of a breach. */
  readonly key?: ContainmentTuple;
}
