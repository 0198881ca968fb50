/*
 * Builds one formatting domain for all windows and registers its channels, which reach a window's
 * project through `workflowFor`. The domain gets the host's process runner and the person's
 * environment, and hands its errors to the host's failure report.
 */
import { createQualityDomain } from '../../developer/quality/quality-domain.ts';
import { registerDeveloperQualityIpc } from '../../ipc/developer/register-quality-ipc.ts';
import type { DeveloperWorkflowFeature } from './compose-developer-workflow.ts';
import type { HostFeature, HostServices } from '../feature.ts';
import { mayRunProjectCode } from '../project-consents.ts';

/** Formatting with Prettier. Each run ends with its answer, or with its window. */
export function composeQuality(host: HostServices, { workflowFor, tools }: DeveloperWorkflowFeature): HostFeature {
  const quality = createQualityDomain({
    tools,
    exec: host.processes.executeProcess,
    nodeExecPath: process.execPath,
    environment: host.person.variables,
    ownModules: host.worker('own-modules'),
    // Asked for each root when the domain needs to know, so the answer is not fixed at
    // composition.
    mayRunProjectCode: (root) => mayRunProjectCode(host, root),
    // Each error gets the same code and message; only `error` tells them apart.
    reportError: (error) =>
      host.reportFailure({
        ownerId: 'main:application',
        operationId: 'developer.quality.format',
        code: 'format_provider_unavailable',
        message: 'Prettier could not be prepared',
        error,
      }),
  });
  registerDeveloperQualityIpc(host.channels, { workflowFor, quality });
  return {};
}
