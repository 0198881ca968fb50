/** From a plugin's declaration to what its visual may be shown. */
import { createHash } from 'node:crypto';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { pluginVisualSlotFit } from '#contracts/plugin-api/media/visual-verdicts.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import {
  type CompiledPluginVisualContract,
  compilePluginVisualContract,
} from '#contracts/plugin-api/views/visuals/contract.ts';
import type { PluginVisualDeclaration } from '#contracts/plugin-api/views/visuals/declarations.ts';
import {
  PLUGIN_VISUAL_GATE_CODES as GATE,
  PLUGIN_VISUAL_RESOURCE_CODES as RESOURCE,
} from '#contracts/plugin-api/views/visuals/refusals.ts';
import type { VisualRefusal } from '#contracts/shared/channels/plugins/visuals.ts';
import type { VisualHostPorts, VisualOwner } from './contract.ts';
import { refused } from './refusal.ts';
import type { VisualSlotFill } from './serving.ts';

export interface DeclaredVisual {
  readonly ok: true;
  readonly manifest: PluginManifest;
  readonly contract: CompiledPluginVisualContract;
}

/**
 * Tells a plugin with no visuals at all from one that merely lacks this id, each with its own
 * code.
 */
function gatePluginVisual(
  manifest: PluginManifest,
  pluginId: string,
  visualId: string,
): { readonly ok: true; readonly row: PluginVisualDeclaration } | VisualRefusal {
  const rows = manifest.contributes?.visuals ?? [];
  if (rows.length === 0) return refused(GATE.absent, `${pluginId} declares no visuals`);
  const row = rows.find(({ id }) => id === visualId);
  return row ? { ok: true, row } : refused(GATE.undeclared, `${pluginId} declares no visual ${visualId}`);
}

/**
 * Each step depends on the one before: the manifest names the row, the row names the asset and its
 * digest, and only bytes that match that digest are parsed and compiled. Failures come back as
 * refusals with a code of their own, so a caller can tell a missing contract from a changed or
 * malformed one.
 */
export async function readPluginVisualContract(
  ports: Pick<VisualHostPorts, 'manifest' | 'readAsset'>,
  pluginId: string,
  visualId: string,
): Promise<DeclaredVisual | VisualRefusal> {
  const manifest = ports.manifest(pluginId);
  if (!manifest) return refused(GATE.absent, `${pluginId} holds no admitted manifest`);
  const gated = gatePluginVisual(manifest, pluginId, visualId);
  if (!gated.ok) return gated;
  const { row } = gated;
  // A read that fails is treated like an asset that isn't there.
  const bytes = await ports.readAsset(pluginId, row.contract).catch(() => null);
  if (!bytes) return refused('visual_contract_missing', `${row.contract} is not in the package`);
  // The strings are compared whole, so the manifest must write the digest with the `sha256:`
  // prefix and in lowercase hex.
  if (`sha256:${createHash('sha256').update(bytes).digest('hex')}` !== row.contractDigest) {
    return refused('visual_contract_digest', `${row.contract} does not match the digest its manifest names`);
  }
  let parsed: unknown;
  try {
    // With `fatal`, bytes that aren't valid UTF-8 throw and are refused like broken JSON, instead
    // of being replaced by substitute characters.
    parsed = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return refused('visual_contract_malformed', `${row.contract} is not JSON`);
  }
  const compiled = compilePluginVisualContract(row, parsed, { capabilities: manifest.capabilities });
  if ('contract' in compiled) return { ok: true, manifest, contract: compiled.contract };
  // The fallbacks also cover an empty code or detail, since `||` is used.
  return refused(compiled.code || 'visual_contract_invalid', compiled.detail || row.id);
}

/** The fills carry no bytes: a slot is read anew whenever the page asks for it. */
export async function fillPluginVisualSlots(
  ports: Pick<VisualHostPorts, 'readResource'>,
  contract: CompiledPluginVisualContract,
  { windowId, pluginId }: VisualOwner,
  resources: Readonly<Record<string, PluginRef>> = {},
): Promise<{ readonly ok: true; readonly fills: readonly VisualSlotFill[] } | VisualRefusal> {
  // All or nothing: the first slot that fails refuses the whole set, and the fills gathered before
  // it are dropped.
  const fills: VisualSlotFill[] = [];
  for (const [slotId, { handle, revision }] of Object.entries(resources)) {
    // The ref is rebuilt from its two fields, so nothing else the caller put on it travels on. A
    // slot the contract doesn't declare gets a limit of 0 bytes.
    const [ref, maxBytes] = [{ handle, revision }, ownRow(contract.resources, slotId)?.maxBytes ?? 0];
    const bytes = await ports.readResource(windowId, pluginId, ref, maxBytes).catch(() => null);
    if (bytes === 'too-large') return refused(RESOURCE.tooLarge, `${slotId} is past ${maxBytes} bytes`);
    if (!bytes) return refused(RESOURCE.unavailable, `${slotId} holds no snapshot of this package`);
    // The bytes are read here only to check the fit and learn the media type; the fill keeps the
    // ref and the limit.
    const fit = pluginVisualSlotFit(contract, slotId, bytes);
    if (!fit.ok) return refused(fit.code, `${slotId}: ${fit.detail}`);
    fills.push(Object.freeze({ slotId, ref, mediaType: fit.mediaType, maxBytes }));
  }
  return { ok: true, fills };
}
