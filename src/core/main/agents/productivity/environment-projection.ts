/** What plugins may see of agent tools' own configuration files: small values, made in a process of their own. */
import { statSync } from 'node:fs';
import { open, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { AgentEnvironmentAnswer } from '#contracts/shared/channels/agents/environment.ts';
import { isRecord } from '#contracts/shared/records/members.ts';
import type { PluginNativeProjector } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_PROJECTOR_LIMITS } from '#core/shared/plugin-api/native/projectors/limits.ts';
import { errorCode } from '../../filesystem/file-errors.ts';
import type { NativeProjectorClient } from '../../plugin-host/runtime/native/contract.ts';

/** An open folder of the window, as its plugins hold it. */
export interface EnvironmentRoot {
  readonly realPath: string;
  readonly ref: PluginRef;
}

export interface AgentEnvironmentProjection {
  /** Below the home directory. */
  readonly relativeFile: readonly string[];
  /** The answer where there is no file, or none that can be read. */
  readonly absent: unknown;
  readonly projector: PluginNativeProjector;
  /** Null for a reply that may be used. */
  replyIssue(dto: unknown): string | null;
  /** The parts of the configuration that belong to the window's folders, for this row's `project` alone. */
  sections(config: unknown, roots: readonly EnvironmentRoot[]): Promise<readonly unknown[]>;
  project(config: unknown, sections: readonly unknown[]): unknown;
}
export type AgentEnvironmentCatalogue = Readonly<Record<string, AgentEnvironmentProjection>>;

const INPUT_BYTES = PLUGIN_NATIVE_PROJECTOR_LIMITS.inputBytes;

const refused = (code: string): AgentEnvironmentAnswer => Object.freeze({ ok: false, code });
const answered = (value: unknown): AgentEnvironmentAnswer => Object.freeze({ ok: true, value });

/** Null unless there is such a file, perhaps through a link. */
export function agentEnvironmentSourceFile(
  id: string,
  home: string,
  catalogue: AgentEnvironmentCatalogue,
): string | null {
  const row = ownRow(catalogue, id);
  if (!row) return null;
  const file = path.join(home, ...row.relativeFile);
  try {
    return statSync(file).isFile() ? file : null;
  } catch {
    return null;
  }
}

/** From the start of the file, and one byte more than the limit when there are as many. */
export async function boundedBytes(handle: Pick<FileHandle, 'read'>, limit: number): Promise<Buffer> {
  const buffer = Buffer.alloc(limit + 1);
  let filled = 0;
  while (filled < buffer.length) {
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}

/** Null for bytes that are no text. The bytes may hold secrets, and don't stay. */
function decodedOnce(bytes: Buffer): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return null;
  } finally {
    bytes.fill(0);
  }
}

type Source = { readonly text: string | null } | { readonly code: string };

async function readSource(file: string): Promise<Source> {
  let handle: FileHandle;
  try {
    handle = await open(file, 'r');
  } catch (error) {
    const isAbsent = ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '');
    return isAbsent ? { text: null } : { code: 'projection_source_invalid' };
  }
  try {
    const status = await handle.stat();
    if (!status.isFile()) return { code: 'projection_source_invalid' };
    if (status.size > INPUT_BYTES) return { code: 'projection_input_too_large' };
    const bytes = await boundedBytes(handle, INPUT_BYTES);
    const isTooLarge = bytes.length > INPUT_BYTES;
    const text = decodedOnce(bytes);
    return isTooLarge ? { code: 'projection_input_too_large' } : { text };
  } catch {
    return { code: 'projection_source_invalid' };
  } finally {
    await handle.close().catch(() => undefined);
  }
}

export async function readAgentEnvironmentProjection(
  id: string,
  roots: readonly EnvironmentRoot[],
  { home, parser }: { readonly home: string; readonly parser: NativeProjectorClient | undefined },
  catalogue: AgentEnvironmentCatalogue,
): Promise<AgentEnvironmentAnswer> {
  const row = ownRow(catalogue, id);
  if (!row) return refused('projection_unknown');
  const source = await readSource(path.join(home, ...row.relativeFile));
  if ('code' in source) return refused(source.code);
  if (source.text === null) return answered(row.absent);

  const reply = await Promise.try(() => parser?.project(row.projector, source.text!)).catch(() => undefined);
  if (!reply) return refused('projection_unavailable');
  if (!reply.ok) return reply.code === 'projection_malformed' ? answered(row.absent) : refused(reply.code);
  const { dto, sets, entities } = reply;
  if (sets.length > 0 || entities.length > 0 || row.replyIssue(dto) !== null) {
    return refused('projection_reply_invalid');
  }
  const config = isRecord(dto) ? dto['config'] : undefined;
  return answered(row.project(config, await row.sections(config, roots)));
}
