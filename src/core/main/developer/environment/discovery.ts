/** Asks the listed executables for their versions. What came with the project is run only once it is selected. */
import {
  ENVIRONMENT_LANGUAGE_NAMES as LANGUAGE_NAMES,
  type EnvironmentLanguage,
  isRunToolchainLanguage,
  MAX_ENVIRONMENT_LABEL_CHARS,
  type RunToolchainLanguage,
} from '#contracts/shared/developer/environment.ts';
import { isInsideFsPath, pathForPlatform } from '../../platform/paths/comparable-path.ts';
import type { ExecuteProcess } from '../../platform/process/process-execution.ts';
import {
  listGoCandidates,
  type ListingOptions,
  listNodeCandidates,
  listPythonCandidates,
  listRunToolchainCandidates,
} from './candidates.ts';
import type { DiscoveryFact, ListedCandidate, ProbeFacts } from './contract.ts';
import { MAX_VERSION_FILE_BYTES } from './limits.ts';
import { executableName } from './locations.ts';
import { realEnvironmentProbeFs } from './probe-fs.ts';
import { probeExecutableVersion, VERSION_PATTERNS } from './versions.ts';

export interface DiscoveryOptions extends ListingOptions {
  readonly exec: ExecuteProcess;
  readonly signal?: AbortSignal | undefined;
  readonly probeTimeoutMs?: number | undefined;
}

/**
 * Accepts both spellings that occur in a `pyvenv.cfg`: `version = 3.12.1` and `version_info =
 * 3.12.1.final.0` both give 3.12.1. Only blanks and tabs may stand around the sign, so a match
 * cannot run on into the next line.
 */
const CLAIMED_VERSION = /^version(?:_info)?[ \t]*=[ \t]*(\d{1,9}(?:\.\d{1,9}){1,2})/m;
/**
 * One to three numbers, so `JAVA_VERSION="17"` gives 17 and `"1.8.0_392"` gives 1.8.0.
 */
const JAVA_RELEASE = /^JAVA_VERSION="(\d{1,9}(?:\.\d{1,9}){0,2})/m;

async function probe(
  language: EnvironmentLanguage,
  { executablePath, realPath }: ListedCandidate,
  options: DiscoveryOptions,
): Promise<ProbeFacts> {
  const { workspaceRoot, platform = process.platform, fs = realEnvironmentProbeFs, signal } = options;
  const path = pathForPlatform(platform);
  // Both paths are tested: a link in the project may lead out of it, and a link outside may lead
  // into it. Either way the project had a say in what would run.
  const cameWithProject = [executablePath, realPath].some((place) => isInsideFsPath(place, workspaceRoot, platform));
  // The selection is stored as an identity, so it is compared with `realPath`. Comparing
  // `executablePath` would leave a selected program behind a link unprobed.
  if (cameWithProject && realPath !== options.explicitPath) {
    // From `/p/.venv/bin/python` the two steps up lead to `/p/.venv/pyvenv.cfg`. They start at the
    // path as found, since the resolved one may be the base interpreter.
    const file = path.join(executablePath, '..', '..', 'pyvenv.cfg');
    const claims = language === 'python' ? fs.readText?.(file, MAX_VERSION_FILE_BYTES) : null;
    // Languages other than Python have no such file to ask, so their version is null here. That is
    // no failure, hence the null `probeFailure`.
    return { version: CLAIMED_VERSION.exec(claims ?? '')?.[1] ?? null, probeFailure: null, unprobed: true };
  }
  // Starting a Java takes half a second of a processor. Whoever runs something with it asks it all the same.
  if (language === 'java') {
    // Here the resolved path is needed: `/usr/bin/java` may link to `/opt/jdk/bin/java`, and
    // `release` lies in `/opt/jdk`. If it is missing or names no version, the Java is started
    // after all.
    const release = fs.readText?.(path.join(realPath, '..', '..', 'release'), MAX_VERSION_FILE_BYTES);
    const told = JAVA_RELEASE.exec(release ?? '')?.[1];
    if (told !== undefined) return { version: told, probeFailure: null };
  }
  const { args, pattern } = VERSION_PATTERNS[language];
  const control = { timeoutMs: options.probeTimeoutMs, signal };
  const { version, failure } = await probeExecutableVersion(options.exec, executablePath, args, pattern, control);
  return { version, probeFailure: failure };
}

/**
 * One at a time, in the order listed. An abort ends the loop and returns what has been probed so
 * far, so a caller that aborts must not take the list as complete.
 */
async function probeInTurn<Candidate extends ListedCandidate>(
  language: EnvironmentLanguage,
  candidates: readonly Candidate[],
  options: DiscoveryOptions,
): Promise<(Candidate & ProbeFacts)[]> {
  const probed: (Candidate & ProbeFacts)[] = [];
  for (const candidate of candidates) {
    if (options.signal?.aborted) break;
    probed.push({ ...candidate, ...(await probe(language, candidate, options)) });
  }
  return probed;
}

