/** Finds the browser for a debug launch. One that a configuration names is never used. */
import path from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { type Environment, environmentValue } from '../../../platform/process/environment.ts';
import { type BrowserDebugTarget, isBrowserDebugTarget } from '../launch/browser-launch.ts';
import { throwIfCancelled } from '../../../language-services/packages/developer-tools.ts';
import {
  executableFingerprint,
  executableIdentity,
  probeOutput,
  resolveExecutableIdentity,
  sameExecutable,
} from './executables.ts';
import type { ProbePorts } from './external-adapter.ts';
import { MAX_BROWSER_CANDIDATES, MAX_PROBE_OUTPUT_CHARS } from './limits.ts';

export interface BrowserCandidate {
  readonly target: BrowserDebugTarget;
  /** An absolute path, or a name on the search path. */
  readonly command: string;
}

/**
 * A browser whose file was found, whose version could be read, and which was still the same file
 * after the probe.
 */
export interface VerifiedBrowserTarget {
  readonly target: BrowserDebugTarget;
  readonly executablePath: string;
  readonly version: string;
  readonly identity: string;
}

interface ProductInfo {
  readonly productName: string;
  readonly productVersion: string;
}

/**
 * When the version port is given, it replaces both ways of probing, on any platform.
 */
export interface BrowserProbePorts extends ProbePorts {
  readonly browserVersionInfo?: (executablePath: string, signal?: AbortSignal) => Promise<ProductInfo | null>;
}

/**
 * What the availability decision rests on, gathered beforehand by the caller, so that the decision
 * itself touches neither disk nor process.
 */
export interface BrowserDebugFacts {
  readonly platform: NodeJS.Platform;
  readonly adapterVerified: boolean;
  readonly declaredTargets: readonly string[];
  readonly installedTargets: readonly string[];
}

export type BrowserRefusal =
  | 'target-not-declared'
  | 'platform-unsupported'
  | 'adapter-unverified'
  | 'browser-not-installed';

export type BrowserDebugAvailability =
  | { readonly state: 'available'; readonly target: BrowserDebugTarget }
  | { readonly state: 'unsupported'; readonly reason: BrowserRefusal };

const SUPPORTED_PLATFORMS: ReadonlySet<NodeJS.Platform> = new Set(['win32', 'darwin', 'linux']);
/**
 * These are pieces of regular expressions. The group for Chrome doesn't capture, so that the
 * version stays the first captured group.
 */
const PRODUCT_NAMES = { chrome: '(?:Google Chrome|Chromium)', msedge: 'Microsoft Edge' };
const WINDOWS_BASES = ['LOCALAPPDATA', 'ProgramFiles', 'ProgramW6432', 'ProgramFiles(x86)'];

/** The path travels in a variable, where nothing in it can become script. */
const PROBED_FILE_VARIABLE = 'VORN_BROWSER_PROBE_FILE';
const PRODUCT_INFO_SCRIPT =
  `$info = [Diagnostics.FileVersionInfo]::GetVersionInfo($env:${PROBED_FILE_VARIABLE}); ` +
  '@{ productName = $info.ProductName; productVersion = $info.ProductVersion } | ConvertTo-Json -Compress';

