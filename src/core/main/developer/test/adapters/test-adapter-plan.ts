/** What the host reads of the project around a test file. Nothing here runs a file. */
import { statSync } from 'node:fs';
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { TestDocument, TestProjectFacts } from '#contracts/shared/developer/test/requests.ts';
import { fileError } from '../../../filesystem/file-errors.ts';
import { openAuthorizedReadFile } from '../../../filesystem/reads/authorized-open.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import type { Authorize } from '../../../filesystem/reads/read-control.ts';
import { digestOf } from '../../run/project-file.ts';
import type { ProjectAccess } from '../contract.ts';
import { MAX_TEST_DOCUMENT_BYTES, MAX_TEST_PACKAGE_MANIFEST_BYTES } from '../limits.ts';

type Manifest = Readonly<Record<string, unknown>>;

const RUNNER_PACKAGES = { vitest: 'vitest', jest: 'jest', playwright: '@playwright/test' } as const;

/** The files with a runner's settings, those of the first name before those of the next. */
const SETTINGS = {
  vitest: ['vitest.config', 'vite.config'],
  jest: ['jest.config'],
  playwright: ['playwright.config'],
} as const;
const SETTINGS_FORMATS = ['ts', 'mts', 'cts', 'js', 'mjs', 'cjs', 'json'];

export function strictText(bytes: Uint8Array): string {
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
}

export function authorizerOf(ports: ProjectAccess, root: string): Authorize {
  return (target) => ports.authorizeWithin(target, root);
}

/** The canonical path of a regular file of the project, or null. */
export function projectFile(authorize: Authorize, ...segments: string[]): string | null {
  try {
    const canonical = authorize(path.join(...segments));
    return statSync(canonical).isFile() ? canonical : null;
  } catch {
    return null;
  }
}

/** From the file's own directory up to the root, which is the empty text. */
export function packageDirectories(file: string): string[] {
  const segments = file.split('/');
  return segments.map((_, dropped) => segments.slice(0, -1 - dropped).join('/'));
}

/** The nearest directory above a file that holds one of these files. */
export function nearestWith(authorize: Authorize, root: string, file: string, ...names: string[]): string | null {
  const holdsOne = (directory: string) => names.some((name) => projectFile(authorize, root, directory, name) !== null);
  return packageDirectories(file).find(holdsOne) ?? null;
}

export function goModule(ports: ProjectAccess, root: string, file: string): string | null {
  return nearestWith(authorizerOf(ports, root), root, file, 'go.mod');
}

export async function manifest(ports: ProjectAccess, root: string, directory: string): Promise<Manifest | null> {
  try {
    const file = path.join(root, directory, 'package.json');
    const { bytes } = await readAuthorizedFileBounded(file, authorizerOf(ports, root), MAX_TEST_PACKAGE_MANIFEST_BYTES);
    const value: unknown = JSON.parse(strictText(bytes));
    return isPlainRecord(value) ? value : null;
  } catch {
    return null;
  }
}

export function declaredVersion(of: Manifest, packageName: string): string | null {
  for (const table of [of['devDependencies'], of['dependencies'], of['optionalDependencies']]) {
    const version = isPlainRecord(table) ? table[packageName] : undefined;
    if (typeof version === 'string' && version.length >= 1 && version.length <= 128) return version;
  }
  return null;
}

export function declares(of: Manifest, packageName: string): boolean {
  return declaredVersion(of, packageName) !== null;
}

/**
 * Where a file's tests run: in the package that declares the runner, or in a part of it with settings of its own. The
 * packages of a large project often take their runner from its root.
 */
export async function runnerDirectory(
  ports: ProjectAccess,
  root: string,
  file: string,
  runner: keyof typeof SETTINGS,
): Promise<string | null> {
  const declaring = await declaringPackage(ports, root, file, RUNNER_PACKAGES[runner]);
  if (declaring === null) return null;
  const [settings = declaring] = SETTINGS[runner].flatMap((name) => {
    const files = SETTINGS_FORMATS.map((format) => `${name}.${format}`);
    return nearestWith(authorizerOf(ports, root), root, file, ...files) ?? [];
  });
  // Both lie above the file, so the longer path is the inner one.
  return settings.length > declaring.length ? settings : declaring;
}

/** The nearest directory whose manifest declares the package. */
async function declaringPackage(
  ports: ProjectAccess,
  root: string,
  file: string,
  packageName: string,
): Promise<string | null> {
  for (const directory of packageDirectories(file)) {
    const found = await manifest(ports, root, directory);
    if (found && declares(found, packageName)) return directory;
  }
  return null;
}

export async function testProjectFacts(ports: ProjectAccess, root: string, file: string): Promise<TestProjectFacts> {
  const none = { vitestDeclared: false, jestDeclared: false };
  if (/\.(?:java|kt)$/.test(file)) {
    const isMaven = projectFile(authorizerOf(ports, root), root, 'pom.xml') !== null;
    return { ...none, javaRunner: isMaven ? 'junit-maven' : 'junit-gradle' };
  }
  for (const directory of packageDirectories(file)) {
    const found = await manifest(ports, root, directory);
    const facts = found && {
      vitestDeclared: declares(found, RUNNER_PACKAGES.vitest),
      jestDeclared: declares(found, RUNNER_PACKAGES.jest),
      playwrightDeclared: declares(found, RUNNER_PACKAGES.playwright),
    };
    if (facts && Object.values(facts).includes(true)) return facts;
  }
  return none;
}

/** For one walk: a plain entry of a canonical directory needs no look at the disk to be authorized, once. */
export function walkAuthorizer(root: string, authorize: Authorize) {
  const directories = new Map([[root, authorize(root)]]);
  const proofs = new Map(directories);
  return {
    /** Never for a link. */
    entry(directory: string, name: string, isDirectory: boolean): string {
      const joined = path.join(directory, name);
      const parent = directories.get(directory);
      if (parent === undefined || /^\.\.?$|[/\\]/.test(name)) return joined;
      proofs.set(joined, path.join(parent, name));
      if (isDirectory) directories.set(joined, path.join(parent, name));
      return joined;
    },
    authorize(target: string): string {
      const proof = proofs.get(target);
      proofs.delete(target);
      return proof ?? authorize(target);
    },
  };
}

export async function readTestDocument(root: string, file: string, authorize: Authorize): Promise<TestDocument> {
  const { bytes } = await readAuthorizedFileBounded(path.join(root, file), authorize, MAX_TEST_DOCUMENT_BYTES);
  return { source: strictText(bytes), revision: `disk:${digestOf(bytes)}` };
}

/** Only a disk revision can be compared; with any other the file must just be there. */
export async function assertTestDocumentCurrent(
  root: string,
  file: string,
  authorize: Authorize,
  revision?: string,
): Promise<void> {
  if (revision?.startsWith('disk:') && (await readTestDocument(root, file, authorize)).revision !== revision) {
    throw fileError('test_document_stale', 'test source stale');
  }
  const { handle } = await openAuthorizedReadFile(path.join(root, file), authorize);
  await handle.close();
}
