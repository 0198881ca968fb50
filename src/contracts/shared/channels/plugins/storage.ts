/**
 * A plugin's private data and declared secrets, as a window asks for them in its name. The principal comes first. A
 * refusal rejects with a text that begins with its code.
 */
import { isPluginOpaqueRef, isPluginRefHandle, type PluginRef } from '../../../plugin-api/contracts/refs.ts';
import {
  isLegacyAdoption,
  isSecretExpectation,
  isSecretSelectorWire,
} from '../../../plugin-api/secrets/binding-wires.ts';
import {
  isPluginSecretChangeWire,
  type PluginLegacyAdoption,
  type PluginSecretAdoption,
  type PluginSecretChangeWire as Change,
  type PluginSecretDestination as Destination,
  type PluginSecretImported,
  type PluginSecretsApplied,
  type PluginSecretSelector as Selector,
  type PluginSecretStaged as Staged,
  type PluginSecretWritten as Written,
} from '../../../plugin-api/secrets/changes.ts';
import { isPluginSecretDraftIngress, type PluginSecretDraftIngress } from '../../../plugin-api/secrets/drafts.ts';
import type {
  PluginSecretDraftProjection,
  PluginStorageSettingsProjection,
} from '../../../plugin-api/secrets/projections.ts';
import { isSecretRef, type CapturedSecretRef, type SecretRef } from '../../../plugin-api/secrets/refs.ts';
import {
  PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES,
  type PluginStorageCommit,
  type PluginStorageEntry,
} from '../../../plugin-api/storage/transactions.ts';
import { event, request } from '../channel.ts';
import { list, oneOf, optional, parsedLater, proved, text } from '../checks.ts';
import { pluginPrincipal as principal, type PluginPrincipal as Principal } from '../principal.ts';
import { secretDraft } from '../received.ts';

const handle = proved(isPluginRefHandle, 'a handle');
const ref = proved(isPluginOpaqueRef, 'a ref');
const secretRef = proved(isSecretRef, 'a SecretRef');
const change = proved(isPluginSecretChangeWire, 'a secret change');
const selector = proved(isSecretSelectorWire, 'a selector');
const name = text({ min: 1, max: 256 });
const destination = [name, selector, proved(isSecretExpectation, 'an expectation')] as const;
/** Whether it is a storage path is the transaction's question. */
const location = text({ max: 4096 });
/** Answered also when the window has left its project or the plugin has been switched off. */
const CLOSING = { binding: 'window' } as const;

type InTransaction<Rest extends unknown[], Answer> = (principal: Principal, txId: string, ...rest: Rest) => Answer;

export const pluginStorageChannels = {
  pluginStorageRevision: request<(principal: Principal) => string>('plugin-storage:revision', [principal]),
  /** Answers the transaction's id. */
  pluginStorageBegin: request<(principal: Principal, expected: string) => string>('plugin-storage:begin', [
    principal,
    name,
  ]),
  pluginStorageRead: request<InTransaction<[path: string], string | null>>('plugin-storage:read', [
    principal,
    handle,
    location,
  ]),
  pluginStorageList: request<InTransaction<[path: string], PluginStorageEntry[]>>('plugin-storage:list', [
    principal,
    handle,
    location,
  ]),
  pluginStorageWrite: request<InTransaction<[path: string, text: string], void>>('plugin-storage:write', [
    principal,
    handle,
    location,
    text(),
  ]),
  /** Whether a file was there. */
  pluginStorageRemove: request<InTransaction<[path: string], boolean>>('plugin-storage:remove', [
    principal,
    handle,
    location,
  ]),
  /** Another scope than the manifest's ends the transaction. */
  pluginStorageSetSetting: request<InTransaction<[key: string, value: unknown, scope?: 'project' | 'machine'], void>>(
    'plugin-storage:set-setting',
    [principal, handle, name, parsedLater(), optional(oneOf('project', 'machine'))],
  ),
  pluginStorageCommit: request<InTransaction<[], PluginStorageCommit>>('plugin-storage:commit', [principal, handle]),
  pluginStorageAbort: request<InTransaction<[], void>>('plugin-storage:abort', [principal, handle], CLOSING),
};