export function discoverGoCandidates(options: DiscoveryOptions) {
  return probeInTurn('go', listGoCandidates(options), options);
}

/** Of "python3" and "python" in one folder that tell the same version, the first: version managers put a file for each. */
export async function discoverPythonCandidates(options: DiscoveryOptions) {
  const path = pathForPlatform(options.platform ?? process.platform);
  const candidates = await probeInTurn('python', listPythonCandidates(options), options);
  // Programs that told no version are never the same, so each failure stays visible. Folders are
  // compared as found, not resolved, so equal versions in two folders both stay.
  const isSame = (one: ListedCandidate & ProbeFacts, other: ListedCandidate & ProbeFacts): boolean =>
    one.version !== null &&
    one.version === other.version &&
    path.dirname(one.executablePath) === path.dirname(other.executablePath);
  // Keeps the earlier of two, and a selected `python` is listed before the `python3` from PATH, so
  // the selection is not the one dropped.
  return candidates.filter((candidate, index) => !candidates.slice(0, index).some((other) => isSame(other, candidate)));
}

export async function discoverNodeCandidates(options: DiscoveryOptions) {
  return { candidates: await probeInTurn('node', listNodeCandidates(options), options) };
}

/** These start slowly, so all are asked at once. */
export async function discoverRunToolchainCandidates(
  options: DiscoveryOptions & { readonly language: RunToolchainLanguage },
) {
  const { language, platform = process.platform, fs = realEnvironmentProbeFs } = options;
  const path = pathForPlatform(platform);
  // Looks beside the real program, because a link such as `/usr/bin/java` has neither `javac` nor
  // `sdk` next to it. An `sdk` folder counts only if it holds at least one folder.
  const capabilitiesOf = ({ realPath }: ListedCandidate): string[] => {
    const folder = path.dirname(realPath);
    if (language === 'java') return fs.isFile(path.join(folder, executableName('javac', platform))) ? ['jdk'] : [];
    return language === 'dotnet' && fs.listDirectories?.(path.join(folder, 'sdk')).length ? ['sdk'] : [];
  };
  const listed = listRunToolchainCandidates(options);
  // The last look at the signal before every probe starts together; later only the probes
  // themselves can heed it. The results keep the listed order, whichever program answers first.
  if (options.signal?.aborted) return [];
  return await Promise.all(
    listed.map(async (candidate) => ({
      ...candidate,
      ...(await probe(language, candidate, options)),
      capabilities: capabilitiesOf(candidate),
    })),
  );
}

export async function discoverLanguage(
  language: EnvironmentLanguage,
  options: DiscoveryOptions,
): Promise<DiscoveryFact[]> {
  // Picks the shared fields by name, so what only one language has, such as `venvDirectory` or
  // `manager`, reaches the result only through the label or the capabilities.
  const fact = (
    { source, executablePath, realPath, version, probeFailure, unprobed }: ListedCandidate & ProbeFacts,
    qualifier: string | null,
    capabilities: readonly string[] = [],
  ): DiscoveryFact => ({
    language,
    source,
    executablePath,
    realPath,
    version,
    probeFailure,
    ...(unprobed && { unprobed }),
    displayLabel: displayLabel(qualifier, language, version),
    capabilities,
  });
  if (isRunToolchainLanguage(language)) {
    const candidates = await discoverRunToolchainCandidates({ ...options, language });
    return candidates.map((each) => fact(each, null, each.capabilities));
  }
  if (language === 'python')
    return (await discoverPythonCandidates(options)).map((each) => fact(each, each.venvDirectory));
  if (language === 'go') return (await discoverGoCandidates(options)).map((each) => fact(each, null));
  const { candidates } = await discoverNodeCandidates(options);
  return candidates.map((each) => fact(each, each.manager, each.npmAvailable ? ['npm'] : []));
}

/** The qualifier is a folder's name, which may be of any length and hold any character. */
function displayLabel(qualifier: string | null, language: EnvironmentLanguage, version: string | null): string {
  const name = version === null ? LANGUAGE_NAMES[language] : `${LANGUAGE_NAMES[language]} ${version}`;
  if (qualifier === null) return name;
  // The start index is negative, so the end of a long qualifier is kept, where a path tells most.
  // With a limit of 80 and the name "Python 3.12.4", 13 + 3 - 80 is -67, leaving the last 67
  // characters. This needs a name at least four characters shorter than the limit. Control
  // characters become blanks first, so the label stays on one line.
  const shown = qualifier.replaceAll(/\p{Cc}/gu, ' ').slice(name.length + ' ()'.length - MAX_ENVIRONMENT_LABEL_CHARS);
  // The cut may split a surrogate pair. `toWellFormed` replaces the lone half by one character, so
  // the length stays within the limit.
  return `${name} (${shown.toWellFormed()})`;
}
