/*
 * Finds the host's own action for an IDE command among the contributed rows, and makes a short
 * label for the documents of an origin. Both work on their arguments alone and answer null or an
 * empty text where nothing fits.
 */
import { RESERVED_AGENT_CONTRIBUTION_OWNER } from '#contracts/plugin-api/agents/host-contributions.ts';
import { IDE_ASSISTANT_SUBJECT } from '#contracts/plugin-api/agents/ide-assistants.ts';
import type { IdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import type { AgentContributionDescriptor } from '../contributions/contract.ts';

const MAX_NAME = 160;

/** The one builtin action that serves a command; null where none or several do. */
export function coreIdeActionContribution(
  commandId: string,
  rows: readonly AgentContributionDescriptor[],
): AgentContributionDescriptor | null {
  const [row, ...others] = rows.filter(({ pluginId, kind, actionDefinition, config }) => {
    // The array check matters: on a plain string, includes would also accept a part of a command
    // id.
    const commands: unknown = config?.['commands'];
    return (
      pluginId === RESERVED_AGENT_CONTRIBUTION_OWNER &&
      kind === 'agent.action@1' &&
      actionDefinition?.subjects.some(({ schemaId }) => schemaId === IDE_ASSISTANT_SUBJECT.schemaId) &&
      Array.isArray(commands) &&
      commands.includes(commandId)
    );
  });
  return row && others.length === 0 ? row : null;
}

/** "report.md +2" for three documents. */
export function subjectDisplay({ documents: [first, ...others] }: Pick<IdeRuntimeOrigin, 'documents'>): string {
  if (!first) return '';
  const name = first.uri
    .replace(/[?#].*$/s, '')
    .split(/[/\\]/)
    .at(-1)!;
  // Decoded only after the split, so "a%2Fb.md" stays one name, and before the cleanup, so an
  // encoded line feed becomes a space too.
  const shown = decoded(name)
    // oxlint-disable-next-line no-control-regex
    .replaceAll(/[\u0000-\u001f\u007f]+/g, ' ')
    .trim()
    .slice(0, MAX_NAME);
  return shown !== '' && others.length > 0 ? `${shown} +${others.length}` : shown;
}

/**
 * A stray percent sign, as in "100%.md", makes decoding throw; the name is then kept as written.
 */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
