/** The answers to what a server asks of its client. */
import { basename } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { LSP_METHOD_NOT_FOUND } from '#contracts/shared/lsp/records.ts';
import { failureText } from '#core/shared/text/failure-text.ts';

export interface ServerRequestHooks {
  /** Asked first; its result may be a promise. */
  onRequest?(method: string, params: unknown): { readonly handled: boolean; readonly result?: unknown };
  /** One value for each item of "workspace/configuration". */
  configuration?(items: readonly unknown[]): unknown;
  /** Answers whether the window applied the edit. */
  applyEdit?(edit: unknown, label: string | undefined): Promise<boolean>;
}

export type ServerReply =
  | { readonly result: unknown }
  | { readonly error: { readonly code: number; readonly message: string } };

const INTERNAL_ERROR = -32603;

/** Registrations are not recorded, and the window asks again on its own schedule. */
const ACKNOWLEDGED = new Set([
  'client/registerCapability',
  'client/unregisterCapability',
  'window/workDoneProgress/create',
  'window/showMessageRequest',
  'workspace/diagnostic/refresh',
  'workspace/semanticTokens/refresh',
  'workspace/inlayHint/refresh',
  'workspace/codeLens/refresh',
  // Follows an extraction, whose command fails if this is refused. The window offers the renaming by itself.
  '_typescript.rename',
]);

/** A folder as the protocol names it. */
export function workspaceFolderOf(folder: string): { uri: string; name: string } {
  return { uri: pathToFileURL(folder).href, name: basename(folder) };
}

/** Never rejects: a server always gets its answer. */
export async function handleServerRequest(
  method: string,
  params: unknown,
  hooks: ServerRequestHooks,
  workspaceFolders: readonly string[],
): Promise<ServerReply> {
  const members = isPlainRecord(params) ? params : {};
  if (method === 'workspace/applyEdit') return { result: await answerApplyEdit(members, hooks) };
  try {
    const hooked = hooks.onRequest?.(method, params);
    if (hooked?.handled) return await replyWith(hooked.result);
  } catch {
    return { error: { code: INTERNAL_ERROR, message: `Server request handler failed: ${method}` } };
  }
  if (method === 'workspace/configuration') return { result: configurationOf(members['items'], hooks) };
  if (method === 'workspace/workspaceFolders') return { result: workspaceFolders.map(workspaceFolderOf) };
  if (ACKNOWLEDGED.has(method)) return { result: null };
  return { error: { code: LSP_METHOD_NOT_FOUND, message: `Unsupported server request: ${method}` } };
}

async function replyWith(result: unknown): Promise<ServerReply> {
  try {
    return { result: (await result) ?? null };
  } catch (error) {
    return { error: { code: INTERNAL_ERROR, message: failureText(error) } };
  }
}

function configurationOf(given: unknown, hooks: ServerRequestHooks): unknown[] {
  const items: unknown[] = Array.isArray(given) ? given : [];
  try {
    const values = hooks.configuration?.(items);
    if (Array.isArray(values) && values.length === items.length) return values;
  } catch (error) {
    console.warn('[lsp] the configuration of a server could not be read', error);
  }
  return items.map(() => ({}));
}

async function answerApplyEdit(
  { edit, label }: Record<string, unknown>,
  hooks: ServerRequestHooks,
): Promise<{ applied: boolean; failureReason?: string }> {
  if (hooks.applyEdit === undefined || edit == null)
    return { applied: false, failureReason: 'Workspace edits are unavailable' };
  try {
    const applied = await hooks.applyEdit(edit, typeof label === 'string' ? label : undefined);
    return applied ? { applied } : { applied, failureReason: 'The editor declined the workspace edit' };
  } catch (error) {
    return { applied: false, failureReason: failureText(error) };
  }
}
