/** The only script of a container's page. */
import { isPluginContainerBootstrap } from '#contracts/plugin-api/workers/container-bootstrap.ts';
import type { PluginContainerLoaderToMain } from '#contracts/plugin-api/workers/container-messages.ts';
import {
  type PluginRuntimeAssetEntry,
  pluginRuntimeAssetUrl,
  type PluginRuntimeKind,
} from '#contracts/plugin-api/workers/runtime-graph.ts';
import { toSchemeUrl, toServedUrl } from '#contracts/shared/shell/scheme-addresses.ts';
import type { LoaderPrimitives, LoaderWorker } from '../contract.ts';
import { PluginContainerLoader } from '../loader.ts';

/** Put in by the build. */
declare const PLUGIN_RUNTIME_BUILD: Readonly<Record<PluginRuntimeKind, PluginRuntimeAssetEntry>>;

/**
 * Addresses are built on the scheme origin and turned into served ones just before loading.
 */
const origin = toSchemeUrl(location.origin);

const primitives: LoaderPrimitives = {
  origin,
  async sha256(bytes) {
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>));
    // Each byte needs two digits: 10 must give 0a, not a, or the digest would come out short.
    return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
  },
  createChannel: () => new MessageChannel(),
  randomId: () => crypto.randomUUID(),
  now: () => performance.now(),
  createWorker(kind, name) {
    // The kind alone picks the script; the name is just the worker's label.
    const { digest, graphDigest } = PLUGIN_RUNTIME_BUILD[kind];
    const address = toServedUrl(pluginRuntimeAssetUrl(origin, kind, digest, graphDigest));
    return new Worker(address, { type: 'module', name }) as LoaderWorker;
  },
};

function start({ data, source, ports: [port] }: MessageEvent<unknown>): void {
  // Counts only a message that this window posted to itself with a port. Others are ignored and
  // the wait goes on.
  if (source !== window || !port || !isPluginContainerBootstrap(data)) return;
  // One bootstrap is taken per page, so a later one can't create a second loader.
  window.removeEventListener('message', start);
  const send = (message: PluginContainerLoaderToMain): void => port.postMessage(message);
  const loader = new PluginContainerLoader(primitives, send);
  // Setting onmessage also starts the port and delivers what has queued, so the loader must exist
  // by now.
  port.onmessage = (event) => void loader.receive(event.data, event.ports);
  // Sent last, when the port already listens. The type follows the spread to replace the
  // bootstrap's own.
  send({ ...data, type: 'loader-ready' });
}

window.addEventListener('message', start);
