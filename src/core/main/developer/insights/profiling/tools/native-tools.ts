/*
 * Locates the native profilers' tools and checks that a file really is the tool it is taken for.
 * Locating only resolves paths and starts no profiler, while verification runs the candidate with
 * a harmless argument and reads what it prints. The async-profiler library cannot be run, so its
 * name and first bytes decide instead. Both ways go through the same path check and answer with a
 * real path or null.
 */
import { realpathSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';
import type { DeveloperProfilerSelections, ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import type { NativeProfilerTools } from '../../../workflow/profiling-ports.ts';
import { MAX_PROBE_TEXT_CHARS, TOOL_PROBE_TIMEOUT_MS } from '../limits.ts';

/** ELF, 64-bit Mach-O in both byte orders, and universal Mach-O. */
const LIBRARY_MAGIC = ['7f454c46', 'cffaedfe', 'feedfacf', 'cafebabe'];
/**
 * Used for a profiler without an entry in PROBES. The number may start any line, so a banner above
 * it does no harm.
 */
const VERSION_PROBE = { argument: '--version', prints: /^\s*\d+\.\d+/m };
const PROBES: { readonly [Profiler in ProfilerId]?: typeof VERSION_PROBE } = {
  perf: { argument: '--version', prints: /perf version/i },
  etw: { argument: '-help', prints: /Windows Performance Recorder|WPR/i },
};

/**
 * Null for an empty or relative path, a folder, and a file that is missing or cannot be reached.
 * Links are resolved, so callers get the target's path.
 */
function realFile(file: string | null | undefined): string | null {
  if (!file || !path.isAbsolute(file)) return null;
  try {
    const real = realpathSync.native(file);
    return statSync(real).isFile() ? real : null;
  } catch {
    return null;
  }
}

/** A chosen tool that is gone is not replaced by another one from the search path. */
export function nativeProfilerTools(
  selections: DeveloperProfilerSelections,
  resolveCommand: (command: string) => string | null,
): NativeProfilerTools {
  // Only null or undefined leads to the search path. The library has no such fallback and must be
  // selected.
  return {
    dotnetTraceExecutable: realFile(selections.dotnetTraceExecutable ?? resolveCommand('dotnet-trace')),
    perfExecutable: realFile(selections.perfExecutable ?? resolveCommand('perf')),
    wprExecutable: realFile(selections.wprExecutable ?? resolveCommand('wpr')),
    asyncProfilerLibrary: realFile(selections.asyncProfilerLibrary),
  };
}

async function isAsyncProfilerLibrary(file: string): Promise<boolean> {
  if (!/asyncprofiler.*\.(?:so|dylib)$/i.test(path.basename(file))) return false;
  await using handle = await open(file);
  // A file shorter than four bytes leaves zeros in the buffer, which match no entry.
  const { buffer } = await handle.read(Buffer.alloc(4), 0, 4, 0);
  return LIBRARY_MAGIC.includes(buffer.toString('hex'));
}

/** The real path of a file that is that profiler's tool, or null. A library is only looked at. */
export async function verifyNativeProfilerTool(
  profiler: ProfilerId,
  candidate: string,
  exec: ExecuteProcess,
): Promise<string | null> {
  const real = realFile(candidate);
  if (real === null) return null;
  // A library that cannot be opened or read counts as the wrong file instead of failing the call.
  if (profiler === 'async-profiler') return (await isAsyncProfilerLibrary(real).catch(() => false)) ? real : null;
  const { argument, prints } = PROBES[profiler] ?? VERSION_PROBE;
  const { code, stdout, stderr } = await exec(real, [argument], { timeoutMs: TOOL_PROBE_TIMEOUT_MS });
  // A tool may print to either stream. Each is cut on its own, so long output on one cannot push
  // out the other.
  const printed = [stdout, stderr].map((output) => output.slice(0, MAX_PROBE_TEXT_CHARS)).join('\n');
  return code === 0 && prints.test(printed) ? real : null;
}
