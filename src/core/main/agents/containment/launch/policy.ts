/*
 * Puts the planner behind a small frozen interface and turns a backend's errors into refusals, so
 * that a caller gets either a plan or a reason. Errors of other types pass through unchanged. It
 * also tells which steps a platform needs on the process handle; a platform without an entry needs
 * none.
 */
import { ContainmentBackendError } from '../backends/contract.ts';
import type {
  ContainedLaunchPlan,
  ContainedLaunchRequest,
  ContainmentBackend,
  ContainmentProfile,
  ContainmentRefusal,
  LaunchAuthority,
} from '../../../platform/containment/contract.ts';
import { planContainedLaunch } from './plan.ts';
import { containmentUnavailable, denyLaunch } from './refusals.ts';

export interface ContainmentPolicy {
  plan(
    profile: ContainmentProfile,
    authority: LaunchAuthority,
    request: ContainedLaunchRequest,
    backend: ContainmentBackend | null,
  ): ContainedLaunchPlan | ContainmentRefusal;
  /** What has to be done with a process by its handle before it may run. */
  handleWork(platform: NodeJS.Platform): readonly string[];
}

const HANDLE_WORK: Partial<Record<NodeJS.Platform, readonly string[]>> = { win32: ['job-object', 'restricted-token'] };

/** How this version launches contained programs. */
export const PLUGIN_CONTAINMENT_POLICY: ContainmentPolicy = Object.freeze({
  plan(...launch: Parameters<ContainmentPolicy['plan']>) {
    try {
      return planContainedLaunch(...launch);
    } catch (error) {
      if (!(error instanceof ContainmentBackendError)) throw error;
      const { code, message } = error;
      // The code's prefix decides who is at fault: a primitive that fails makes the machine unfit,
      // while another backend code means that this enclosure can't be built and denies the launch.
      const isTool = code.startsWith('containment_backend_primitive_');
      return isTool ? containmentUnavailable(message) : denyLaunch(message, 'filesystem-view');
    }
  },
  handleWork: (platform: NodeJS.Platform) => HANDLE_WORK[platform] ?? [],
});
