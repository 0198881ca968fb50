/*
 * Looks up, on each call, what the planning of one automation needs in the project on show, and
 * freezes it into a single context. Frame and record are read first, then the one source that the
 * recipe's targets share is worked out through the catalogue, and null at any of these steps ends
 * the lookup with null. Nothing is kept between calls, so a changed frame, record or source
 * generation shows up on the next one.
 */
import type { WorkspaceFrame } from '../../../filesystem/access/workspace-frame.ts';
import type { ConfigAutomationRecord } from '../../manager/manager-configuration.ts';
import type { PluginConfigTargetCatalogue } from '../catalog/catalogue.ts';
import type { ConfigAutomationRecipe, ConfigHostSources } from '../catalog/contract.ts';
import type { ProjectConfigAutomationContext } from './plan.ts';

export interface ProjectAutomationContextPorts {
  /** Null once the running invocation's window has left the project. */
  readonly frame: () => WorkspaceFrame | null;
  readonly automation: (pluginId: string, automationId: string) => ConfigAutomationRecord | null;
  readonly admittedGenerationFor: (pluginId: string) => number | null;
  readonly catalogue: PluginConfigTargetCatalogue;
  readonly sources: Pick<ConfigHostSources, 'currentSourceGeneration'>;
}

/** What an automation would meet in the project of the running invocation's window; null when it can't run there. */
export function createProjectAutomationContexts(
  ports: ProjectAutomationContextPorts,
): (pluginId: string, automationId: string) => ProjectConfigAutomationContext | null {
  const { catalogue } = ports;

  /** Nobody is there to choose, so all its targets must take one and the same. */
  function sourceOf(pluginId: string, { operation, targets }: ConfigAutomationRecipe) {
    const slots = targets.map(({ coordinate, targetDigest }) => {
      const resolution = catalogue.resolve({
        admittedGeneration: ports.admittedGenerationFor(pluginId),
        coordinate,
        contractDigest: targetDigest,
        operations: [operation],
      });
      // A target that doesn't resolve, or has no binding or several, gives undefined here, which
      // makes the whole recipe come out as null below.
      const bindings = resolution.ok ? resolution.binding.operations[operation]!.contract.bindings : [];
      return bindings.length === 1 ? bindings[0] : undefined;
    });
    const [first] = slots;
    if (first?.kind !== 'host-source' || first.source === undefined) return null;
    // Two targets bound to id `gateway` and source `gateway` give that pair; if the second names
    // another source, or has no slot, the answer is null. A recipe without targets has already
    // ended above, as `first` is undefined.
    const isShared = slots.every((slot) => slot?.id === first.id && slot.source === first.source);
    return isShared ? { slotId: first.id, sourceId: first.source } : null;
  }

  return (pluginId, automationId) => {
    const frame = ports.frame();
    const record = frame && ports.automation(pluginId, automationId);
    const source = record && sourceOf(pluginId, record.automation.recipe);
    if (!frame || !record || !source) return null;
    const { subject, runtime, automation } = record;
    return Object.freeze<ProjectConfigAutomationContext>({
      frame,
      source,
      sourceGeneration: ports.sources.currentSourceGeneration(source.sourceId),
      projectRoot: frame.folder,
      subject,
      catalogueDigest: catalogue.digest(),
      runtime,
      automation,
      targetLocation: (coordinate, scope) => catalogue.locationForCoordinate(coordinate, scope),
    });
  };
}
