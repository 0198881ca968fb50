import { isPluginLocalId } from '../../contracts/identity.ts';
import { isPluginOpaqueRef } from '../../contracts/refs.ts';
import {
  isSecretDraftValue,
  isSecretExpectation,
  isSecretSelectorWire,
  secretChangeOf,
} from '../../secrets/binding-wires.ts';
import { isSecretDraftCaptureDeclaration, isSecretDraftHandle } from '../../secrets/drafts.ts';
import { isCapturedSecretRef, isSecretRef } from '../../secrets/refs.ts';
import { isSecretDraftTestRequest, MAX_TIMEOUT_MS } from '../argument-primitives/http.ts';
import { argumentList, optional } from '../argument-primitives/shapes.ts';
import { DIALOG_DEADLINE_MS } from './dialogs.ts';
import { DEFAULT_BROKER_DEADLINE_MS, method } from './row.ts';

const transaction = isPluginOpaqueRef;
/** Where a secret is to be stored, and what must be there now. */
const COORDINATE = [isPluginLocalId, isSecretSelectorWire, isSecretExpectation] as const;

export const storage = {
  'storage.txAbort': method({ args: argumentList(transaction), refs: ['StorageTxRef'], detachable: true }),
  /** A clear needs no gesture, so the host asks for one only when it meets a draft. */
  'storage.txSecretApply': method({
    args: argumentList(transaction, secretChangeOf(isSecretDraftValue)),
    capability: 'secrets',
    refs: ['StorageTxRef', 'SecretDraftRef', 'SecretRef'],
  }),
  'storage.txSecretDelete': method({
    args: argumentList(transaction, isSecretRef),
    capability: 'secrets',
    refs: ['StorageTxRef', 'SecretRef'],
  }),
  'storage.txSecretStoreCaptured': method({
    args: argumentList(transaction, isCapturedSecretRef, ...COORDINATE),
    capability: 'secrets',
    refs: ['StorageTxRef', 'CapturedSecretRef', 'SecretRef'],
  }),
  'storage.txSecretImportResource': method({
    args: argumentList(transaction, isPluginOpaqueRef, ...COORDINATE),
    capability: 'secrets',
    refs: ['ActionContext', 'StorageTxRef', 'ResourceRef', 'SecretRef'],
    deadlineMs: DIALOG_DEADLINE_MS,
  }),
  /** The draft, the request that it goes into, and what may be read of the answer. */
  'secrets.testDraft': method({
    args: argumentList(isSecretDraftHandle, isSecretDraftTestRequest, optional(isSecretDraftCaptureDeclaration)),
    capability: 'secrets',
    also: ['http'],
    refs: ['ActionContext', 'SecretDraftRef'],
    deadlineMs: MAX_TIMEOUT_MS + DEFAULT_BROKER_DEADLINE_MS,
  }),
};
