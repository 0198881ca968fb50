/** What a terminal and the assistants of plugins hand each other. Nothing that an assistant says is believed. */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import type { TerminalLocationRef } from '#contracts/shared/terminal/locations.ts';
import type { PlatformId } from '../platform/workspace-path.ts';
import { selectRootForPath } from '../platform/workspace-roots.ts';
import { TERMINAL_POLICY } from './policy.ts';
import { sanitizeTerminalCommandProposal, type TerminalCommandProposal } from './proposals.ts';
import { redact } from './redaction.ts';

export const AGENT_RUN_CAPABILITIES = ['read-files', 'write-files', 'run-commands', 'network'] as const;
export type AgentRunCapability = (typeof AGENT_RUN_CAPABILITIES)[number];

/** Of an agent's name in the question before its run. */
const MAX_TITLE_CHARS = 120;

const limits = TERMINAL_POLICY.assistant;

/** Each is empty when the person does not share it. */
export interface TerminalSurroundings {
  readonly cwd: string;
  readonly shell: string;
  readonly platform: string;
}

/** A failed command as an assistant gets it: redacted and cut to size. */
export interface TerminalFailure extends TerminalSurroundings {
  readonly command: string;
  readonly exitCode: number | null;
  readonly output: string;
  readonly location?: TerminalLocationRef;
}

export interface TerminalIntent extends TerminalSurroundings {
  readonly text: string;
}

export interface TerminalSuggestion {
  readonly explanation: string;
  readonly proposal?: TerminalCommandProposal;
}

/** What an agent says of itself. */
export interface TerminalAgentRunProfile {
  readonly version: 1;
  readonly title: string;
  readonly capabilities: readonly AgentRunCapability[];
}

/** What the person confirms before a failure is handed to an agent. */
export interface TerminalAgentRunPlan extends TerminalAgentRunProfile {
  readonly pluginId: string;
  readonly providerGeneration: number;
  readonly command: string;
  readonly cwd: string;
  readonly locationHandle: string;
  readonly locationGeneration: number;
  readonly sendsOutput: boolean;
}

export interface TerminalTurn {
  readonly role: 'person' | 'agent';
  readonly text: string;
}

export interface TerminalFollowUp {
  readonly version: 1;
  readonly failure: TerminalFailure;
  readonly history: readonly TerminalTurn[];
  readonly question: string;
}

const withoutNul = (value: unknown): string => (typeof value === 'string' ? value.replaceAll('\0', '') : '');

/** Without `includeOutput` nothing but the command and its exit code is in it. */
export function buildFailureRequest(
  context: Omit<TerminalFailure, 'location'> & {
    readonly location?: TerminalLocationRef | undefined;
    readonly includeOutput: boolean;
  },
): { readonly failure: TerminalFailure; readonly redactions: number } {
  const { exitCode, cwd, shell, platform, location, includeOutput } = context;
  const command = redact(context.command, { typed: true });
  const bare = { command: command.text, exitCode, output: '', cwd: '', shell: '', platform: '' };
  if (!includeOutput) return { failure: bare, redactions: command.count };
  // Cut afterwards: a secret may begin before the cut.
  const { text, count } = redact(context.output, { typed: true });
  const output = text.slice(Math.max(0, text.length - limits.outputContextChars));
  return {
    failure: { ...bare, output, cwd, shell, platform, ...(location && { location: { ...location } }) },
    redactions: command.count + count,
  };
}

export function sanitizeTerminalSuggestion(value: unknown): TerminalSuggestion | undefined {
  if (!isPlainRecord(value)) return undefined;
  const explanation = withoutNul(value['explanation']).trim().slice(0, limits.cardAnswerChars);
  const proposal = sanitizeTerminalCommandProposal(value['proposal'], 'provider');
  return explanation === '' ? undefined : { explanation, ...(proposal && { proposal }) };
}

/** A repeated or unknown capability refuses the whole profile. */
export function sanitizeTerminalAgentRunProfile(value: unknown): TerminalAgentRunProfile | undefined {
  if (!isPlainRecord(value) || value['version'] !== 1 || !Array.isArray(value['capabilities'])) return undefined;
  const title = withoutNul(value['title']).replace(/\p{C}/gu, '').trim().slice(0, MAX_TITLE_CHARS);
  const named = value['capabilities'] as unknown[];
  const capabilities = [...new Set(named)].flatMap((name) => AGENT_RUN_CAPABILITIES.filter((known) => known === name));
  if (title === '' || capabilities.length === 0 || capabilities.length !== named.length) return undefined;
  return Object.freeze({ version: 1, title, capabilities: Object.freeze(capabilities) });
}

export function buildTerminalAgentRunPlan({
  profile,
  ...run
}: Omit<TerminalAgentRunPlan, keyof TerminalAgentRunProfile> & {
  readonly profile: TerminalAgentRunProfile;
}): TerminalAgentRunPlan {
  return Object.freeze({ version: 1, ...run, title: profile.title, capabilities: profile.capabilities });
}

/** What "always" allows: this plugin, with just these capabilities, in this folder. A title is anybody's to take. */
export function terminalAgentRunGrant(
  { pluginId, capabilities }: Pick<TerminalAgentRunPlan, 'pluginId' | 'capabilities'>,
  folder: string,
): string {
  return `${pluginId} (${capabilities.toSorted().join(' ')}) ${folder}`;
}

/** Its question and its turns are redacted. */
export function sanitizeTerminalFollowUp(value: unknown): TerminalFollowUp | undefined {
  if (!isPlainRecord(value) || !isPlainRecord(value['failure'])) return undefined;
  const shared = (text: unknown): string => redact(withoutNul(text), { typed: true }).text;
  const question = shared(value['question']).trim().slice(0, limits.intentChars);
  if (question === '') return undefined;
  const turns = (Array.isArray(value['history']) ? (value['history'] as unknown[]) : []).flatMap((turn) => {
    const { role, text } = isPlainRecord(turn) ? turn : { role: undefined, text: undefined };
    if ((role !== 'person' && role !== 'agent') || typeof text !== 'string') return [];
    return [Object.freeze({ role, text: shared(text).slice(0, limits.cardAnswerChars) })];
  });
  const history = Object.freeze(turns.slice(Math.max(0, turns.length - limits.followUpTurns)));
  return Object.freeze({ version: 1, failure: value['failure'] as unknown as TerminalFailure, history, question });
}

export interface WorkspacePlace {
  readonly cwd: string;
  readonly platform: PlatformId;
  readonly workspaceFolders: readonly string[];
}

/** The innermost of a window's folders that holds a directory. */
export function workspaceFolderOf({ cwd, platform, workspaceFolders }: WorkspacePlace): string | undefined {
  const selection = selectRootForPath(workspaceFolders, cwd, platform);
  return selection.state === 'selected' ? selection.root.path : undefined;
}
