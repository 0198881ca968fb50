import { lstat, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import {
  parseManifest,
  SHELL_INTEGRATION_FILES,
  SHELL_INTEGRATION_MANIFEST,
  shellIntegrationDigest,
  shellIntegrationGeneration,
  type ShellIntegrationIdentity,
} from './manifest.ts';
import { assertRealDirectory } from './private-directory.ts';

/** The build writes it into the host's code. */
declare const SHELL_INTEGRATION_BUILD: ShellIntegrationIdentity | undefined;

const BUILD_IDENTITY =
  typeof SHELL_INTEGRATION_BUILD === 'undefined' ? { appVersion: '', digest: '' } : SHELL_INTEGRATION_BUILD;

const MAX_FILE_BYTES = 1_048_576;
const WRITABLE = 0o222;

/** Start-up files and their compiled forms; the history and the completion dump are no code that zsh runs unasked. */
const ZSH_CODE = /^\.z(?:shenv|profile|shrc|login|logout)$|\.zwc$/i;

/** Beside the bundles, in a packaged application as in any other. */
export const shellIntegrationResourcesPath = (built: string): string => path.join(built, 'shell-integration');

/** The bytes of a small regular file that nobody may write. */
export async function assertReadOnlyFile(file: string): Promise<Buffer> {
  const status = await lstat(file);
  if (!status.isFile()) throw new Error(`Not a regular file: ${file}`);
  if (status.size > MAX_FILE_BYTES) throw new Error(`Shell-integration file is too large: ${file}`);
  if (process.platform !== 'win32' && (status.mode & WRITABLE) !== 0)
    throw new Error(`Shell-integration file is writable: ${file}`);
  return await readFile(file);
}

/** The directory of the shells' scripts, if they are exactly those of this build; else a warning and null. */
export async function verifiedShellIntegrationRoot(
  resourceRoot: string,
  identity = BUILD_IDENTITY,
): Promise<string | null> {
  try {
    return await verify(resourceRoot, identity);
  } catch (error) {
    console.warn('[shell-integration] verified resources unavailable, terminals run without marks:', error);
    return null;
  }
}

async function verify(resourceRoot: string, identity: ShellIntegrationIdentity): Promise<string> {
  const label = shellIntegrationGeneration(identity);
  await assertRealDirectory(resourceRoot);
  const { appVersion, digest, generation, files } = parseManifest(
    await assertReadOnlyFile(path.join(resourceRoot, SHELL_INTEGRATION_MANIFEST)),
  );
  if (
    !isDeepStrictEqual(
      [appVersion, digest, generation, files],
      [identity.appVersion, identity.digest, label, SHELL_INTEGRATION_FILES],
    )
  ) {
    throw new Error('Shell-integration manifest does not match this application build');
  }
  const root = path.join(resourceRoot, label);
  const paths = SHELL_INTEGRATION_FILES.map((name) => name.split('/'));
  if (!isDeepStrictEqual(new Set(await entriesOf(root)), new Set(paths.map(([first]) => first)))) {
    throw new Error('Shell-integration generation has unexpected entries');
  }
  const zshCode = (await entriesOf(path.join(root, 'zsh'))).filter((name) => ZSH_CODE.test(name));
  if (
    !isDeepStrictEqual(new Set(zshCode), new Set(paths.flatMap(([first, name]) => (first === 'zsh' ? [name] : []))))
  ) {
    throw new Error('Shell-integration zsh generation has unexpected executable entries');
  }
  const read = SHELL_INTEGRATION_FILES.map(async (name) => ({
    name,
    bytes: await assertReadOnlyFile(path.join(root, name)),
  }));
  if (shellIntegrationDigest(await Promise.all(read)) !== digest)
    throw new Error('Shell-integration generation digest mismatch');
  return root;
}

async function entriesOf(directory: string): Promise<string[]> {
  await assertRealDirectory(directory);
  return await readdir(directory);
}
