/** Builds delve from its pinned source, without the network and without the person's Go settings. */
import { createHash } from 'node:crypto';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import type { Environment } from '../../../platform/process/environment.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import {
  developerToolError,
  type GoBuildRecipe,
  throwIfCancelled,
} from '../../../language-services/packages/developer-tools.ts';
import { DELVE_BUILD_TIMEOUT_MS, MAX_MODULE_SEARCH_DIRECTORIES, STAGE_PROBE_TIMEOUT_MS } from './limits.ts';
import { buildStage, exists, markerWith, writeMarker } from './stage.ts';

export interface DelveBuildOptions {
  readonly sourceRoot: string;
  /**
   * Taken as given, not computed here: it goes into the build's folder name and marker, so it must
   * change whenever the source does.
   */
  readonly sourceDigest: string;
  readonly toolVersion: string;
  readonly recipe: GoBuildRecipe;
  readonly go: { readonly executablePath: string };
  readonly stagingRoot: string;
  readonly exec: ExecuteProcess;
  readonly platform?: NodeJS.Platform | undefined;
  readonly arch?: string | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly probeTimeoutMs?: number;
}

const CANCELLED = 'Delve build was cancelled';
/**
 * Node's names on the left, Go's on the right. A platform or processor without an entry is refused
 * by `goBuildEnvironment`.
 */
const GO_SYSTEMS: Readonly<Record<string, string>> = { win32: 'windows', linux: 'linux', darwin: 'darwin' };
const GO_PROCESSORS: Readonly<Record<string, string>> = { x64: 'amd64', arm64: 'arm64' };
/**
 * Go's own folders, placed inside the staging folder. The names are used twice, to set the
 * variables and to delete the folders after the build.
 */
const CACHES = { GOPATH: 'go-path', GOCACHE: 'go-cache', GOMODCACHE: 'go-mod-cache' };

const failed = (message: string, cause?: unknown): Error =>
  developerToolError('VORN_DEVTOOL_INSTALL_FAILED', message, cause);

/**
 * Returns the finished binary at once if a matching build exists, and otherwise builds, probes and
 * marks a new one. Everything that shapes the build is in its folder's name, so a change of
 * source, target or recipe leads to another folder.
 */
export async function ensureDelveBinary(options: DelveBuildOptions): Promise<{ readonly binaryPath: string }> {
  const { sourceDigest, toolVersion, recipe, platform = process.platform, arch = process.arch, signal } = options;
  const { packagePath, binaryName, vendorManifest } = recipe;
  const target = `${platform}-${arch}`;
  // This record is both hashed for the folder's name and stored as the marker. `JSON.stringify`
  // follows the order of the keys, so reordering them would change the hash and cause a rebuild.
  const expected = { tool: 'delve', toolVersion, sourceDigest, target, packagePath, binaryName, vendorManifest };
  const inputs = createHash('sha256').update(JSON.stringify(expected)).digest('hex').slice(0, 24);
  const destination = path.join(options.stagingRoot, 'delve', toolVersion, inputs);
  const fileName = platform === 'win32' ? `${binaryName}.exe` : binaryName;
  const isExpectedBuild = async (candidate: string): Promise<boolean> =>
    (await markerWith(candidate, expected)) !== null && (await exists(path.join(candidate, fileName)));

  throwIfCancelled(signal, CANCELLED);
  if (!(await isExpectedBuild(destination))) {
    await buildStage({ destination, isValid: isExpectedBuild }, 'Delve build failed', async (staging) => {
      // Comes first because it throws for an unsupported target, before any time goes into
      // searching the source.
      const env = goBuildEnvironment(options, staging);
      const { moduleDir, buildTarget } = await locateVendoredModule(options.sourceRoot, recipe);
      const binary = path.join(staging, fileName);
      // `-trimpath` keeps the paths of this machine's folders out of the binary.
      const args = ['build', '-trimpath', '-o', binary, buildTarget];
      const control = { cwd: moduleDir, env, timeoutMs: DELVE_BUILD_TIMEOUT_MS, ...(signal && { signal }) };
      const { code, stderr } = await options.exec(options.go.executablePath, args, control);
      // A cancelled compiler may also end with a code other than zero, so this check must come
      // before the next one.
      throwIfCancelled(signal, CANCELLED);
      if (code !== 0) throw failed('Delve build failed', new Error(stderr));
      await probeDelveBinary(options, binary);
      // The caches lie in the staging folder and would otherwise stay beside the binary, though
      // nothing needs them after the build.
      for (const cache of Object.values(CACHES)) await rm(path.join(staging, cache), { recursive: true, force: true });
      // The marker is written last, so a folder that has one holds a binary that passed its probe.
      await writeMarker(staging, expected);
    });
  }
  return { binaryPath: path.join(destination, fileName) };
}

