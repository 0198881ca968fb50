import type { Page } from '#contracts/shared/shell/index.ts';
import {
  bindPluginActivationPreparation,
  type PluginPrewarmContainers,
} from '../../plugin-host/runtime/containers/activation-preparation.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

/** Gives a window's plan of activation its facts, and starts a product plugin's container ahead of its activation. */
export function composeActivationPreparation(
  { manager, contexts, plugins }: PluginHostServices,
  supervisor: PluginPrewarmContainers,
): HostFeature {
  const activationPreparation = bindPluginActivationPreparation<Page>(
    manager,
    { binding: (page) => contexts.capture(page).folder, capture: (page) => contexts.capture(page) },
    (page, principal) => plugins.resolvePluginPrincipal(page, principal),
    () => supervisor,
  );
  manager.usePorts({ activationPreparation });
  return {};
}
