/** The installed packages as one graph: what each declares, and what it refers to in others and in the product. */
import { pluginAgentContributionReferences } from '#contracts/plugin-api/agents/references.ts';
import { asText } from '#contracts/plugin-api/contracts/own.ts';
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import {
  pluginConfigTargets,
  type PluginDependency,
} from '#contracts/plugin-api/packages/dependencies/configuration.ts';
import {
  configTargetNodeId,
  hostServiceNodeId,
  pluginHostServiceGraphEdges,
  pluginHostServiceGraphNodes,
  type PluginManifestGraphEdge,
} from '#contracts/plugin-api/packages/dependencies/graph.ts';
import { pluginHostServices } from '#contracts/plugin-api/packages/dependencies/host-services.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginMarkdownRequirements } from '#contracts/plugin-api/views/markdown/requirements.ts';

export interface InstallationNode {
  readonly id: string;
  /** None for an external node. */
  readonly kind?: string;
  readonly label: string;
  readonly external: boolean;
}

export interface InstallationEdge extends PluginManifestGraphEdge {
  /** The package that declares the reference. */
  readonly pluginId: string;
  /** Its target must come before its source. */
  readonly ordering: boolean;
}

export interface PluginInstallationGraph {
  readonly nodes?: readonly InstallationNode[];
  readonly edges?: readonly InstallationEdge[];
}

export interface InstallationRow {
  readonly id: string;
  readonly manifest: PluginManifest;
}

const packageNodeId = (id: string): string => `package:${id}`;
const ownedNodeId = (pluginId: string, nodeId: string): string => `${packageNodeId(pluginId)}/${nodeId}`;
const agentNodeId = (owner: string, id: string): string => ownedNodeId(owner, `agent:${owner}/${id}`);

/** The installed package that a coordinate names. One that declares a publisher answers only to that publisher. */
function resolveInstalledProvider(
  rows: readonly InstallationRow[],
  coordinate: { readonly id: unknown; readonly publisher?: unknown },
): InstallationRow | undefined {
  const row = rows.find(({ id }) => id === asText(coordinate.id));
  const publisher = row?.manifest.publisher;
  return publisher === undefined || publisher === asText(coordinate.publisher ?? '') ? row : undefined;
}

/** Without `catalogue`, the product's known coordinates, every coordinate counts as there. */
export function pluginInstallationGraph(
  rows: readonly InstallationRow[],
  { catalogue }: { readonly catalogue?: Iterable<string> | undefined } = {},
): Required<PluginInstallationGraph> {
  const known = catalogue && new Set(catalogue);
  const nodes = new Map<string, InstallationNode>();
  const edges: InstallationEdge[] = [];
  const addNode = (id: string, kind: string, label: string): void =>
    void nodes.set(id, { id, kind, label, external: false });

  for (const { id, manifest } of rows) {
    addNode(packageNodeId(id), 'package', id);
    for (const node of pluginHostServiceGraphNodes(manifest))
      addNode(ownedNodeId(id, node.id), node.kind ?? '', node.label);
    for (const agent of manifest.contributes?.agentContributions ?? []) {
      addNode(agentNodeId(id, agent.id), 'agent', `${id}/${agent.id}`);
    }
  }
  for (const row of rows) {
    const { id: pluginId, manifest } = row;
    for (const edge of pluginHostServiceGraphEdges(manifest)) {
      const ends = { from: ownedNodeId(pluginId, edge.from), to: ownedNodeId(pluginId, edge.to) };
      edges.push({ ...edge, ...ends, pluginId, ordering: false });
    }
    edges.push(...serviceEdges(row, rows), ...agentEdges(row, nodes), ...markdownEdges(row, rows));
    for (const [reference, source] of requiredCoordinates(manifest)) {
      const to = `catalog:${reference}`;
      if (!known) nodes.set(to, { id: to, label: reference, external: true });
      else if (known.has(reference)) addNode(to, 'catalog', reference);
      const owned = ownedNodeId(pluginId, source);
      const from = nodes.has(owned) ? owned : packageNodeId(pluginId);
      const relation = { graph: 'installation-catalogue', slot: 'catalog', expects: 'catalog', ordering: false };
      edges.push({ ...relation, pluginId, from, to, reference });
    }
  }
  return { nodes: [...nodes.values()], edges };
}

/** A package can do without what it does not require, so that makes no edge which could dangle. */
function requiredCoordinates(manifest: PluginManifest): (readonly [coordinate: string, node: string])[] {
  const required = <Row extends PluginDependency>(rows: Row[]): Row[] => rows.filter((row) => row.required);
  return [
    ...required(pluginHostServices(manifest)).map((row) => [row.catalog, hostServiceNodeId(row.id)] as const),
    ...required(pluginConfigTargets(manifest)).map((row) => [row.catalog, configTargetNodeId(row.id)] as const),
  ].filter(([coordinate]) => coordinate !== '');
}

/** A requirement forces an order only when it can't be met in any other way. One that nobody meets waits for activation. */
function serviceEdges(
  { id: pluginId, manifest }: InstallationRow,
  rows: readonly InstallationRow[],
): InstallationEdge[] {
  return (manifest.services?.requires ?? []).flatMap(({ name, providerId, optional }) => {
    const wanted = canonicalPluginServiceName(name);
    const providers = rows.filter(
      (row) =>
        (providerId === undefined || row.id === providerId) &&
        row.manifest.services?.provides?.some((service) => canonicalPluginServiceName(service.name) === wanted),
    );
    return providers
      .filter(({ id }) => id !== pluginId)
      .map(({ id }) => ({
        graph: 'installation-services',
        pluginId,
        from: packageNodeId(pluginId),
        to: packageNodeId(id),
        slot: 'services.requires',
        reference: name,
        expects: 'package',
        ordering: optional !== true && providers.length === 1,
      }));
  });
}

/** A contribution that is not installed only makes the action that names it unavailable. */
function agentEdges(
  { id: pluginId, manifest }: InstallationRow,
  nodes: ReadonlyMap<string, InstallationNode>,
): InstallationEdge[] {
  return pluginAgentContributionReferences(manifest)
    .filter(({ owner, canonicalId }) => owner !== pluginId && nodes.has(ownedNodeId(owner, `agent:${canonicalId}`)))
    .map(({ owner, slot, reference }) => ({
      graph: 'installation-agents',
      pluginId,
      from: packageNodeId(pluginId),
      to: packageNodeId(owner),
      slot,
      reference,
      expects: 'package',
      ordering: false,
    }));
}

/** The rules of others that a package's Markdown wants. Without them it is drawn plainly. */
function markdownEdges(
  { id: pluginId, manifest }: InstallationRow,
  rows: readonly InstallationRow[],
): InstallationEdge[] {
  return pluginMarkdownRequirements(manifest).flatMap(({ id, provider }) => {
    const installed = resolveInstalledProvider(rows, provider);
    if (!installed || installed.id === pluginId) return [];
    return {
      graph: 'installation-markdown',
      pluginId,
      from: packageNodeId(pluginId),
      to: packageNodeId(installed.id),
      slot: 'contributes.markdownRequirements',
      reference: id,
      expects: 'package',
      ordering: false,
    };
  });
}
