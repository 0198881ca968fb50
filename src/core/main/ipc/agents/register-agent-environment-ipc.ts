/*
 * Answers the two channels through which a plugin that runs agents looks into its environment: one
 * finds the source file behind an id, the other reads the projection of an id. Both authorize the
 * caller before they ask for the catalogue, so a refused plugin sets off no reading.
 */
import { homedir } from 'node:os';
import { agentEnvironmentChannels } from '#contracts/shared/channels/agents/environment.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import {
  agentEnvironmentSourceFile,
  readAgentEnvironmentProjection,
  type AgentEnvironmentCatalogue,
  type EnvironmentRoot,
} from '../../agents/productivity/environment-projection.ts';
import type { NativeProjectorClient } from '../../plugin-host/runtime/native/contract.ts';

export interface AgentEnvironmentIpcPorts {
  /** Throws for a plugin that runs no agents. */
  readonly authorize: (page: Page, principal: PluginPrincipal) => string;
  readonly projections: () => Promise<AgentEnvironmentCatalogue>;
  /** The person's own unless given. */
  readonly home?: () => string;
  readonly roots: (page: Page) => readonly EnvironmentRoot[];
  readonly parser: () => NativeProjectorClient | undefined;
}

export function registerAgentEnvironmentIpc(channels: ChannelRegistrar, ports: AgentEnvironmentIpcPorts): void {
  const { authorize, projections, home = homedir, roots, parser } = ports;
  channels.handle(agentEnvironmentChannels.agentEnvironmentOpenLocation, async ({ page }, principal, id) => {
    // Called for its throw alone; the string that it answers is dropped. In an async handler the
    // throw becomes a rejected promise.
    authorize(page, principal);
    return agentEnvironmentSourceFile(id, home(), await projections());
  });
  channels.handle(agentEnvironmentChannels.agentEnvironmentProject, async ({ page }, principal, id) => {
    authorize(page, principal);
    const catalogue = await projections();
    // Roots, home and parser are asked for on each call, once the catalogue is there, and are not
    // kept between calls. The parser may be undefined and is passed on as such.
    return await readAgentEnvironmentProjection(id, roots(page), { home: home(), parser: parser() }, catalogue);
  });
}
