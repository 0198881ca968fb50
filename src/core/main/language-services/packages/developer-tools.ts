/** The tools that the application gets for itself: debug adapters and the formatter. */
import { fileError } from '../../filesystem/file-errors.ts';

export const DEBUG_TOOL_IDS = [
  'debugpy',
  'delve',
  'js-debug',
  'codelldb',
  'netcoredbg',
  'java-debug',
  'vscode-php-debug',
] as const;

export type DebugToolId = (typeof DEBUG_TOOL_IDS)[number];
export type DeveloperToolId = DebugToolId | 'prettier';

export interface DeveloperToolTarget {
  readonly url: string;
  readonly sha256: string;
  readonly size: number;
  readonly archive: string;
  readonly maxUnpackedSize: number;
  readonly maxEntries: number;
  readonly requiredPaths: readonly string[];
  readonly optionalSymlinkPaths?: readonly string[];
}

export interface WheelRecipe {
  readonly kind: 'wheel-env';
  readonly module: string;
}

export interface GoBuildRecipe {
  readonly kind: 'go-build';
  readonly packagePath: string;
  readonly binaryName: string;
  readonly dependencyMode: 'vendor';
  readonly vendorManifest: string;
}

export interface EntryRecipe {
  readonly kind: 'node-entry' | 'native-entry' | 'jdtls-bundle';
  readonly entry: string;
}

export interface DeveloperToolDefinition {
  readonly version: string;
  /** By "platform-architecture", or "any". */
  readonly targets: Readonly<Record<string, DeveloperToolTarget>>;
  readonly runtime:
    | { readonly kind: 'base-python'; readonly minVersion: string }
    | { readonly kind: 'bundled-go' | 'host-node' | 'native' | 'jdtls' };
  readonly recipe: WheelRecipe | GoBuildRecipe | EntryRecipe;
}

export interface DeveloperToolCatalog {
  readonly tools: Readonly<Partial<Record<DeveloperToolId, DeveloperToolDefinition>>>;
}

export interface InstalledTool {
  readonly root: string;
  readonly version: string;
  /** Empty for a tool that came with the application. */
  readonly digest: string;
  /** Of a tool that came with the application, whose layout may be another than its download's. */
  readonly entry?: string;
}

export interface AcquisitionProgress {
  readonly state: 'checking' | 'downloading' | 'installing' | 'ready' | 'error';
  readonly bytes?: number | undefined;
  readonly total?: number | undefined;
  readonly detail?: string | undefined;
}

export interface ToolProgress extends Omit<AcquisitionProgress, 'state'> {
  readonly toolId: DeveloperToolId;
  readonly state: AcquisitionProgress['state'] | 'finishing';
}

export interface ToolAcquisition extends DeveloperToolTarget {
  readonly packageId: string;
  readonly version: string;
  readonly onProgress?: (progress: AcquisitionProgress) => void;
  readonly signal?: AbortSignal;
}

/** Downloads, verifies and unpacks, or finds that done. */
export type AcquireTool = (input: ToolAcquisition) => Promise<{ readonly root: string; readonly markerSha256: string }>;

/** Where tools come from. */
export interface DeveloperToolSource {
  /** The catalogue as it was parsed, not yet checked. */
  readonly catalog: () => Promise<unknown>;
  readonly acquire: AcquireTool;
  /** For what is derived from an installed tool. */
  readonly stagingRoot: string;
  /** A tool that came with the application. It is never downloaded. */
  readonly shipped?: (toolId: DeveloperToolId) => InstalledTool | null;
}

export type DeveloperToolErrorCode =
  | 'VORN_DEVTOOL_CATALOG_INVALID'
  | 'VORN_DEVTOOL_INSECURE_URL'
  | 'VORN_DEVTOOL_UNKNOWN'
  | 'VORN_DEVTOOL_TARGET_UNSUPPORTED'
  | 'VORN_DEVTOOL_INSTALL_FAILED'
  | 'VORN_DEVTOOL_RUNTIME_INCOMPATIBLE'
  | 'VORN_DEVTOOL_DIGEST_MISMATCH'
  | 'VORN_DEVTOOL_CANCELLED';

export function developerToolError(code: DeveloperToolErrorCode, message: string, cause?: unknown): Error {
  return fileError(code, message, cause);
}

export function throwIfCancelled(
  signal: AbortSignal | undefined,
  message = 'Developer-tool resolution was cancelled',
): void {
  if (signal?.aborted) throw developerToolError('VORN_DEVTOOL_CANCELLED', message, signal.reason);
}