function commandsOf(platform: NodeJS.Platform, env: Environment): Record<BrowserDebugTarget, string[]> {
  if (platform === 'win32') {
    // Variables that are unset or empty drop out. Two of them may name the same folder, and the
    // repeated paths are removed later.
    const bases = WINDOWS_BASES.flatMap((name) => environmentValue(env, name, platform) || []);
    // Windows path rules are used explicitly, so the result depends on the platform passed in and
    // not on the one running.
    const below = (...segments: string[]): string[] => bases.map((base) => path.win32.join(base, ...segments));
    return {
      chrome: ['chrome', ...below('Google', 'Chrome', 'Application', 'chrome.exe')],
      msedge: ['msedge', ...below('Microsoft', 'Edge', 'Application', 'msedge.exe')],
    };
  }
  if (platform === 'darwin') {
    return {
      chrome: ['google-chrome', '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
      msedge: ['microsoft-edge', '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge'],
    };
  }
  if (platform !== 'linux') return { chrome: [], msedge: [] };
  return {
    chrome: ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser'],
    msedge: ['microsoft-edge', 'microsoft-edge-stable'],
  };
}

/**
 * Lists what to try, in order of preference: a bare name comes before the full paths, and Chrome
 * before Edge. If the limit cuts the list, Edge's last candidates go first.
 */
export function browserExecutableCandidates(platform: NodeJS.Platform, env: Environment): BrowserCandidate[] {
  const commands = commandsOf(platform, env);
  // Windows ignores case in file names, so there two spellings of one path count as one candidate.
  // Grouping keeps the first spelling and its place.
  const comparable = (command: string): string => (platform === 'win32' ? command.toLowerCase() : command);
  return (['chrome', 'msedge'] as const)
    .flatMap((target) =>
      [...Map.groupBy(commands[target], comparable).values()].map(([first]) => ({ target, command: first! })),
    )
    .slice(0, MAX_BROWSER_CANDIDATES);
}

export function browserVersion(target: BrowserDebugTarget, output: string): string | null {
  // Needs the product's name directly before a version of four parts: "Google Chrome
  // 126.0.6478.127" gives "126.0.6478.127", while a version of three parts gives null.
  const pattern = new RegExp(String.raw`${PRODUCT_NAMES[target]}\s+(\d+\.\d+\.\d+\.\d+)`, 'i');
  const version = pattern.exec(output.slice(0, MAX_PROBE_OUTPUT_CHARS))?.[1];
  return version !== undefined && Number.parseInt(version, 10) >= 1 ? version : null;
}

export function browserVersionFromProductInfo(
  target: BrowserDebugTarget,
  productName: string,
  productVersion: string,
): string | null {
  // The whole name has to match, so "Google Chrome Beta" is refused. The name and version are then
  // joined into the form that the check of printed output reads.
  const isNamed = new RegExp(`^${PRODUCT_NAMES[target]}$`, 'i').test(productName.trim());
  return isNamed ? browserVersion(target, `${productName.trim()} ${productVersion.trim()}`) : null;
}

export async function probedBrowserVersion(
  target: BrowserDebugTarget,
  executablePath: string,
  ports: BrowserProbePorts,
  platform: NodeJS.Platform,
  env: Environment,
  signal?: AbortSignal,
): Promise<string | null> {
  // Away from Windows, and without a port of its own, the browser is run and its printed output
  // searched.
  if (!ports.browserVersionInfo && platform !== 'win32') {
    const output = await probeOutput(ports.exec, executablePath, ['--version'], env, signal);
    return output && browserVersion(target, output.whole);
  }
  // The `??` looks at the promise, not at its result: PowerShell is asked when there is no port,
  // but a port that fails or answers null ends in null without that second try.
  const info = await (ports.browserVersionInfo?.(executablePath, signal).catch(() => null) ??
    windowsProductInfo(executablePath, ports, env, signal));
  return info && browserVersionFromProductInfo(target, info.productName, info.productVersion);
}

/** On Windows a browser opens a window when it is asked for its version, so its file is asked. */
async function windowsProductInfo(
  file: string,
  { exec }: ProbePorts,
  env: Environment,
  signal: AbortSignal | undefined,
): Promise<ProductInfo | null> {
  const root = environmentValue(env, 'SystemRoot', 'win32');
  // PowerShell is taken from the system folder and not from the search path. Without that file
  // there is no version, and so no verified browser.
  const shell = root && executableIdentity(path.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'));
  if (!shell) return null;
  // PowerShell expects an encoded command as Base64 of UTF-16LE text. This form also spares the
  // script's quotes and dollar signs from command line quoting.
  const script = Buffer.from(PRODUCT_INFO_SCRIPT, 'utf16le').toString('base64');
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', script];
  const output = await probeOutput(exec, shell.path, args, { ...env, [PROBED_FILE_VARIABLE]: file }, signal);
  // Text that isn't JSON makes the parse throw; `Promise.try` turns that into a rejection, which
  // becomes null and fails the checks below.
  const info = await Promise.try((): unknown => JSON.parse(output?.stdout ?? '')).catch(() => null);
  const { productName, productVersion } = isPlainRecord(info) ? info : {};
  return typeof productName === 'string' && typeof productVersion === 'string' ? { productName, productVersion } : null;
}

/** At most one for each target. */
export async function verifiedBrowserTargets(
  candidates: readonly BrowserCandidate[],
  ports: BrowserProbePorts,
  platform: NodeJS.Platform,
  signal?: AbortSignal,
): Promise<VerifiedBrowserTarget[]> {
  const env = ports.env?.() ?? process.env;
  const verified: VerifiedBrowserTarget[] = [];
  const tried = new Set<string>();
  for (const { target, command } of candidates.slice(0, MAX_BROWSER_CANDIDATES)) {
    throwIfCancelled(signal);
    // Once a target has a verified browser, its remaining candidates are skipped without a probe.
    if (!isBrowserDebugTarget(target) || verified.some((each) => each.target === target)) continue;
    const found = resolveExecutableIdentity(command, env, platform);
    // Several names can lead to one file, as when "google-chrome" links to the same program as
    // "google-chrome-stable". The real path is remembered before the probe, so a file that failed
    // isn't probed again for that target.
    if (!found || tried.has(`${target}:${found.realPath}`)) continue;
    tried.add(`${target}:${found.realPath}`);
    const version = await probedBrowserVersion(target, found.path, ports, platform, env, signal);
    // Cancellation may have come during the probe. Checking again here makes the call throw
    // instead of reading a cut-off probe as a missing browser.
    throwIfCancelled(signal);
    // The file's identity is read again after the probe. If the file was replaced meanwhile, the
    // version may belong to another program, so the candidate is dropped.
    if (version === null || !sameExecutable(found, executableIdentity(found.path))) continue;
    verified.push({ target, executablePath: found.path, version, identity: executableFingerprint(found) });
  }
  return verified;
}

/**
 * The checks run in a fixed order and the first that fails gives the reason: on an unsupported
 * platform with an unverified adapter, the answer is "platform-unsupported". An unknown target and
 * a known but undeclared one share the same reason.
 */
export function browserDebugAvailability(target: unknown, facts: BrowserDebugFacts): BrowserDebugAvailability {
  const refused = (reason: BrowserRefusal): BrowserDebugAvailability => ({ state: 'unsupported', reason });
  if (!isBrowserDebugTarget(target)) return refused('target-not-declared');
  if (!SUPPORTED_PLATFORMS.has(facts.platform)) return refused('platform-unsupported');
  if (!facts.adapterVerified) return refused('adapter-unverified');
  if (!facts.declaredTargets.includes(target)) return refused('target-not-declared');
  return facts.installedTargets.includes(target) ? { state: 'available', target } : refused('browser-not-installed');
}
