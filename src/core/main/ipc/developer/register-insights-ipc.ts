/*
 * Routes a window's profiling requests to the four parts of its profiling state: runs, stored
 * evidence, artifact actions and the choice of profiler tools. The handlers keep nothing
 * themselves; they pick the needed fields out of the request and return what the called part
 * answers.
 */
import { devProfileChannels as rows } from '#contracts/shared/channels/developer/profile.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { ProfileEvidence } from '../../developer/insights/profiling/profile-evidence/profile-evidence.ts';
import {
  type ArtifactActionPorts,
  profileArtifactAction,
  readCurrentProfile,
} from '../../developer/insights/profiling/runs/artifact-actions.ts';
import type { ProfileRuns } from '../../developer/insights/profiling/runs/profile-runs.ts';
import {
  type NativeToolSelectionPorts,
  type PySpySelectionPorts,
  selectNativeProfilerTool,
  selectPySpyExecutable,
} from '../../developer/insights/profiling/tools/tool-selection.ts';

/**
 * The parts belong together for one page: starting and stopping must reach the same runs, and the
 * artifact actions take their roots from the ports held here.
 */
export interface WindowProfiling {
  readonly runs: ProfileRuns;
  readonly evidence: ProfileEvidence;
  readonly artifacts: ArtifactActionPorts;
  readonly selection: PySpySelectionPorts & NativeToolSelectionPorts;
}

/**
 * The lookup runs anew for every request, so a handler always works with the state that belongs to
 * the page at that moment.
 */
export function registerDeveloperInsightsIpc(channels: ChannelRegistrar, of: (page: Page) => WindowProfiling): void {
  channels.handle(rows.devProfilePresets, ({ page }, { workspaceRoot, target }) =>
    of(page).runs.presets(workspaceRoot, target),
  );
  channels.handle(rows.devProfileRun, ({ page }, request) => of(page).runs.run(request));
  channels.handle(rows.devProfileStop, ({ page }, { workspaceRoot }) => of(page).runs.stop(workspaceRoot));
  // Revealing and opening share one function and differ only in the action word.
  channels.handle(rows.devProfileReveal, ({ page }, { workspaceRoot }) =>
    profileArtifactAction(of(page).artifacts, workspaceRoot, 'reveal'),
  );
  channels.handle(rows.devProfileOpen, ({ page }, { workspaceRoot }) =>
    profileArtifactAction(of(page).artifacts, workspaceRoot, 'open'),
  );
  channels.handle(rows.devProfileRead, ({ page }, { workspaceRoot }) =>
    readCurrentProfile(of(page).artifacts, workspaceRoot),
  );
  channels.handle(rows.devProfileRealRoot, ({ page }, { workspaceRoot }) =>
    of(page).artifacts.workspaceRoot(workspaceRoot),
  );
  // Choosing a tool takes no workspace root, unlike the run and artifact requests; the selection
  // ports of the page are all it is given.
  channels.handle(rows.devPySpySelect, ({ page }) => selectPySpyExecutable(of(page).selection));
  channels.handle(rows.devProfilerSelect, ({ page }, profiler) =>
    selectNativeProfilerTool(of(page).selection, profiler),
  );
  channels.handle(rows.devProfileMetadata, ({ page }, request) => of(page).evidence.metadata(request));
  channels.handle(rows.devProfileBaselineRead, ({ page }, request) => of(page).evidence.readBaseline(request));
  channels.handle(rows.devProfileBaselineSave, ({ page }, request) => of(page).evidence.saveBaseline(request));
  channels.handle(rows.devProfileGitChanges, ({ page }, request) => of(page).evidence.gitChanges(request));
}
