/** The permission modes that an agent tool offers, and which of them a turn may ask for. */
import { hasOnlyKeys, isRecord } from '../records/members.ts';
import { text, textLike } from '../records/shapes.ts';

const MAX_OPTIONS = 64;

export interface AgentPermissionOption {
  readonly value: string;
  readonly label: string;
  readonly description: string | null;
  readonly allowed: boolean;
}

export interface AgentPermissionCatalogue {
  readonly id: string;
  readonly name: string;
  readonly current: string | null;
  /** Where the tool describes the current mode by words instead of naming one of the options. */
  readonly currentLabel?: string;
  readonly options: readonly AgentPermissionOption[];
}

/** Without blanks, since it travels in a tool's arguments. Codex begins its own with ":". */
export const isPermissionToken = textLike(/^[^\s\p{Cc}]+$/u, 128);
const isLabel = text(1, 1024);

function permissionOption(value: unknown): AgentPermissionOption | null {
  if (!isRecord(value) || !hasOnlyKeys(value, ['value', 'label', 'description', 'allowed'])) return null;
  const { value: token, label, description, allowed } = value;
  if (!isPermissionToken(token) || !isLabel(label) || typeof allowed !== 'boolean') return null;
  if (description !== null && !isLabel(description)) return null;
  return { value: token, label, description, allowed };
}

/** A copy of the catalogue, or null when it is not one. */
export function agentPermissionCatalogue(value: unknown): AgentPermissionCatalogue | null {
  if (!isRecord(value) || !hasOnlyKeys(value, ['id', 'name', 'current', 'currentLabel', 'options'])) return null;
  const { id, name, current, currentLabel, options } = value;
  if (!isPermissionToken(id) || !isLabel(name) || !(current === null || isPermissionToken(current))) return null;
  if (currentLabel !== undefined && !isLabel(currentLabel)) return null;
  if (!Array.isArray(options) || options.length > MAX_OPTIONS) return null;
  const copies: AgentPermissionOption[] = [];
  const seen = new Set<string>();
  for (const option of options) {
    const copy = permissionOption(option);
    if (!copy || seen.has(copy.value)) return null;
    seen.add(copy.value);
    copies.push(copy);
  }
  return { id, name, current, ...(currentLabel === undefined ? {} : { currentLabel }), options: copies };
}

/** Without a catalogue nothing is known to be safe, so only a turn that names no mode is accepted. */
export function agentPermissionAccepts(
  catalogue: AgentPermissionCatalogue | null | undefined,
  mode: string | undefined,
): boolean {
  if (mode === undefined) return true;
  return catalogue?.options.some(({ value, allowed }) => allowed && value === mode) ?? false;
}
