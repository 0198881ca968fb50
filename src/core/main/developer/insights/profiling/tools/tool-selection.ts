/** The person points at a profiler's tool. It is stored only once it has proved to be that tool. */
import type { ProfileActionAnswer, PySpySelectionAnswer } from '#contracts/shared/developer/profiling/answers.ts';
import type { DeveloperProfilerSelections, ProfilerId } from '#contracts/shared/developer/profiling/plans.ts';
import type { ExecuteProcess } from '../../../../platform/process/process-execution.ts';
import { profileRefusal, type VerifiedPySpy } from '../contract.ts';
import { verifyNativeProfilerTool } from './native-tools.ts';

/**
 * Names the setting under which a tool's path is stored.
 */
export type ProfilerToolKey = keyof DeveloperProfilerSelections;

/**
 * Each port may be absent, and selection is refused unless all three are there.
 */
export interface PySpySelectionPorts {
  readonly pickPySpyExecutable?: () => Promise<string | null>;
  readonly verifyPySpy?: (candidate: string) => Promise<VerifiedPySpy | null>;
  /**
   * The result is unknown because it is only awaited, so saving may be synchronous or return a
   * promise.
   */
  readonly persistPySpyExecutable?: (executablePath: string) => unknown;
}

export interface NativeToolSelectionPorts {
  readonly exec: ExecuteProcess;
  readonly pickProfilerTool: (profiler: ProfilerId) => Promise<string | null>;
  readonly persistProfilerTool: (key: ProfilerToolKey, realPath: string) => unknown;
}

/**
 * Maps a profiler to its setting. One that is not listed has no tool to choose, and selecting for
 * it is refused before any picker opens.
 */
const NATIVE_TOOL_KEYS: { readonly [Profiler in ProfilerId]?: ProfilerToolKey } = {
  'dotnet-trace': 'dotnetTraceExecutable',
  perf: 'perfExecutable',
  etw: 'wprExecutable',
  'async-profiler': 'asyncProfilerLibrary',
};

/**
 * Picks, verifies, then saves, and stops at the first step that fails with a refusal code of its
 * own. Nothing is saved before verification succeeds.
 */
export async function selectPySpyExecutable(ports: PySpySelectionPorts): Promise<PySpySelectionAnswer> {
  const { pickPySpyExecutable, verifyPySpy, persistPySpyExecutable } = ports;
  if (!pickPySpyExecutable || !verifyPySpy || !persistPySpyExecutable) {
    return profileRefusal('profile_selection_unavailable', 'Selecting py-spy is unavailable in this build');
  }
  const chosen = await pickPySpyExecutable();
  // An empty path counts as cancelled, just like null.
  if (!chosen) return profileRefusal('profile_selection_cancelled', 'No py-spy executable was selected');
  const verified = await verifyPySpy(chosen);
  if (!verified) {
    return profileRefusal('profile_selection_invalid', 'The selected file is not a working py-spy executable');
  }
  // Only saving is guarded. An error thrown by the picker or the verification reaches the caller.
  try {
    await persistPySpyExecutable(verified.executablePath);
  } catch {
    return profileRefusal('profile_selection_persist_failed', 'The py-spy selection could not be saved');
  }
  return { ok: true, ...verified };
}

/**
 * Follows the same order as the py-spy selection, but the verification is fixed here and the
 * answer carries no path or version.
 */
export async function selectNativeProfilerTool(
  ports: NativeToolSelectionPorts,
  profiler: ProfilerId,
): Promise<ProfileActionAnswer> {
  const key = NATIVE_TOOL_KEYS[profiler];
  if (!key) return profileRefusal('profile_selection_unavailable', 'This profiler has no tool to select');
  const chosen = await ports.pickProfilerTool(profiler);
  if (!chosen) return profileRefusal('profile_selection_cancelled', 'No profiler tool was selected');
  const verified = await verifyNativeProfilerTool(profiler, chosen, ports.exec);
  if (!verified) return profileRefusal('profile_selection_invalid', 'The selected file is not that profiler');
  try {
    // Stores the resolved path and not the chosen one: if the person picks a link, its target is
    // saved.
    await ports.persistProfilerTool(key, verified);
  } catch {
    return profileRefusal('profile_selection_persist_failed', 'The profiler selection could not be saved');
  }
  return { ok: true };
}
