import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { PerformanceProfileFact } from '#contracts/shared/developer/profiling/evidence.ts';

const MAX_FILES = 32;

/** What ties an answer about a profile to that profile. A file may stand in it more than once. */
export function performanceOrigin(fact: PerformanceProfileFact): IdeRuntimeOrigin {
  const { projectId, configurationId, artifactRevision, gitRevision, functions } = fact;
  return {
    projectId,
    identity: configurationId,
    revision: artifactRevision,
    frameId: null,
    documents: functions
      .filter(({ file }) => file !== '')
      .slice(0, MAX_FILES)
      .map(({ file }) => ({ uri: file, revision: gitRevision })),
  };
}
