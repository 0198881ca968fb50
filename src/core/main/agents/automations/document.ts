/** An automation's file: a YAML header between lines of "---", then the prompt. */
import { hash } from 'node:crypto';

import { isMap, parseDocument } from 'yaml';

import { AGENT_AUTOMATION_LIMITS as LIMITS } from '#contracts/plugin-api/agents/automations/limits.ts';
import {
  automationText,
  isAutomationAgentName,
  isAutomationId,
  isAutomationOutput,
  isAutomationTools,
  isAutomationWorkspaceMode,
  type AgentAutomation,
  type AgentAutomationOutput,
  type AgentAutomationScope,
} from '#contracts/plugin-api/agents/automations/records.ts';
import {
  parseAgentAutomationSchedule,
  type AgentAutomationSchedule,
} from '#contracts/plugin-api/agents/automations/schedule.ts';
import { utf8TextWithin } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { hasOnlyKeys, isRecord } from '#contracts/shared/records/members.ts';

/**
 * Turns the text of a document into a checked definition with a digest, or throws an error whose
 * message is a code. The header ends at the first line that is just three hyphens, so later ones
 * belong to the prompt. Title, workspace mode, tools and output are brought to one form before the
 * digest is taken, so that two spellings of one meaning don't count as a change. The search for a
 * declared title works on plain lines, without the YAML parser, and so still has an answer for a
 * document that was refused.
 */
const DOCUMENT = /^---\r?\n((?:[^\n]*\n)*?)---(?:\r?\n|$)/;
/**
 * A directive such as %YAML could override the version that readHeader sets. The test goes line by
 * line, so it also refuses a percent sign that starts a line within a longer text.
 */
const DIRECTIVE = /^\s*%/m;
const KEYS = ['title', 'schedule', 'agent', 'model', 'workspaceMode', 'workspace', 'tools', 'output'];
const isText = automationText();

/** The message of the error is the code that the person's list shows. */
function refuse(code: string): never {
  throw new Error(code);
}

export function parseAutomationSchedule(schedule: unknown): AgentAutomationSchedule {
  return parseAgentAutomationSchedule(schedule) ?? refuse('automation_schedule_invalid');
}

/**
 * The order of the checks matters where a document has several mistakes: the first one found is
 * the only code shown.
 */
export function parseAgentAutomation(id: string, scope: AgentAutomationScope, source: string): AgentAutomation {
  if (!isAutomationId(id) || !utf8TextWithin(source, LIMITS.fileBytes)) refuse('automation_file_invalid');
  const document = DOCUMENT.exec(source) ?? refuse('automation_frontmatter_missing');
  const header = readHeader(document[1] ?? '');

  const workspaceMode = workspaceModeOf(header);
  // The defaults stand in for absent keys only. "title:" with nothing after it gives null, which
  // goes on to the text check and is not replaced by the id.
  const { title = id, schedule, agent, model, tools = [] } = header;
  if (!isText(schedule) || !isAutomationAgentName(agent) || !isAutomationAgentName(model) || !isText(title)) {
    refuse('automation_frontmatter_invalid');
  }
  // The result is dropped, as the definition keeps the schedule as written. The call makes a bad
  // schedule fail here and not first when it is enabled.
  parseAutomationSchedule(schedule);
  if (!isAutomationTools(tools)) refuse('automation_tools_invalid');
  const prompt = source.slice(document[0].length).trim();
  if (prompt === '' || !utf8TextWithin(prompt, LIMITS.promptBytes)) refuse('automation_prompt_invalid');

  // The digest is over these members in this order.
  const definition = {
    id,
    scope,
    title,
    schedule,
    agent,
    model,
    workspaceMode,
    tools: [...new Set(tools)].sort(),
    output: outputOf(header['output']),
    prompt,
  };
  // Tools are sorted and without duplicates by now, so "b, a, b" and "a, b" give the same digest
  // and a mere reordering does not withdraw consent.
  const digest = hash('sha256', `vorn.agent-automation.v1\0${JSON.stringify(definition)}`);
  return { ...definition, digest: `sha256:${digest}` };
}

function readHeader(text: string): Record<string, unknown> {
  if (DIRECTIVE.test(text)) refuse('automation_frontmatter_invalid');
  const yaml = parseDocument(text, { version: '1.2', schema: 'core', uniqueKeys: true, merge: false });
  if (yaml.errors.length > 0 || yaml.warnings.length > 0) refuse('automation_frontmatter_invalid');
  // With a limit of zero an alias makes this throw. That error has no code of ours, so the
  // catalogue shows its general one.
  const header: unknown = yaml.toJS({ maxAliasCount: 0 });
  // An empty header has no map as its contents and is refused here as well.
  if (!isMap(yaml.contents) || !isRecord(header) || !hasOnlyKeys(header, KEYS)) {
    refuse('automation_frontmatter_invalid');
  }
  return header;
}

function workspaceModeOf({ workspaceMode, workspace }: Record<string, unknown>): AgentAutomation['workspaceMode'] {
  const isGiven = (value: unknown): boolean => value !== undefined && value !== null && value !== '';
  // Both keys name one setting. Filling in both is refused even where they agree.
  if (isGiven(workspaceMode) && isGiven(workspace)) refuse('automation_workspace_ambiguous');
  const mode = workspaceMode ?? workspace;
  return isAutomationWorkspaceMode(mode) ? mode : refuse('automation_workspace_mode_not_enforceable');
}

function outputOf(value: unknown): AgentAutomationOutput {
  // A bare text is short for a file: "notes/a.md" becomes kind "file" with that path, and both
  // spellings give the same digest.
  const written = typeof value === 'string' ? { kind: 'file', path: value } : value;
  const output = isRecord(written) ? normalOutput(written) : written;
  return isAutomationOutput(output) ? output : refuse('automation_output_invalid');
}

/** In the order that the digest needs. A member that doesn't belong stays, and is refused. */
function normalOutput({ kind, path, title, epicId, ...others }: Record<string, unknown>): Record<string, unknown> {
  // Backslashes become slashes, so a path has one digest on each platform. An empty epicId is
  // dropped for a tracker only; elsewhere it stays for the check to judge.
  return {
    kind,
    ...(path !== undefined && { path: typeof path === 'string' ? path.replaceAll('\\', '/') : path }),
    ...(title !== undefined && { title }),
    ...(epicId !== undefined && (epicId !== '' || kind !== 'tracker') && { epicId }),
    ...others,
  };
}

/** The title of a document that may be wrong in all else. */
export function declaredAutomationTitle(source: string): string | null {
  const [first, ...lines] = source.split(/\r?\n/);
  // Looser than the parser: a line that merely begins with three hyphens also ends the header.
  const end = lines.findIndex((line) => line.startsWith('---'));
  if (first !== '---' || end < 0) return null;
  const values = lines.slice(0, end).map((line) => /^title:[ \t]*([^ \t].*)$/.exec(line)?.[1]);
  const value = values.find((title) => title !== undefined)?.replace(/[ \t]+$/, '');
  // Takes off one pair of quotes, and only if both ends have the same kind. Escapes within them
  // stay as written.
  const title = value?.replace(/^(["'])(.*)\1$/, '$2');
  // eslint-disable-next-line no-control-regex -- these are what it refuses
  return isText(title) && !/[\0-\x1f\x7f]/.test(title) ? title : null;
}
