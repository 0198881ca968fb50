import type { ProcessJoin } from './contract.ts';
import { composePtyProcessJoins, createResourceJoin, type LaunchResources } from './process-join.ts';

export interface LaunchAdmissionPorts<Created extends { readonly id: string }> extends LaunchResources {
  /** The join that came with the launch. */
  readonly processJoin?: ProcessJoin;
  /** Throws when whoever asked may not have the terminal any more. */
  readonly assertCurrent: () => void;
  readonly create: (join: ProcessJoin | undefined) => Promise<Created>;
  readonly stop: (id: string) => void;
  readonly reportCleanupFailure: (error: unknown) => void;
}

/**
 * Starts a terminal for a caller whose rights are looked at before and after. A launch that fails
 * leaves nothing behind, and its failure is the one that ended it, not one of the cleaning up.
 */
export async function admitPtyLaunch<Created extends { readonly id: string }>(
  ports: LaunchAdmissionPorts<Created>,
): Promise<Created> {
  const resources = createResourceJoin(ports);
  const join = composePtyProcessJoins(ports.processJoin, resources);
  let created: Created | undefined;
  try {
    ports.assertCurrent();
    created = await ports.create(join);
    ports.assertCurrent();
    return created;
  } catch (error) {
    const id = created?.id;
    const steps = [
      () => id !== undefined && ports.stop(id),
      () => join?.spawnFailed?.(error),
      () => resources?.stopAndJoin(),
    ];
    for (const step of steps) {
      try {
        await step();
      } catch (failure) {
        ports.reportCleanupFailure(failure);
      }
    }
    throw error;
  }
}
