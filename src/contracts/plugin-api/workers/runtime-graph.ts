/** Where a container finds the system's own runtimes, and under which identity they are published. */

export const PLUGIN_CONTAINER_SCHEME = 'vorn-plugin-container';
export const PLUGIN_RUNTIME_KINDS = Object.freeze(['worker', 'compute', 'relay'] as const);
export type PluginRuntimeKind = (typeof PLUGIN_RUNTIME_KINDS)[number];

const ORIGIN = /^vorn-plugin-container:\/\/[0-9a-f]{32}$/;
const DIGEST = /^[0-9a-f]{64}$/;
// One path segment that needs no escaping and can't be "." or "..".
const MODULE_FILE = /^[A-Za-z0-9_][A-Za-z0-9_.-]{0,123}\.mjs$/;
const RUNTIME_URL =
  /^vorn-plugin-container:\/\/[0-9a-f]{32}\/runtime\/(?:worker|compute|relay)\/[0-9a-f]{64}(?:\.mjs|\/(.+))$/;

/** A runtime's entry module and, when it imports further modules, the graph that it heads. */
export interface PluginRuntimeAssetEntry {
  readonly digest: string;
  readonly length: number;
  readonly graphDigest?: string | undefined;
  readonly graphLength?: number | undefined;
}

export interface PluginRuntimeIdentity {
  readonly digest: string;
  readonly length: number;
}

/** Answers the origin of a container unchanged, and throws for anything else. */
export function pluginRealmOrigin(origin: unknown): string {
  if (typeof origin !== 'string' || !ORIGIN.test(origin)) throw new Error('Invalid plugin container origin');
  return origin;
}

export function isPluginRuntimeKind(value: unknown): value is PluginRuntimeKind {
  return PLUGIN_RUNTIME_KINDS.some((kind) => kind === value);
}

/** A SHA-256 digest as 64 lower-case hexadecimal digits. */
export function isPluginRuntimeDigest(value: unknown): value is string {
  return typeof value === 'string' && DIGEST.test(value);
}

/** The name of one module of a runtime graph. */
export function isPluginRuntimeModuleFile(value: unknown): value is string {
  return typeof value === 'string' && MODULE_FILE.test(value);
}

export function pluginRuntimeAssetUrl(origin: string, kind: string, digest: string, graphDigest?: string): string {
  if (!isPluginRuntimeKind(kind) || !isPluginRuntimeDigest(digest) || !isOptionalDigest(graphDigest)) {
    throw new Error('Invalid runtime digest');
  }
  const graph = graphDigest === undefined ? '' : `${graphDigest}/`;
  return `${pluginRealmOrigin(origin)}/runtime/${kind}/${graph}${digest}.mjs`;
}

export function pluginRuntimeModuleUrl(origin: string, kind: string, graphDigest: string, file: string): string {
  if (!isPluginRuntimeKind(kind) || !isPluginRuntimeDigest(graphDigest) || !isPluginRuntimeModuleFile(file)) {
    throw new Error('Invalid runtime module');
  }
  return `${pluginRealmOrigin(origin)}/runtime/${kind}/${graphDigest}/${file}`;
}

/** Whether an address has the form of a runtime asset or of a module of its graph; not whether it is published. */
export function isPluginRuntimeAssetUrl(value: unknown): value is string {
  const match = typeof value === 'string' ? RUNTIME_URL.exec(value) : null;
  return match !== null && (match[1] === undefined || isPluginRuntimeModuleFile(match[1]));
}

/** A runtime that is a graph of modules is known by the graph's digest and length, any other by its own. */
export function pluginRuntimeGraphIdentity(entry: PluginRuntimeAssetEntry, byteLimit: number): PluginRuntimeIdentity {
  const { digest, graphDigest, graphLength } = entry;
  const length = graphDigest === undefined ? entry.length : graphLength;
  const consistent =
    isByteCount(byteLimit) &&
    isPluginRuntimeDigest(digest) &&
    isOptionalDigest(graphDigest) &&
    isByteCount(entry.length) &&
    isByteCount(length) &&
    length >= entry.length &&
    length <= byteLimit &&
    (graphDigest !== undefined || graphLength === undefined);
  if (!consistent) throw new Error('plugin_runtime_identity_invalid');
  return Object.freeze({ digest: graphDigest ?? digest, length });
}

function isOptionalDigest(value: unknown): boolean {
  return value === undefined || isPluginRuntimeDigest(value);
}

function isByteCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0;
}
