/*
 * Answers the profiling channels with fixed results, so that a window's request settles although
 * nothing stands behind it. Running, stopping, reading, revealing, opening and selecting share one
 * refusal. The feature returned has no hooks, since there is nothing to start or shut down.
 */
import { devProfileChannels } from '#contracts/shared/channels/dev-profile.ts';
import type { HostFeature, HostServices } from './feature.ts';

const UNAVAILABLE = { ok: false, failureCode: 'profile_unavailable', reason: 'Profiling is unavailable' } as const;

/** No profiler is planned or run: every request is refused. */
export function composeProfiling({ channels }: HostServices): HostFeature {
  // Not a refusal but an empty list, with the workspace root given back as the id.
  channels.handle(devProfileChannels.devProfilePresets, (_, { workspaceRoot }) => ({
    workspaceId: workspaceRoot,
    presets: [],
  }));
  channels.handle(devProfileChannels.devProfileRun, () => UNAVAILABLE);
  channels.handle(devProfileChannels.devProfileStop, () => UNAVAILABLE);
  channels.handle(devProfileChannels.devProfileReveal, () => UNAVAILABLE);
  channels.handle(devProfileChannels.devProfileOpen, () => UNAVAILABLE);
  channels.handle(devProfileChannels.devProfileRead, () => UNAVAILABLE);
  channels.handle(devProfileChannels.devPySpySelect, () => UNAVAILABLE);
  channels.handle(devProfileChannels.devProfilerSelect, () => UNAVAILABLE);
  return {};
}
