import type {
  ProfileActionAnswer,
  ProfilePresetsAnswer,
  ProfileReadAnswer,
  ProfileRunAnswer,
  ProfileStopAnswer,
  PySpySelectionAnswer,
} from '../../developer/profiling/answers.ts';
import {
  type PerformanceGitChange,
  type PerformanceProfileFact,
  type ProfileEvidenceAnswer,
  profileEvidenceRequest,
  type ProfileEvidenceRequest,
  type ProfileMetadata,
} from '../../developer/profiling/evidence.ts';
import {
  profilerId,
  type ProfilerId,
  profileRunRequest,
  type ProfileRunRequest,
  profileWorkspaceRoot as workspaceRoot,
} from '../../developer/profiling/plans.ts';
import { workspaceRelativePath as target } from '../../developer/workspace-relative-path.ts';
import { bulkRequest, request } from '../channel.ts';
import { record } from '../checks.ts';

interface InRoot {
  readonly workspaceRoot: string;
}

const inRoot = record({ workspaceRoot });

function evidence<Members extends object>(name: string) {
  return request<(request: ProfileEvidenceRequest) => ProfileEvidenceAnswer<Members>>(name, [profileEvidenceRequest]);
}

/** Profiling. One run is: presets; the person confirms one; run with its token; read the artifact. */
export const devProfileChannels = {
  devProfilePresets: request<(request: InRoot & { readonly target: string }) => ProfilePresetsAnswer>(
    'dev-profile:presets',
    [record({ workspaceRoot, target })],
  ),
  /** Answers when the run has ended. */
  devProfileRun: request<(request: ProfileRunRequest) => ProfileRunAnswer>('dev-profile:run', [profileRunRequest]),
  devProfileStop: request<(request: InRoot) => ProfileStopAnswer>('dev-profile:stop', [inRoot]),
  devProfileReveal: request<(request: InRoot) => ProfileActionAnswer>('dev-profile:reveal', [inRoot]),
  devProfileOpen: request<(request: InRoot) => ProfileActionAnswer>('dev-profile:open', [inRoot]),
  devProfileRead: bulkRequest<(request: InRoot) => ProfileReadAnswer>('dev-profile:read', [inRoot]),
  /** Under it profiles name their sources when the project was opened through a link. Null unless it is open. */
  devProfileRealRoot: request<(request: InRoot) => string | null>('dev-profile:real-root', [inRoot]),
  /** Both let the person choose the tool in a dialog of the host. */
  devPySpySelect: request<() => PySpySelectionAnswer>('dev-profile:select-py-spy', []),
  devProfilerSelect: request<(profiler: ProfilerId) => ProfileActionAnswer>('dev-profile:select-tool', [profilerId]),
  /** These four refuse unless the request names the bytes of the current artifact. */
  devProfileMetadata: evidence<Omit<ProfileMetadata, 'artifactRevision'>>('dev-profile:metadata'),
  devProfileBaselineRead: evidence<{ readonly baseline: PerformanceProfileFact | null }>('dev-profile:baseline-read'),
  devProfileBaselineSave: evidence<object>('dev-profile:baseline-save'),
  devProfileGitChanges: evidence<{ readonly changes: readonly PerformanceGitChange[] }>('dev-profile:git-changes'),
};
