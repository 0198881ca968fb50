import {
  type DeveloperEnvironmentSnapshot as Snapshot,
  type EnvironmentSelectionPatch,
  environmentSelectionPatch,
} from '../../developer/environment.ts';
import { event, request } from '../channel.ts';
import { filePath } from '../file-arguments.ts';
import { checkDeveloperEnvironment, developerEnvironment } from '../received.ts';

const ANSWERS_SNAPSHOT = { checkAnswer: checkDeveloperEnvironment };

/** The toolchains of a folder, which must be one of the window's roots. */
export const developerEnvironmentChannels = {
  devEnvSnapshot: request<(workspaceRoot: string) => Snapshot>('dev-env:snapshot', [filePath], ANSWERS_SNAPSHOT),
  /** Looks for every language's toolchains anew. */
  devEnvRefresh: request<(workspaceRoot: string) => Snapshot>('dev-env:refresh', [filePath], ANSWERS_SNAPSHOT),
  devEnvSelect: request<(workspaceRoot: string, patch: EnvironmentSelectionPatch) => Snapshot>(
    'dev-env:select',
    [filePath, environmentSelectionPatch],
    ANSWERS_SNAPSHOT,
  ),
  /** Every new snapshot of the window's project folder. */
  onDevEnvChanged: event<Snapshot>('dev-env:changed', { filter: developerEnvironment }),
};
