/*
 * Runs a made-up configuration file through the whole projection: the native projector reduces it
 * to a reply, the reply is checked, its project sections are matched to open folders, and the
 * result is projected. Later tests take the reply check and `Bounds` by themselves, with replies
 * written by hand. The folders exist on disk because matching has to resolve a symbolic link.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeFolder } from '#test/driver/fixture.ts';
import { projectNativeOutput } from '#runtime/native-projector/projection.ts';
import { AGENT_ENVIRONMENT_PROJECTION_LIMITS, AGENT_ENVIRONMENT_PROJECTIONS, Bounds } from './claude-user-config.ts';

const { projector, replyIssue, sections, project } = AGENT_ENVIRONMENT_PROJECTIONS['claude.user-config'];

/**
 * Throws the projector's code, so that a refused file fails the test with its reason.
 */
function replyTo(file: unknown): any {
  const result = projectNativeOutput(projector, JSON.stringify(file));
  if (!result.ok) throw new Error(result.code);
  return result.dto;
}

function root(realPath: string) {
  return { realPath, ref: { handle: `of ${realPath}`, revision: '1' } };
}

test('a window is shown the parts of its own folders, and no secret', async () => {
  const folder = makeFolder({ 'a/x': '', 'b/x': '', 'c/x': '' });
  const [a, b, c] = ['a', 'b', 'c'].map((name) => join(folder, name)) as [string, string, string];
  symlinkSync(b, join(folder, 'link'));
  const reply = replyTo({
    autoUpdates: false,
    installMethod: 'native',
    oauthAccount: { emailAddress: 'me@x.io' },
    mcpServers: {
      remote: { type: 'http', url: 'https://x.io/mcp?api_key=abcd1234', httpUrl: 'https://other', headers: { A: 'b' } },
      local: {
        command: 'npx',
        args: ['-y', 'server', '--token', 'abcd 1234', 7, '--api-key=abcd1234', 'last'],
        env: { KEY: 'secret value' },
      },
    },
    projects: {
      relative: { allowedTools: ['never'] },
      [join(folder, 'gone')]: { allowedTools: ['never'] },
      [join(folder, 'link')]: { allowedTools: ['Bash(TOKEN=abcd1234 run)', ''], history: ['text'] },
      [b]: { allowedTools: ['second'] },
      [a]: { mcpServers: { own: { httpUrl: 'https://own' } }, enabledMcpjsonServers: ['own'] },
    },
  });
  expect(replyIssue(reply)).toBeNull();
  // Looks at the reply before it is projected: environment values, the account and the history
  // must be gone by then.
  expect(JSON.stringify(reply)).not.toMatch(/secret value|me@x\.io|history/);
  // `relative` is not absolute and `gone` does not resolve. `link` leads to b and stands before
  // b's own key, so its section wins over `second`. Folder c has no section and is left out.
  const shown = project(reply.config, await sections(reply.config, [root(a), root(b), root(c)]));
  // What a server does not say is null or an empty list, not a missing field.
  const nothing = { type: null, url: null, command: null, args: [], envKeys: [] };
  // The number 7 is dropped from the arguments, the whole argument after `--token` is replaced,
  // and `url` wins over `httpUrl`. The projects follow the order of the roots, so a comes first
  // although the file names it last.
  expect(shown).toEqual({
    exists: true,
    autoUpdates: false,
    installMethod: 'native',
    mcpServers: [
      { ...nothing, name: 'remote', type: 'http', url: 'https://x.io/mcp?api_key=[redacted]' },
      {
        ...nothing,
        name: 'local',
        command: 'npx',
        args: ['-y', 'server', '--token', '[redacted]', '--api-key=[redacted]', 'last'],
        envKeys: ['KEY'],
      },
    ],
    projects: [
      {
        root: root(a).ref,
        allowedTools: [],
        mcpServers: [{ ...nothing, name: 'own', url: 'https://own' }],
        enabledMcpjsonServers: ['own'],
        disabledMcpjsonServers: [],
      },
      {
        root: root(b).ref,
        allowedTools: ['Bash(TOKEN=[redacted] run)'],
        mcpServers: [],
        enabledMcpjsonServers: [],
        disabledMcpjsonServers: [],
      },
    ],
    truncated: false,
  });
  expect(Object.isFrozen(shown.mcpServers[0]?.args)).toBe(true);
});

// A position can be wrong in three ways: a key that is not kept, a plain value where an object
// belongs, and an object where a plain value belongs. The last row is refused for its number of
// entries alone.
test.each<[unknown, string | null]>([
  [{}, null],
  [replyTo([]), null],
  [{ config: { mcpServers: { a: { env: { KEY: '[redacted]' } } } } }, null],
  [[], 'reply_not_object'],
  [{ config: {}, raw: '' }, 'reply_fields'],
  [{ config: { mcpServers: { a: { env: { KEY: 'plain' } } } } }, 'reply_env_value'],
  [{ config: { oauthAccount: 'me' } }, 'reply_position'],
  [{ config: { mcpServers: 'none' } }, 'reply_position'],
  [{ config: { installMethod: { at: 1 } } }, 'reply_position'],
  [{ config: { installMethod: undefined } }, 'reply_value'],
  [{ config: { projects: { '/a': { allowedTools: Array(200_000).fill('') } } } }, 'reply_too_large'],
])('the reply %# is checked: %s', (reply, issue) => {
  expect(replyIssue(reply)).toBe(issue);
});

test('what is too long is cut, and a secret at the cut does not show', () => {
  const { name, text, args } = AGENT_ENVIRONMENT_PROJECTION_LIMITS;
  const bounds = new Bounds();
  expect(bounds.servers({ a: { env: { ['k'.repeat(name + 1)]: '' } } })[0]?.envKeys[0]).toHaveLength(name);
  // A shortened key of `env` does not count as a cut.
  expect(bounds.truncated).toBe(false);
  // ` --token ` has 9 characters, so the limit falls exactly where the hidden value begins. The
  // placeholder reaches past it, which sets `truncated`.
  const url = `${'a'.repeat(text - 9)} --token abcdefgh`;
  expect(bounds.text(url)).toBe(`${'a'.repeat(text - 9)} --token `);
  expect(bounds.truncated).toBe(true);
  // `truncated` is not reset, so the next check needs a new instance.
  const longer = new Bounds();
  expect(longer.servers({ a: { args: Array(args + 1).fill('x') } })[0]?.args).toHaveLength(args);
  expect(longer.truncated).toBe(true);
});
