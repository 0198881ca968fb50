/** A plugin's rights change only while it, and every plugin that depends on it, rests in every window. */
import { randomUUID } from 'node:crypto';
import type { PluginQuiesceNotice, PluginQuiesceReport } from '#contracts/plugin-api/updates/quiesce.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { planPluginDrain, type PluginDrainRow, pluginScopedDrainNodes } from '../packages/updates/drain-plan.ts';

/** Answers nothing when there was nothing to quiesce. */
export type PluginQuiesce = (notice: PluginQuiesceNotice) => Promise<PluginQuiesceReport | undefined> | undefined;

export interface PluginDrainPorts {
  readonly currentDeclarations: () => Promise<void>;
  readonly installations: () => readonly PluginDrainRow[];
  /** No installation, update or removal runs beside the operation. */
  readonly exclusive: <Answer>(operation: () => Promise<Answer>) => Promise<Answer>;
}

/**
 * Gathers three collaborators into one set of ports. The wrappers call through their owners, so
 * methods that rely on `this` keep working when the ports are passed around.
 */
export function pluginDrainPorts(
  declarations: { adoptedCatalogue(): unknown; catalogue(): Promise<unknown> },
  graph: Pick<PluginDrainPorts, 'installations'>,
  installs: Pick<PluginDrainPorts, 'exclusive'>,
  reportFailure: (failure: FailureInput) => void,
): PluginDrainPorts {
  return {
    async currentDeclarations() {
      try {
        // Loads the catalogue only when none has been adopted. A failure is reported and not
        // thrown, so the caller goes on to plan with what `installations` answers.
        if (!declarations.adoptedCatalogue()) await declarations.catalogue();
      } catch (error) {
        reportFailure({
          ownerId: 'main:plugins:declarations',
          operationId: 'plugin.declarations.drain-refresh',
          code: 'plugin_declaration_refresh_failed',
          message: 'Current plugin declarations were not adopted before a drain plan; it reads the trusted manifests',
          error,
        });
      }
    },
    installations: () => graph.installations(),
    exclusive: (operation) => installs.exclusive(operation),
  };
}

export function pluginPermissionQuiesceId(uuid: string): string {
  return `permission-${uuid}`;
}

/** `change` answers whether it committed. Whatever happens, what was drained is released. */
export async function mutatePluginPermission(
  id: string,
  change: () => boolean | Promise<boolean>,
  ports: Omit<PluginDrainPorts, 'exclusive'> & { readonly quiesce: PluginQuiesce },
): Promise<boolean> {
  // Comes before `installations()` is read, so the plan can reflect declarations adopted by this
  // call.
  await ports.currentDeclarations();
  const plan = planPluginDrain(pluginScopedDrainNodes([id], ports.installations()));
  // Thrown before the first notice goes out, when there is nothing to release yet.
  if (!plan.ok) throw new Error(plan.code);
  const opId = pluginPermissionQuiesceId(randomUUID());
  // Stays false if draining fails or `change` throws, and the release notice carries that value.
  let committed = false;
  try {
    // Stands inside the `try`, because a drain that fails halfway may already have stopped some
    // plugins.
    const report = await ports.quiesce({ opId, phase: 'draining', order: plan.stop });
    // Only an explicit `false` stops the change. No report means that there was nothing to
    // quiesce, and the change goes ahead.
    if (report?.complete === false) throw new Error('plugin_quiesce_timeout');
    committed = await change();
    return committed;
  } finally {
    // Uses the id of the draining notice, so that both can be matched, but the plan's own order
    // for resuming.
    await ports.quiesce({ opId, phase: 'released', order: plan.resume, committed });
  }
}
