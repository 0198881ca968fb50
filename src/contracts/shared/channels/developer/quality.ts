import {
  type QualityFacts,
  type QualityFormatAnswer,
  type QualityFormatRequest,
  qualityFormatRequest,
  qualityRoot,
} from '../../developer/quality.ts';
import { workspaceRelativePath } from '../../developer/workspace-relative-path.ts';
import { request } from '../channel.ts';

/** Formatting with Prettier. Failures are answers. */
export const developerQualityChannels = {
  /** Reads files, and runs nothing. */
  devQualityFacts: request<(workspaceRoot: string, path: string) => QualityFacts>('dev-quality:facts', [
    qualityRoot,
    workspaceRelativePath,
  ]),
  devQualityFormat: request<(request: QualityFormatRequest) => QualityFormatAnswer>('dev-quality:format', [
    qualityFormatRequest,
  ]),
};
