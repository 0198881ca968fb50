/*
 * Builds the skills registry for one data directory and hands out owners, each bound to one page
 * and one plugin. A plugin's own call comes in through `capture`, which authorizes it; `current`
 * serves the provider plugin for the page that is calling. Both meet in `ownerFor`, and their
 * owners draw on the same stores until `dispose` clears them.
 */
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { codedError } from '../../plugin-host/services/contract.ts';
import { captureRegistryCaller, type RegistryCallerPorts } from '../registries/caller.ts';
import { RegistryStores } from '../registries/documents.ts';
import { SKILLS_REGISTRY } from './documents.ts';
import { SkillsRegistryOwner } from './owner.ts';

export interface SkillsRegistryPorts extends RegistryCallerPorts {
  readonly dataDirectory: string;
  readonly authorize: (page: Page, principal: PluginPrincipal) => string;
  /** The plugin whose configuration targets get the skills. */
  readonly provider: () => string | null;
}

export interface SkillsRegistryComposition {
  capture(page: Page, principal: PluginPrincipal): SkillsRegistryOwner;
  /** For the window whose call is running, on behalf of the provider. */
  current(): SkillsRegistryOwner | null;
  dispose(): void;
}

export function createSkillsRegistryComposition(ports: SkillsRegistryPorts): SkillsRegistryComposition {
  const { authorize, assertProduct } = ports;
  const stores = new RegistryStores(ports.dataDirectory, SKILLS_REGISTRY);

  // The project is fixed when the caller is captured. Without one the owner gets only the
  // machine's store.
  function ownerFor(page: Page, pluginId: string, assertCaller: () => void): SkillsRegistryOwner {
    const caller = captureRegistryCaller(ports, page, pluginId, 'skills_registry_stale', assertCaller);
    return new SkillsRegistryOwner({
      machine: stores.of('machine', null),
      project: caller.projectKey === null ? null : stores.of('project', caller.projectKey),
      assertCurrent: () => caller.assertCurrent(),
    });
  }

  return {
    capture(page, principal) {
      const pluginId = authorize(page, principal);
      return ownerFor(page, pluginId, () => {
        // Authorizes again at each check. An owner goes stale when the same page and principal now
        // lead to another plugin.
        if (authorize(page, principal) !== pluginId) throw codedError('skills_registry_stale');
      });
    },
    current() {
      const page = ports.contexts.sender();
      const provider = ports.provider();
      // Null without a calling page or a provider.
      return page && provider !== null ? ownerFor(page, provider, () => assertProduct(provider)) : null;
    },
    dispose: () => stores.clear(),
  };
}
