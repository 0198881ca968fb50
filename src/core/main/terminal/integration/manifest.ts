/** What the build and the host must agree on about the shells' scripts. The build runs this file as it is. */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';

export const SHELL_INTEGRATION_MANIFEST = 'manifest.json';
/**
 * The order matters: publishing hashes the files in this order, so moving a name changes the
 * digest of unchanged scripts.
 */
export const SHELL_INTEGRATION_FILES: readonly string[] = ['vorn.bash', 'vorn.fish', 'vorn.ps1', 'zsh/.zshenv'];

const READ_ONLY = 0o444;

export interface ShellIntegrationIdentity {
  readonly appVersion: string;
  readonly digest: string;
}

export interface ShellIntegrationManifest extends ShellIntegrationIdentity {
  readonly schemaVersion: 1;
  readonly generation: string;
  readonly files: readonly string[];
}

export interface IntegrationFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/**
 * Name and length go in before each file's bytes, so shifting bytes from one file to the next
 * changes the digest, even though the joined contents are equal.
 */
export function shellIntegrationDigest(files: readonly IntegrationFile[]): string {
  const hash = createHash('sha256');
  for (const { name, bytes } of files) hash.update(`${name}\0${bytes.length}\0`).update(bytes);
  return hash.digest('hex');
}

/** The name of the directory that holds the scripts of one build. */
export function shellIntegrationGeneration({ appVersion, digest }: ShellIntegrationIdentity): string {
  // The version becomes part of a directory name: 1.4.0-beta.2+build.7 passes, while a slash or a
  // leading v is refused.
  if (!/^\d+\.\d+\.\d+(?:-[a-z\d.-]+)?(?:\+[a-z\d.-]+)*$/i.test(appVersion))
    throw new Error('Invalid shell-integration app version');
  // Lower case only, as the hex digest is written; another spelling would name a different
  // directory for the same scripts.
  if (!/^[\da-f]{64}$/.test(digest)) throw new Error('Invalid shell-integration digest');
  return `v${appVersion}-sha256-${digest}`;
}

export function parseManifest(bytes: Uint8Array): ShellIntegrationManifest {
  let manifest: Partial<Record<keyof ShellIntegrationManifest, unknown>> | null;
  try {
    // With fatal, malformed UTF-8 throws here and does not turn into replacement characters.
    manifest = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)) as typeof manifest;
  } catch (cause) {
    throw new Error('Invalid shell-integration manifest', { cause });
  }
  // The JSON text null parses without an error, so an empty object stands in for it and fails the
  // checks below.
  const { schemaVersion, appVersion, digest, generation, files } = manifest ?? {};
  // Covers the schema version and the types only, not whether digest, generation and app version
  // agree with each other.
  const isSound =
    schemaVersion === 1 &&
    Array.isArray(files) &&
    [appVersion, digest, generation, ...(files as unknown[])].every((value) => typeof value === 'string');
  if (!isSound) throw new Error('Invalid shell-integration manifest');
  return manifest as ShellIntegrationManifest;
}

/** Copies the scripts into a new resource root as the host wants them: counted, named and not writable. */
export function publishShellIntegration(
  source: string,
  resourceRoot: string,
  appVersion: string,
): ShellIntegrationIdentity {
  const files = SHELL_INTEGRATION_FILES.map((name) => ({ name, bytes: readFileSync(path.join(source, name)) }));
  const identity = { appVersion, digest: shellIntegrationDigest(files) };
  // Comes before the first write, so an invalid version throws without leaving files behind.
  const generation = shellIntegrationGeneration(identity);
  for (const { name, bytes } of files) {
    const target = path.join(resourceRoot, generation, name);
    // Needed for each file, since a name such as zsh/.zshenv brings a subdirectory of its own.
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, bytes, { mode: READ_ONLY });
  }
  const manifest: ShellIntegrationManifest = {
    schemaVersion: 1,
    ...identity,
    generation,
    files: SHELL_INTEGRATION_FILES,
  };
  // Written last, so a copy that fails midway leaves a new root without a manifest.
  writeFileSync(path.join(resourceRoot, SHELL_INTEGRATION_MANIFEST), JSON.stringify(manifest), { mode: READ_ONLY });
  return identity;
}
