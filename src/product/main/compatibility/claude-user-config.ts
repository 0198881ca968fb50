/** What the Claude tool's user configuration says about the open folders, without the secrets in it. */
import { realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { isSameFsPath } from '#core/main/platform/paths/comparable-path.ts';
import { COPY_BOUNDS, type ProjectorPath } from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_REDACTED } from '#core/shared/plugin-api/native/projectors/limits.ts';
import { PLACEHOLDER } from '#core/shared/terminal/redaction-rules.ts';
import { redact } from '#core/shared/terminal/redaction.ts';
import {
  CLAUDE_USER_CONFIG_ENVIRONMENT,
  CLAUDE_USER_CONFIG_KEEP,
  CLAUDE_USER_CONFIG_PROJECTOR,
} from '../../shared/claude-user-config-projector.ts';

/**
 * `text` and `name` limit the length of one string, the others the number of entries in a list.
 */
export const AGENT_ENVIRONMENT_PROJECTION_LIMITS = Object.freeze({
  /** Characters. */
  text: 4096,
  name: 256,
  servers: 64,
  args: 64,
  envKeys: 64,
  tools: 512,
  approvals: 64,
});

/** An open folder of the window. */
export interface WindowRoot {
  /**
   * Has to be resolved already, because it is compared with resolved keys of the file. An
   * unresolved link here would match only a key that is written the same way.
   */
  readonly realPath: string;
  /**
   * The only part of a root that goes into the result.
   */
  readonly ref: { readonly handle: string; readonly revision: string };
}

export type ProjectSection = readonly [root: WindowRoot, section: unknown];

/**
 * A field is null when the file has no string for it.
 */
export interface ClaudeMcpServer {
  readonly name: string;
  readonly type: string | null;
  readonly url: string | null;
  readonly command: string | null;
  readonly args: readonly string[];
  /**
   * Names only. The values of the variables are not copied.
   */
  readonly envKeys: readonly string[];
}

/**
 * Reads anything but a record as an empty one, so callers can reach into nested fields of a
 * malformed file without checking each level.
 */
function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {};
}

/**
 * True when the path is the start of the pattern, with `*` standing for any one segment:
 * `['servers', 'a']` begins `['servers', '*', 'url']`. A path longer than the pattern fails, as it
 * meets undefined there, and the empty path fits every pattern.
 */
function beginsWith(pattern: ProjectorPath, path: ProjectorPath): boolean {
  return path.every((segment, at) => pattern[at] === '*' || pattern[at] === segment);
}

function endsAt(patterns: readonly ProjectorPath[], path: ProjectorPath): boolean {
  return patterns.some((pattern) => pattern.length === path.length && beginsWith(pattern, path));
}

/** Why the projector's reply may not be used; null when it may. */
export function claudeUserConfigReplyIssue(reply: unknown): string | null {
  if (!isRecord(reply)) return 'reply_not_object';
  if (Object.keys(reply).some((name) => name !== 'config')) return 'reply_fields';
  // Counts over the whole reply, not per branch, so many small branches reach the limit too.
  let visited = 0;

  // Walks depth first and returns the first issue. The size check comes before everything else, so
  // the recursion ends at the depth limit. An issue is a fixed code and does not carry the value.
  function issueAt(value: unknown, path: ProjectorPath): string | null {
    visited += 1;
    if (visited > COPY_BOUNDS.maxNodes || path.length > COPY_BOUNDS.maxDepth) return 'reply_too_large';
    const holder = Array.isArray(value) || isRecord(value);
    // An object or array needs a kept pattern that goes on below it, a plain value one that ends
    // exactly there.
    const expected = holder
      ? CLAUDE_USER_CONFIG_KEEP.some((pattern) => pattern.length > path.length && beginsWith(pattern, path))
      : endsAt(CLAUDE_USER_CONFIG_KEEP, path);
    // The root has no position to match. If it is a bare value such as null, later steps read it
    // as an empty record.
    if (path.length > 0 && !expected) return 'reply_position';
    if (typeof value === 'string') {
      // Under an environment pattern the marker is the only string allowed. Any other means that
      // the value was not hidden, and the whole reply is refused.
      return value !== PLUGIN_NATIVE_REDACTED && endsAt(CLAUDE_USER_CONFIG_ENVIRONMENT, path)
        ? 'reply_env_value'
        : null;
    }
    if (!holder) return value === null || ['number', 'boolean'].includes(typeof value) ? null : 'reply_value';
    // For an array the keys are its indexes as strings, which `*` in a pattern matches.
    for (const [key, member] of Object.entries(value)) {
      const issue = issueAt(member, [...path, key]);
      if (issue) return issue;
    }
    return null;
  }

  return reply['config'] === undefined ? null : issueAt(reply['config'], []);
}

