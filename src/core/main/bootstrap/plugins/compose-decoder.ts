/*
 * Composes the decoding of plugins' images and PDF documents. The lanes combine a pool of utility
 * processes with a decoder container, and the decoder service uses them to answer the plugin
 * channels. The lanes are also returned on their own for callers inside the host. Owners are
 * forgotten by the service, whereas shutdown stops the lanes beneath it.
 */
import path from 'node:path';
import type { UtilityRunner } from '#contracts/plugin-api/utility/protocol.ts';
import { registerPluginDecoderIpc } from '../../ipc/plugins/decoder-channels.ts';
import { withResourceRefusals, type PluginCallActors } from '../../ipc/plugins/resources/resource-calls.ts';
import { PluginDecoderContainers } from '../../plugin-host/runtime/decoder/container.ts';
import { PluginDecoderLanes } from '../../plugin-host/runtime/decoder/lanes.ts';
import { PluginDecoderService } from '../../plugin-host/runtime/decoder/service.ts';
import type { HostFeature } from '../feature.ts';
import { utilityPoolPorts } from './compose-utility-processes.ts';
import type { PluginHostServices } from './feature.ts';

export interface PluginDecoder extends HostFeature {
  /** For the host's own proofs: "image.decode", "svg.sanitize", "pdf.probe" and the rest, on bytes of any size. */
  readonly lanes: UtilityRunner;
}

/** Plugins' images and PDF documents, decoded in a hidden page that starts with the first of them. */
export function composeDecoder(host: PluginHostServices, actors: PluginCallActors): PluginDecoder {
  // The diagnostic callback is taken out because the lanes accept it as a separate argument, while
  // the remaining ports describe the utility pool.
  const { onDiagnostic, ...utility } = utilityPoolPorts(host, 'utility-worker.mjs');
  const containers = new PluginDecoderContainers(host.shell);
  const container = {
    script: path.join(host.built, 'runtime', 'decoder.js'),
    // Spawned outside any project context, since the container can outlive the request that first
    // needed it.
    spawn: (script: string) => host.contexts.outside(() => containers.spawnPluginDecoderContainer(script)),
  };
  const lanes = new PluginDecoderLanes({ utility, container }, onDiagnostic);
  const decoder = new PluginDecoderService({ access: host.access, lanes, containers });
  registerPluginDecoderIpc(
    withResourceRefusals(host.channels),
    decoder,
    actors,
    (page) => host.registry.windowFor(page) ?? undefined,
  );
  // Forgetting without an installation id covers the owner as a whole; revoke narrows it to one
  // installation. The project hook does not wait for the result.
  return {
    lanes,
    project: { revokeProjectSessions: ({ ownerId }) => void decoder.forget(ownerId) },
    release: { resources: ({ ownerId }) => decoder.forget(ownerId) },
    revoke: { resources: ({ ownerId, installationId }) => decoder.forget(ownerId, installationId) },
    shutdown: { lifecycle: () => lanes.stop() },
  };
}
