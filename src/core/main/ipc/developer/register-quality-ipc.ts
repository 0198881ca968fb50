/*
 * Answers quality facts and runs formatting for files in an attached workspace. Both handlers
 * first pass one gate, which resolves the requested root and checks the file's path within it. The
 * gate gives a string on success and a failure record otherwise, so the handlers tell the two
 * apart by type. The quality domain receives the resolved root, never the page's own.
 */
import path from 'node:path';
import { developerQualityChannels } from '#contracts/shared/channels/developer/quality.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { formatFailure, type QualityFormatFailure } from '#contracts/shared/developer/quality.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { QualityDomain } from '../../developer/quality/quality-domain.ts';
import type { DeveloperWorkflow } from '../../developer/workflow/developer-workflow.ts';

export interface QualityIpcPorts {
  readonly workflowFor: (
    page: Page,
  ) => Pick<DeveloperWorkflow, 'workspaceRoot' | 'workspaceAttachment' | 'authorizeWithin'>;
  readonly quality: QualityDomain;
}

export function registerDeveloperQualityIpc(
  channels: ChannelRegistrar,
  { workflowFor, quality }: QualityIpcPorts,
): void {
  function authorizedRoot(page: Page, requested: string, relativePath: string): string | QualityFormatFailure {
    const { workspaceRoot, workspaceAttachment, authorizeWithin } = workflowFor(page);
    const root = workspaceRoot(requested);
    if (root === null || workspaceAttachment(root) === null) return formatFailure('no-workspace');
    try {
      // Only a throw matters here; the result is dropped. With the root `/w` and the path
      // `src/a.ts`, `/w/src/a.ts` is what gets checked against `/w`.
      authorizeWithin(path.join(root, relativePath), root);
      return root;
    } catch {
      return formatFailure('unauthorized-path');
    }
  }

  channels.handle(developerQualityChannels.devQualityFacts, ({ page }, requested, relativePath) => {
    const root = authorizedRoot(page, requested, relativePath);
    // Facts hide why the gate refused: both failures become 'inapplicable', while formatting
    // returns the failure itself.
    return typeof root === 'string' ? quality.facts(root, relativePath) : ({ applicability: 'inapplicable' } as const);
  });
  channels.handle(developerQualityChannels.devQualityFormat, (call, request) => {
    const root = authorizedRoot(call.page, request.workspaceRoot, request.path);
    // Stands before the formatting starts, so a call that fails this check changes no file.
    call.assertCurrent();
    return typeof root === 'string' ? quality.format({ ...request, workspaceRoot: root }, call.signal) : root;
  });
}