/** Of each folder, the first section whose key names it. */
export async function claudeProjectSections(copy: unknown, roots: readonly WindowRoot[]): Promise<ProjectSection[]> {
  const sections = new Map<WindowRoot, unknown>();

  // Gives the section to each folder that has none yet and that the path names. False means that
  // nothing was assigned, also when the folder already has its section.
  function take(path: string, section: unknown): boolean {
    const named = roots.filter((root) => !sections.has(root) && isSameFsPath(root.realPath, path));
    for (const root of named) sections.set(root, section);
    return named.length > 0;
  }

  for (const [key, section] of Object.entries(recordOf(recordOf(copy)['projects']))) {
    // Once each folder has its section, the remaining keys need no look at the disk.
    if (sections.size === roots.length) break;
    // A relative key would be resolved against the working directory of this process. An absolute
    // one is first tried as written, which spares the disk access when it matches.
    if (!isAbsolute(key) || take(key, section)) continue;
    // Keys are resolved one after another, since the order in the file decides which section is
    // the first. A path that cannot be resolved is skipped.
    const real = await realpath(key).catch(() => null);
    if (real !== null) take(real, section);
  }
  // Follows the order of the roots, not of the file, and leaves out folders without a section.
  return roots.filter((root) => sections.has(root)).map((root) => [root, sections.get(root)]);
}

/** Whether the argument after this one is a secret, as after "--token". */
function announcesSecret(argument: string | undefined): boolean {
  // Puts a sample value behind the argument and sees whether more gets hidden: `--token
  // some-value` has one secret, `--token` alone none. `--api-key=abcd1234` brings its own value,
  // so the argument after it stays visible.
  return argument !== undefined && redact(`${argument} some-value`).count > redact(argument).count;
}

/** Copies within the limits, and says whether anything was cut. */
export class Bounds {
  /**
   * Goes from false to true and not back, so one instance serves one projection and is read after
   * the last copy.
   */
  truncated = false;

  /** A secret in it is hidden first: a cut one would not be known. */
  text(value: unknown, max: number = AGENT_ENVIRONMENT_PROJECTION_LIMITS.text): string | null {
    if (typeof value !== 'string') return null;
    const { text } = redact(value);
    // Measured after hiding, so the length of the placeholder counts and not that of the secret.
    if (text.length > max) this.truncated = true;
    return text.slice(0, max);
  }

  list<Item>(values: readonly Item[], max: number): Item[] {
    if (values.length > max) this.truncated = true;
    return values.slice(0, max);
  }

  names(value: unknown, max: number): string[] {
    if (!Array.isArray(value)) return [];
    // Entries that are no strings or are empty go before the list is cut, so they take no places
    // from the others.
    const names = value.flatMap((name) => this.text(name, AGENT_ENVIRONMENT_PROJECTION_LIMITS.name) || []);
    return this.list(names, max);
  }

  servers(value: unknown): ClaudeMcpServer[] {
    const limits = AGENT_ENVIRONMENT_PROJECTION_LIMITS;
    return this.list(Object.entries(recordOf(value)), limits.servers).map(([name, entry]) => {
      const { type, url, httpUrl, command, args, env } = recordOf(entry);
      // Filtered before neighbours are compared. In `['--token', 7, 'x']` the argument before `x`
      // is then `--token`, and `x` is hidden.
      const given: string[] = Array.isArray(args) ? args.filter((argument) => typeof argument === 'string') : [];
      return {
        name: this.text(name, limits.name) ?? '',
        type: this.text(type, limits.name),
        url: this.text(url ?? httpUrl),
        command: this.text(command),
        args: this.list(given, limits.args).map((argument, at) =>
          announcesSecret(given[at - 1]) ? PLACEHOLDER : (this.text(argument) ?? ''),
        ),
        envKeys: this.list(
          Object.keys(recordOf(env)).map((key) => key.slice(0, limits.name)),
          limits.envKeys,
        ),
      };
    });
  }
}

export function projectClaudeUserConfig(copy: unknown, sections: readonly ProjectSection[]) {
  const bounds = new Bounds();
  const limits = AGENT_ENVIRONMENT_PROJECTION_LIMITS;
  const config = recordOf(copy);
  // Takes only `ref` from the root, so the path of the folder stays out of the result.
  const projects = sections.map(([{ ref }, section]) => {
    const project = recordOf(section);
    return {
      root: { handle: ref.handle, revision: ref.revision },
      allowedTools: bounds.names(project['allowedTools'], limits.tools),
      mcpServers: bounds.servers(project['mcpServers']),
      enabledMcpjsonServers: bounds.names(project['enabledMcpjsonServers'], limits.approvals),
      disabledMcpjsonServers: bounds.names(project['disabledMcpjsonServers'], limits.approvals),
    };
  });
  const { autoUpdates } = config;
  const installMethod = bounds.text(config['installMethod'], limits.name);
  // Like the steps above, done before the result is put together, so that `truncated` covers every
  // cut.
  const mcpServers = bounds.servers(config['mcpServers']);
  return freezeTree({
    exists: true,
    autoUpdates: typeof autoUpdates === 'boolean' ? autoUpdates : null,
    installMethod,
    mcpServers,
    projects,
    truncated: bounds.truncated,
  });
}

/** The configuration files of agent tools that a plugin may ask about, by projection. */
export const AGENT_ENVIRONMENT_PROJECTIONS = Object.freeze({
  'claude.user-config': Object.freeze({
    relativeFile: Object.freeze(['.claude.json']),
    absent: Object.freeze({ exists: false }),
    projector: CLAUDE_USER_CONFIG_PROJECTOR,
    replyIssue: claudeUserConfigReplyIssue,
    sections: claudeProjectSections,
    project: projectClaudeUserConfig,
  }),
});
