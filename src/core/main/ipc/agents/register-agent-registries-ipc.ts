/*
 * Opens the MCP and skills registries to plugins, each by its own set of channels. A handler
 * captures an owner for the page and principal and works through that owner alone. Saving and
 * removing run through `editing`, which checks the owner on both sides of the change; the other
 * reads and the sign-in call the owner directly.
 */
import { agentRegistryChannels as rows } from '#contracts/shared/channels/agents/registries.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { McpRegistryComposition } from '../../agents/mcp-registry/composition.ts';
import type { SkillsRegistryComposition } from '../../agents/skills-registry/composition.ts';

/**
 * The one thing that `editing` needs of a registry, so both registries can share it although their
 * owners differ.
 */
type Capture<Owner> = { capture(page: Page, principal: PluginPrincipal): Owner };

/** An edit's answer is withheld from a plugin that may not have it any more. */
function editing<Owner extends { assertCurrent(): void }>(registry: Capture<Owner>) {
  return async <Answer>(page: Page, principal: PluginPrincipal, edit: (owner: Owner) => Promise<Answer>) => {
    const owner = registry.capture(page, principal);
    // Stops an owner that has already lapsed before anything is changed.
    owner.assertCurrent();
    const answer = await edit(owner);
    // The edit has run by now. A throw here holds back its answer but does not undo the change.
    owner.assertCurrent();
    return answer;
  };
}

export function registerMcpRegistryIpc(
  channels: ChannelRegistrar,
  registry: Pick<McpRegistryComposition, 'capture'>,
  /** Aborted when the window has gone. */
  signalOf: (page: Page) => AbortSignal,
): void {
  const edit = editing(registry);
  channels.handle(rows.mcpRegistryInspect, ({ page }, principal) => registry.capture(page, principal).inspect());
  channels.handle(rows.mcpRegistrySave, ({ page }, principal, ...change) =>
    edit(page, principal, (owner) => owner.save(...change)),
  );
  channels.handle(rows.mcpRegistryRemove, ({ page }, principal, ...change) =>
    edit(page, principal, (owner) => owner.remove(...change)),
  );
  channels.handle(rows.mcpRegistryOAuth, async ({ page }, principal, ...credential) => {
    const owner = registry.capture(page, principal);
    // The window's signal comes last, after the credential's own arguments, so the sign-in can end
    // with the window. The check that follows matters because the wait may be long.
    const answer = await owner.oauth(...credential, signalOf(page));
    owner.assertCurrent();
    return answer;
  });
}

export function registerSkillsRegistryIpc(
  channels: ChannelRegistrar,
  registry: Pick<SkillsRegistryComposition, 'capture'>,
): void {
  const edit = editing(registry);
  channels.handle(rows.skillsRegistryInspect, ({ page }, principal) => registry.capture(page, principal).inspect());
  channels.handle(rows.skillsRegistryRead, ({ page }, principal, ...skill) =>
    registry.capture(page, principal).read(...skill),
  );
  channels.handle(rows.skillsRegistrySave, ({ page }, principal, ...change) =>
    edit(page, principal, (owner) => owner.save(...change)),
  );
  channels.handle(rows.skillsRegistryRemove, ({ page }, principal, ...change) =>
    edit(page, principal, (owner) => owner.remove(...change)),
  );
}