/**
 * Starts from the process's environment without its Go settings, then adds fixed ones. `GOPROXY`
 * and `GOTOOLCHAIN` stop downloads of modules and of another toolchain, `GOENV` and `GOWORK` shut
 * out the person's settings file and workspace, and `-mod=vendor` takes dependencies from the
 * source's own vendor folder.
 */
export function goBuildEnvironment(
  { go, platform = process.platform, arch = process.arch }: Pick<DelveBuildOptions, 'go' | 'platform' | 'arch'>,
  staging: string,
): Environment {
  const GOOS = GO_SYSTEMS[platform];
  const GOARCH = GO_PROCESSORS[arch];
  if (!GOOS || !GOARCH) {
    throw developerToolError('VORN_DEVTOOL_RUNTIME_INCOMPATIBLE', 'Bundled Go cannot build delve for this target');
  }
  // For `/x/go/bin/go` this is `/x/go/bin`, and `GOROOT` below becomes `/x/go`. Nothing else is on
  // the path, so the build can't pick up another Go.
  const PATH = path.dirname(go.executablePath);
  // Later entries win. The filter ignores case because Windows may spell the variable `Path`,
  // which would otherwise stand beside the `PATH` set here. It drops every name that begins with
  // `GO` or `CGO`.
  return {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^(?:C?GO|PATH$)/i.test(name))),
    ...Object.fromEntries(Object.entries(CACHES).map(([name, folder]) => [name, path.join(staging, folder)])),
    PATH,
    GOROOT: path.dirname(PATH),
    GOPROXY: 'off',
    GOSUMDB: 'off',
    GOFLAGS: '-mod=vendor -buildvcs=false',
    GO111MODULE: 'on',
    GOTOOLCHAIN: 'local',
    GOENV: 'off',
    GOWORK: 'off',
    GOOS,
    GOARCH,
    CGO_ENABLED: '0',
  };
}

/**
 * Turns the catalogue's full package path into one relative to the module, which is the working
 * folder of the build. With module `example.com/a` and package `example.com/a/cmd/b`, the target
 * is `./cmd/b`; if the two are equal, it is `.`.
 */
async function locateVendoredModule(
  sourceRoot: string,
  { vendorManifest, packagePath }: GoBuildRecipe,
): Promise<{ readonly moduleDir: string; readonly buildTarget: string }> {
  const moduleDir = await locateModuleDir(sourceRoot);
  if (!(await stat(path.join(moduleDir, vendorManifest)).catch(() => null))?.isFile()) {
    throw failed('Pinned delve build input does not contain vendor/modules.txt');
  }
  const module = /^module\s+"?([^\s"]+)/m.exec(await readFile(path.join(moduleDir, 'go.mod'), 'utf8'))?.[1];
  // The slash added to both sides makes the comparison stop at whole segments: `example.com/ab`
  // isn't inside `example.com/a`, while an equal path is accepted.
  if (module === undefined || !`${packagePath}/`.startsWith(`${module}/`)) {
    throw failed('Cataloged delve package path is outside the source module');
  }
  return { moduleDir, buildTarget: `.${packagePath.slice(module.length)}` };
}

/** The shallowest module wins. */
async function locateModuleDir(sourceRoot: string): Promise<string> {
  const queue = [sourceRoot];
  // The iterator reads the array as it grows, so folders pushed below are visited later in the
  // same loop, level by level. `take` limits how many folders are read in all.
  for (const folder of queue.values().take(MAX_MODULE_SEARCH_DIRECTORIES)) {
    const entries = await readdir(folder, { withFileTypes: true });
    if (entries.some(({ name }) => name === 'go.mod')) return folder;
    // Links aren't directories here, so the search can't leave the source through one or go round
    // in a circle.
    queue.push(...entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(folder, name)));
  }
  // Reached when the folders run out and also when the limit does.
  throw failed('Pinned delve source does not contain one go.mod');
}

async function probeDelveBinary(options: DelveBuildOptions, candidate: string): Promise<void> {
  const { exec, toolVersion, signal, probeTimeoutMs = STAGE_PROBE_TIMEOUT_MS } = options;
  const { code, stdout } = await exec(candidate, ['version'], { timeoutMs: probeTimeoutMs, ...(signal && { signal }) });
  throwIfCancelled(signal, CANCELLED);
  if (code !== 0) throw failed('Built delve binary failed its probe');
  // The version may stand anywhere in the output, because `version` prints more than the number.
  if (!stdout.includes(toolVersion)) {
    throw developerToolError(
      'VORN_DEVTOOL_DIGEST_MISMATCH',
      'Built delve reports a different version than the catalog pin',
    );
  }
}
