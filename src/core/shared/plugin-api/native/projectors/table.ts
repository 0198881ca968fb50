/*
 * Collects the projector descriptors of the docker and kubernetes modules in one list and turns
 * that list into a frozen record keyed by each descriptor's own `id`.
 */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import type { PluginNativeProjector } from './descriptor.ts';
import * as docker from './docker.ts';
import * as kubernetes from './kubernetes.ts';

/**
 * The list is the sole source of the record below, so a projector left out of it has no row there.
 * Two entries with one id raise no error: `Object.fromEntries` keeps the later one.
 */
const PROJECTORS = [
  docker.DOCKER_CONTAINER_DETAILS_PROJECTOR,
  docker.DOCKER_INSPECT_PROJECTOR,
  docker.DOCKER_INSPECT_REDACTED_PROJECTOR,
  docker.DOCKER_CONTAINER_SHELL_PROJECTOR,
  docker.DOCKER_CONTEXT_LIST_PROJECTOR,
  docker.DOCKER_COMPOSE_LIST_PROJECTOR,
  kubernetes.KUBERNETES_RESOURCE_LIST_PROJECTOR,
  kubernetes.KUBERNETES_RESOURCE_PROJECTOR,
  kubernetes.KUBERNETES_WATCH_EVENTS_PROJECTOR,
  kubernetes.KUBERNETES_VERSION_PROJECTOR,
  kubernetes.KUBERNETES_SECRET_LINES_PROJECTOR,
  kubernetes.KUBERNETES_CONTEXT_LIST_PROJECTOR,
  kubernetes.KUBERNETES_SECRET_LIST_PROJECTOR,
  kubernetes.KUBERNETES_SECRET_METADATA_PROJECTOR,
  kubernetes.KUBERNETES_SECRET_REVEAL_PROJECTOR,
  kubernetes.KUBERNETES_SECRET_REVEAL_DECODED_PROJECTOR,
];

/** By id. Look a given name up with `ownRow`. */
export const PLUGIN_NATIVE_PROJECTORS: Readonly<Record<string, PluginNativeProjector>> = freezeTree(
  Object.fromEntries(PROJECTORS.map((projector) => [projector.id, projector])),
);
