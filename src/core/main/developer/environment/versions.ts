/*
 * Finds out an executable's version by running it, and decides whether that version is supported.
 * A probe runs the language's arguments and takes the first group of its pattern as text, which
 * the parsers turn into three numbers for comparison. Text that does not parse becomes null, and
 * null fails the support check. Folder names take a more lenient way, since sorting has to place
 * odd names as well.
 */
import {
  type EnvironmentLanguage,
  isRunToolchainLanguage,
  type RunToolchainLanguage,
} from '#contracts/shared/developer/environment.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import type { ProbeFailure } from './contract.ts';
import { MAX_VERSION_OUTPUT_CHARS, VERSION_PROBE_TIMEOUT_MS } from './limits.ts';

export interface NumericVersion {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
}

export interface VersionProbe {
  readonly args: readonly string[];
  /** Its first group is the bare version. */
  readonly pattern: RegExp;
}

/**
 * The minimum is included and the maximum is not: Python 3.7 passes, 4.0 does not. Each bound
 * needs a dot, because a bare "4" would parse to null and rule out every version.
 */
export const DEVELOPER_RUNTIME_COMPATIBILITY = {
  python: [{ minimum: '3.7', maximumExclusive: '4.0' }],
  node: [{ minimum: '14.0', maximumExclusive: '100.0' }],
  go: [{ minimum: '1.19', maximumExclusive: '2.0' }],
};
/**
 * No upper bound. These go through the toolchain parser, which accepts a single number.
 */
export const RUN_TOOLCHAIN_MINIMUM_VERSIONS = { dotnet: '6', java: '8', php: '7.4' };

/**
 * At most nine digits a part keeps the numbers well within safe integers. The patch may be absent:
 * "go version go1.21 linux/amd64" gives 1.21.
 */
const GO_VERSION_PATTERN = /\bgo(\d{1,9}(?:\.\d{1,9}){1,2})/;
const NODE_VERSION_PATTERN = /^v(\d{1,9}(?:\.\d{1,9}){2})/m;
const PYTHON_VERSION_PATTERN = /^Python (\d{1,9}(?:\.\d{1,9}){1,2})/m;

const RUN_TOOLCHAIN_VERSION_PROBES: Readonly<Record<RunToolchainLanguage, VersionProbe>> = {
  dotnet: { args: ['--version'], pattern: /^(\d{1,9}(?:\.\d{1,9}){2})/m },
  java: { args: ['-version'], pattern: /\bversion "(\d{1,9}(?:\.\d{1,9}){0,2})/ },
  php: { args: ['--version'], pattern: /^PHP (\d{1,9}(?:\.\d{1,9}){2})/m },
};

export const VERSION_PATTERNS: Readonly<Record<EnvironmentLanguage, VersionProbe>> = {
  python: { args: ['--version'], pattern: PYTHON_VERSION_PATTERN },
  node: { args: ['--version'], pattern: NODE_VERSION_PATTERN },
  go: { args: ['version'], pattern: GO_VERSION_PATTERN },
  ...RUN_TOOLCHAIN_VERSION_PROBES,
};

/**
 * Reports failure as a value and does not throw, so a caller that must notice cancellation checks
 * its own signal.
 */
export async function probeExecutableVersion(
  exec: ExecuteProcess,
  executablePath: string,
  args: readonly string[],
  pattern: RegExp,
  options: { readonly timeoutMs?: number | undefined; readonly signal?: AbortSignal | undefined } = {},
): Promise<{ readonly version: string | null; readonly failure: ProbeFailure | null }> {
  const { timeoutMs = VERSION_PROBE_TIMEOUT_MS, signal } = options;
  try {
    const { code, stdout, stderr } = await exec(executablePath, args, { timeoutMs, ...(signal && { signal }) });
    // A timeout is recognised by the words in stderr, so it depends on how the process runner
    // phrases it.
    if (code !== 0) return { version: null, failure: /timed out/i.test(stderr) ? 'probe-timeout' : 'probe-failed' };
    // Both streams are searched, since java -version writes to stderr. The cut bounds the text
    // that the pattern has to scan.
    const match = pattern.exec(`${stdout}\n${stderr}`.slice(0, MAX_VERSION_OUTPUT_CHARS));
    return { version: match?.[1] ?? null, failure: match ? null : 'probe-failed' };
  } catch {
    return { version: null, failure: 'probe-failed' };
  }
}

/** Two or three numbers, and nothing else. */
export function parseNumericVersion(text: string): NumericVersion | null {
  return text.includes('.') ? parseNumbers(text) : null;
}

/** One to three numbers. Java's old "1.8.0" is its version 8. */
export function parseToolchainVersion(language: RunToolchainLanguage, text: string): NumericVersion | null {
  const version = parseNumbers(text);
  // "1.8.0" becomes 8.0.0, while "17" stays 17.0.0.
  return language === 'java' && version?.major === 1
    ? { major: version.minor, minor: version.patch, patch: 0 }
    : version;
}

export function isSupportedDeveloperRuntimeVersion(language: EnvironmentLanguage, text: string | null): boolean {
  if (text === null) return false;
  if (isRunToolchainLanguage(language)) {
    const minimum = parseToolchainVersion(language, RUN_TOOLCHAIN_MINIMUM_VERSIONS[language]);
    // The minimum is read by the same parser, so Java "1.7.0" compares as 7 against 8 and fails.
    return compare(parseToolchainVersion(language, text), minimum) >= 0;
  }
  const version = parseNumericVersion(text);
  return DEVELOPER_RUNTIME_COMPATIBILITY[language].some(
    ({ minimum, maximumExclusive }) =>
      compare(version, parseNumericVersion(minimum)) >= 0 &&
      compare(version, parseNumericVersion(maximumExclusive)) < 0,
  );
}

/** Orders folders that are named after versions, the newest first. */
export function compareVersionsDesc(left: string, right: string): number {
  // Never fails: a part without leading digits counts as 0, so "v20.11.1" reads as 20.11.1 and
  // "current" as 0.0.0.
  const read = (name: string): NumericVersion => {
    const parts = name.replace(/^v/, '').split('.');
    const [major = 0, minor = 0, patch = 0] = parts.map((part) => Number(/^\d+/.exec(part)?.[0] ?? 0));
    return { major, minor, patch };
  };
  // Numbers decide first, which puts v10 before v9. Equal ones fall back to the text, so "1.20.0"
  // comes before "1.20" whatever the input order.
  return compare(read(right), read(left)) || Number(right > left) - Number(right < left);
}

function parseNumbers(text: string): NumericVersion | null {
  // Anchored at both ends, so a suffix as in "3.13.0rc1" gives null and is not cut off.
  if (!/^\d+(?:\.\d+){0,2}$/.test(text)) return null;
  const [major = 0, minor = 0, patch = 0] = text.split('.').map(Number);
  return [major, minor, patch].every(Number.isSafeInteger) ? { major, minor, patch } : null;
}

/** Not a number, which fails every comparison, when one is missing. */
function compare(left: NumericVersion | null, right: NumericVersion | null): number {
  if (!left || !right) return Number.NaN;
  // A later part counts only when the earlier ones are equal, because a difference of 0 falls
  // through.
  return left.major - right.major || left.minor - right.minor || left.patch - right.patch;
}
