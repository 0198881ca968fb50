/** An unpacked package, and what makes it complete. */
import { hash } from 'node:crypto';
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { type CreateArchiveWorker, extractLspArchive } from './archive/tasks.ts';
import { lspPackageError, type PackageTarget, throwIfAborted } from './contract.ts';
import { assertRealPathContained, containedPath, exists, safeRelativePath } from './paths.ts';

/**
 * Relative paths in normal form. The manifest and the required paths count from the runtime root,
 * while the runtime root and the extraction subdirectory count from the payload root.
 */
export interface RuntimeLayout {
  readonly runtimeRoot: string;
  readonly runtimeManifest: string;
  readonly extractSubdirectory: string;
  /**
   * Set just for a target that gives its manifest as a template. The digest is of the compact
   * JSON, so it differs from that of the indented file on disk.
   */
  readonly runtimeManifestTemplateSha256?: string;
  readonly requiredPaths: readonly string[];
}

export interface ValidatedRuntime extends RuntimeLayout {
  readonly root: string;
  readonly manifestPath: string;
}

const DEFAULT_MANIFEST = 'manifest.json';

export const lspSha256Text = (text: string): string => hash('sha256', text);

export function indentedJson(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

function incomplete(message: string, cause?: unknown): Error {
  return lspPackageError('VORN_LSP_PACKAGE_INCOMPLETE', message, cause);
}

/**
 * For `catch`: a path that is not there becomes an incomplete package. Another failure, such as a
 * refused access or an escaping link, passes through with its own code.
 */
function whenMissing(message: string): (error: unknown) => never {
  return (error) => {
    throw isNotFound(error) ? incomplete(message, error) : error;
  };
}

/**
 * Fills in the defaults, and throws for a path that is rooted or climbs. A root of `./server/`
 * becomes `server`. A template brings no file name, so it gets the default one.
 */
export function describeLspRuntimeLayout(target: PackageTarget): RuntimeLayout {
  const { root = '.', runtimeManifest = DEFAULT_MANIFEST, extractSubdirectory = '.', requiredPaths } = target;
  const isTemplate = typeof runtimeManifest !== 'string';
  return {
    runtimeRoot: safeRelativePath(root, 'runtime root', true),
    runtimeManifest: isTemplate ? DEFAULT_MANIFEST : safeRelativePath(runtimeManifest, 'runtime manifest'),
    extractSubdirectory: safeRelativePath(extractSubdirectory, 'extraction subdirectory', true),
    ...(isTemplate && { runtimeManifestTemplateSha256: lspSha256Text(JSON.stringify(runtimeManifest)) }),
    requiredPaths: [...new Set(requiredPaths)].map((required) => safeRelativePath(required, 'required runtime path')),
  };
}

/** The archive's links exist by now, and the template is written through none of them. */
export async function materializeRuntimeManifest(
  payloadRoot: string,
  target: PackageTarget,
  signal?: AbortSignal,
): Promise<void> {
  throwIfAborted(signal);
  if (typeof target.runtimeManifest !== 'object') return;
  const root = containedPath(payloadRoot, describeLspRuntimeLayout(target).runtimeRoot);
  let existing = root;
  // The runtime root may not exist yet. For `a/b`, where just `a` was unpacked, `a` is judged.
  // This has to precede `mkdir`, which would follow a link at `a` and create folders outside the
  // payload.
  while (!(await exists(existing))) existing = dirname(existing);
  await assertRealPathContained(payloadRoot, existing, 'Runtime root');
  await mkdir(root, { recursive: true });
  const manifestPath = join(root, DEFAULT_MANIFEST);
  // Removes a link itself, not what it leads to. `wx` then fails if anything has taken the name
  // since.
  await rm(manifestPath, { force: true });
  await writeFile(manifestPath, indentedJson(target.runtimeManifest), { flag: 'wx' });
}

async function readManifest(payloadRoot: string, manifestPath: string): Promise<unknown> {
  try {
    // `stat` follows links, so a link to a regular file passes here, and where it leads is judged
    // before it is read.
    if (!(await stat(manifestPath)).isFile()) throw new Error('It is not a regular file');
    await assertRealPathContained(payloadRoot, manifestPath, 'Runtime manifest');
    return JSON.parse(await readFile(manifestPath, 'utf8'));
  } catch (error) {
    throw incomplete(`LSP runtime manifest is missing or invalid: ${manifestPath}`, error);
  }
}

export async function validateLspRuntimePayload(
  payloadRoot: string,
  target: PackageTarget,
  signal?: AbortSignal,
): Promise<ValidatedRuntime> {
  throwIfAborted(signal);
  const layout = describeLspRuntimeLayout(target);
  const root = containedPath(payloadRoot, layout.runtimeRoot);
  const manifestPath = containedPath(root, layout.runtimeManifest);
  const rootFacts = await stat(root).catch(whenMissing(`LSP runtime root is missing: ${root}`));
  if (!rootFacts.isDirectory()) throw incomplete(`LSP runtime root is not a directory: ${root}`);
  await assertRealPathContained(payloadRoot, root, 'Runtime root');

  const manifest = await readManifest(payloadRoot, manifestPath);
  if (!isPlainRecord(manifest)) throw incomplete(`LSP runtime manifest must contain a JSON object: ${manifestPath}`);
  const template = target.runtimeManifest;
  // Both sides are compared as compact JSON: indentation makes no difference, the order of keys
  // does.
  if (typeof template === 'object' && JSON.stringify(manifest) !== JSON.stringify(template))
    throw incomplete(`Materialized LSP runtime manifest does not match its catalog template: ${manifestPath}`);

  // A file or a directory will do. A link may lead out of the runtime root but not out of the
  // payload, and an escape is reported as such, not as a missing path.
  for (const required of layout.requiredPaths) {
    throwIfAborted(signal);
    await assertRealPathContained(
      payloadRoot,
      containedPath(root, required),
      `Required runtime path ${required}`,
    ).catch(whenMissing(`Required LSP runtime path is missing: ${required}`));
  }
  return { root, manifestPath, ...layout };
}

/**
 * The order matters: the template is written after unpacking, so that it replaces an archive's
 * file of that name, and validation sees the final tree. Nothing is removed here after a failure,
 * so the payload root should be one the caller can discard.
 */
export async function extractLspPackage(
  archivePath: string,
  payloadRoot: string,
  target: PackageTarget,
  signal?: AbortSignal,
  archiveWorker?: CreateArchiveWorker,
): Promise<ValidatedRuntime> {
  throwIfAborted(signal);
  const extractionRoot = containedPath(payloadRoot, describeLspRuntimeLayout(target).extractSubdirectory);
  await mkdir(extractionRoot, { recursive: true });
  await extractLspArchive(archivePath, extractionRoot, target, signal, archiveWorker);
  await materializeRuntimeManifest(payloadRoot, target, signal);
  return await validateLspRuntimePayload(payloadRoot, target, signal);
}