/** The window spends the person's gesture before it sends a draft or asks for an import. */
export const pluginSecretChannels = {
  /** Null while the slot holds nothing. */
  pluginSecretRef: request<(principal: Principal, slotId: string, selector: Selector) => SecretRef | null>(
    'plugin-secrets:ref',
    [principal, name, selector],
  ),
  /** All or none. They belong to one scope and folder. */
  pluginSecretApplyMany: request<(principal: Principal, changes: readonly Change[]) => PluginSecretsApplied>(
    'plugin-secrets:apply-many',
    [principal, list(change, PLUGIN_STORAGE_TX_MAX_SECRET_CHANGES)],
  ),
  pluginSecretRevertApply: request<(principal: Principal, revision: string) => 'reverted' | 'conflict'>(
    'plugin-secrets:revert-apply',
    [principal, handle],
  ),
  pluginSecretDeleteRef: request<(principal: Principal, ref: SecretRef) => Written>('plugin-secrets:delete-ref', [
    principal,
    secretRef,
  ]),
  pluginSecretStoreCaptured: request<
    (principal: Principal, captured: CapturedSecretRef, ...to: Destination) => Written
  >('plugin-secrets:store-captured', [principal, ref, ...destination]),
  pluginSecretCloseCaptured: request<(principal: Principal, captured: CapturedSecretRef) => void>(
    'plugin-secrets:close-captured',
    [principal, ref],
    CLOSING,
  ),
  /** Asks the person, and keeps the file's content for a later change of exactly this destination. */
  pluginSecretImportDraft: request<
    (principal: Principal, resource: PluginRef, ...to: Destination) => PluginSecretImported
  >('plugin-secrets:import-draft', [principal, ref, ...destination]),
  pluginSecretImportResource: request<(principal: Principal, resource: PluginRef, ...to: Destination) => Written>(
    'plugin-secrets:import-resource',
    [principal, ref, ...destination],
  ),
  pluginSecretCloseImported: request<(principal: Principal, handle: string) => void>(
    'plugin-secrets:close-imported',
    [principal, handle],
    CLOSING,
  ),
  /** Moves a free key into an empty slot. */
  pluginSecretAdoptLegacy: request<
    (
      principal: Principal,
      key: string,
      slotId: string,
      selector: Selector,
      adoption?: PluginLegacyAdoption,
    ) => PluginSecretAdoption
  >('plugin-secrets:adopt-legacy', [
    principal,
    name,
    name,
    selector,
    optional(proved(isLegacyAdoption, 'an adoption')),
  ]),

  pluginSecretTxApply: request<InTransaction<[change: Change], Staged>>('plugin-secrets:tx-apply', [
    principal,
    handle,
    change,
  ]),
  pluginSecretTxDelete: request<InTransaction<[ref: SecretRef], Staged>>('plugin-secrets:tx-delete', [
    principal,
    handle,
    secretRef,
  ]),
  pluginSecretTxStoreCaptured: request<InTransaction<[captured: CapturedSecretRef, ...to: Destination], Staged>>(
    'plugin-secrets:tx-store-captured',
    [principal, handle, ref, ...destination],
  ),
  pluginSecretTxImportResource: request<InTransaction<[resource: PluginRef, ...to: Destination], Staged>>(
    'plugin-secrets:tx-import-resource',
    [principal, handle, ref, ...destination],
  ),
};

/** Between a window and the host's side of one container session, which `generation` names. */
export const pluginStorageSessionChannels = {
  pluginSecretDraftIngress: request<
    (principal: Principal, generation: string, update: PluginSecretDraftIngress) => void
  >('plugin-secrets:draft-ingress', [principal, name, proved(isPluginSecretDraftIngress, 'a draft update')]),
  onPluginSecretDraftState: event<PluginSecretDraftProjection>('plugin-secrets:draft-state', {
    filter: secretDraft,
  }),
  onPluginStorageSettings: event<PluginStorageSettingsProjection>('plugin-storage:settings'),
};
