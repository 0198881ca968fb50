/*
 * Tells whether a file can be formatted, and formats text with the project's own Prettier or the
 * managed one. Permission to run project code picks the way: with it the project's package goes
 * first and the managed one stands in; without it only the managed one starts, together with the
 * module hook that refuses project code. The result goes back to the caller as text and is not
 * written to the file here.
 */
import path from 'node:path';
import {
  formatFailure,
  type QualityFacts,
  type QualityFormatAnswer,
  type QualityFormatRequest,
} from '#contracts/shared/developer/quality.ts';
import type { DeveloperToolSource } from '../../language-services/packages/developer-tools.ts';
import { DeveloperToolManager } from '../debug/tools/tool-manager.ts';
import { formattableRoot, prettierApplicability } from './prettier-config.ts';
import { managedPrettierResolution, type PrettierResolution, resolveProjectPrettier } from './prettier-installation.ts';
import { formatWithPrettier, type PrettierRequest } from './prettier-run.ts';

export interface QualityPorts extends Pick<PrettierRequest, 'exec' | 'nodeExecPath' | 'environment'> {
  readonly tools: DeveloperToolSource;
  readonly reportError: (error: unknown) => void;
  /** The built "own-modules.worker.ts". */
  readonly ownModules: URL;
  /** Whether the person lets the project's own formatter, plugins and configuration scripts run. */
  readonly mayRunProjectCode: (root: string) => boolean;
}

/** Roots are canonical, and the window's right to the path is checked before. */
export interface QualityDomain {
  facts(root: string, relativePath: string): QualityFacts;
  format(request: QualityFormatRequest, signal?: AbortSignal): Promise<QualityFormatAnswer>;
}

export function createQualityDomain({
  tools,
  reportError,
  ownModules,
  mayRunProjectCode,
  ...running
}: QualityPorts): QualityDomain {
  // Each call builds a new manager from a freshly requested catalogue, so nothing is kept between
  // two formats.
  async function managedPrettier(signal: AbortSignal | undefined) {
    const manager = new DeveloperToolManager({ ...tools, catalog: await tools.catalog() });
    return await managedPrettierResolution(manager, undefined, signal);
  }

  return {
    facts: (root, relativePath) => ({ applicability: prettierApplicability(root, path.join(root, relativePath)) }),
    async format({ workspaceRoot, path: relativePath, content }, signal) {
      const filePath = path.join(workspaceRoot, relativePath);
      // The run checks this too, but here it spares resolving a tool for a document that can't be
      // formatted.
      if (formattableRoot(workspaceRoot, filePath) === null) return formatFailure('inapplicable-document');
      try {
        const own = resolveProjectPrettier(workspaceRoot);
        const request = { ...running, content, workspaceRoot, filePath, signal };
        if (mayRunProjectCode(workspaceRoot)) {
          // The managed tool is resolved only if the project has none. The `await` keeps a
          // rejection inside this `try`; a bare returned promise would slip past the `catch`.
          return await formatWithPrettier({ ...request, resolution: own ?? (await managedPrettier(signal)) });
        }
        // Needed before the comparison below, which takes its major version from the tool that
        // would really run.
        const resolution = await managedPrettier(signal);
        // Another major version would lay out the whole file anew.
        if (own && majorOf(own) !== majorOf(resolution)) return formatFailure('project-code');
        return await formatWithPrettier({ ...request, resolution, ownModules });
      } catch (error) {
        // Asked first, so that an error caused by cancelling is not reported as a fault.
        if (signal?.aborted) return formatFailure('cancelled');
        reportError(error);
        return formatFailure('provider-failed');
      }
    },
  };
}

/**
 * `3.0.0` gives `3` and `2.8.0` gives `2`. The results are compared as strings, for equality only.
 */
const majorOf = ({ version }: PrettierResolution): string => version.split('.', 1)[0]!;
