/** The names of views and of what belongs to them. Each kind has a prefix of its own, so none passes for another. */
import { sha256Hex } from '../../shared/json/sha256.ts';
import { isContributionId } from '../contracts/identity.ts';
import { isPluginRefHandle, mintPluginRefHandle } from '../contracts/refs.ts';

const RECORD_PREFIX = 'viewrec_';
const RUNTIME_PREFIX = 'viewrun_';
const PLUGIN_CONFIG_PROTECTED_DOCUMENT_PREFIX = 'protdoc_';
const IDENTITY_KEY = /^[ -~]{1,128}$/;
const INSTALLATION_TAG = /^inst_[0-9a-f]{32}$/;
const CONTRACT_DIGEST = /^sha256:[0-9a-f]{64}$/;

/** The id of a declared view, which is also the template id of its records. */
export const isPluginViewTemplateId = isContributionId;

/** The host's name for a view across restarts. It must never reach plugin code. */
export function mintPluginViewRecordId(): string {
  return RECORD_PREFIX + mintPluginRefHandle();
}

export function isPluginViewRecordId(value: unknown): value is string {
  return isMinted(value, RECORD_PREFIX);
}

/** The name by which one generation of a plugin knows a view. */
export function mintPluginViewRuntimeId(): string {
  return RUNTIME_PREFIX + mintPluginRefHandle();
}

export function isPluginViewRuntimeId(value: unknown): value is string {
  return isMinted(value, RUNTIME_PREFIX);
}

/** The `documentId` of a protected configuration document, which view state may never carry. */
export function mintPluginConfigProtectedDocumentIdentity(): string {
  return PLUGIN_CONFIG_PROTECTED_DOCUMENT_PREFIX + mintPluginRefHandle();
}

export function isPluginConfigProtectedDocumentIdentity(value: unknown): value is string {
  return isMinted(value, PLUGIN_CONFIG_PROTECTED_DOCUMENT_PREFIX);
}

/** Chosen by a plugin to find an open view again. */
export function isPluginViewIdentityKey(value: unknown): value is string {
  return typeof value === 'string' && IDENTITY_KEY.test(value);
}

/** What windows file an installation's views and texts under. Stored sessions hold it: it may never change. */
export function pluginViewInstallationTag(installationId: string): string {
  return `inst_${shortDigest('vorn.plugin-view-installation', installationId)}`;
}

export function isPluginViewInstallationTag(value: unknown): value is string {
  return typeof value === 'string' && INSTALLATION_TAG.test(value);
}

/** What the recovery records of a project carry, from its first folder as the session spells it. */
export function pluginDocumentProjectSessionId(folder: string | null): string {
  return folder === null ? 'project_none' : `project_${shortDigest('vorn.plugin-document-project', folder)}`;
}

/** What pins the contract of a visual or of a Markdown rule. */
export function isPluginViewContractDigest(value: unknown): value is string {
  return typeof value === 'string' && CONTRACT_DIGEST.test(value);
}

function isMinted(value: unknown, prefix: string): boolean {
  return typeof value === 'string' && value.startsWith(prefix) && isPluginRefHandle(value.slice(prefix.length));
}

function shortDigest(domain: string, name: string): string {
  return sha256Hex(`${domain}\0${name}`).slice(0, 32);
}
