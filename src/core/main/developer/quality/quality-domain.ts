import path from 'node:path';
import {
  formatFailure,
  type QualityFacts,
  type QualityFormatAnswer,
  type QualityFormatRequest,
} from '#contracts/shared/developer/quality.ts';
import type { DeveloperToolSource } from '../debug/tools/contract.ts';
import { DeveloperToolManager } from '../debug/tools/tool-manager.ts';
import { formattableRoot, prettierApplicability } from './prettier-config.ts';
import { managedPrettierResolution, resolveProjectPrettier } from './prettier-installation.ts';
import { formatWithPrettier, type PrettierRequest } from './prettier-run.ts';

export interface QualityPorts extends Pick<PrettierRequest, 'exec' | 'nodeExecPath' | 'environment'> {
  readonly tools: DeveloperToolSource;
  readonly reportError: (error: unknown) => void;
}

/** Roots are canonical, and the window's right to the path is checked before. */
export interface QualityDomain {
  facts(root: string, relativePath: string): QualityFacts;
  format(request: QualityFormatRequest, signal?: AbortSignal): Promise<QualityFormatAnswer>;
}

export function createQualityDomain({ tools, reportError, ...running }: QualityPorts): QualityDomain {
  async function managedPrettier(signal: AbortSignal | undefined) {
    const manager = new DeveloperToolManager({ ...tools, catalog: await tools.catalog() });
    return await managedPrettierResolution(manager, undefined, signal);
  }

  return {
    facts: (root, relativePath) => ({ applicability: prettierApplicability(root, path.join(root, relativePath)) }),
    async format({ workspaceRoot, path: relativePath, content }, signal) {
      const filePath = path.join(workspaceRoot, relativePath);
      if (formattableRoot(workspaceRoot, filePath) === null) return formatFailure('inapplicable-document');
      try {
        const resolution = resolveProjectPrettier(workspaceRoot) ?? (await managedPrettier(signal));
        return await formatWithPrettier({ ...running, content, workspaceRoot, filePath, resolution, signal });
      } catch (error) {
        if (signal?.aborted) return formatFailure('cancelled');
        reportError(error);
        return formatFailure('provider-failed');
      }
    },
  };
}
