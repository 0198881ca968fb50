/**
 * The agent tools that tests run: scripted peers, which speak as the real ones were seen to, or the real ones when
 * `npm run test:agents` brings them. Either way each has a home of its own, a made-up key and the scripted model.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { bundled } from '../bundled.ts';
import { quoted } from '../quoted.ts';

export type AgentToolName = 'claude' | 'codex' | 'copilot' | 'zuzu';

/** A folder with the real tools, each under its own name. */
const REAL_TOOLS = process.env['VORN_AGENT_TOOLS'];
const CLAUDE_HELP = `Usage: claude [options] [command] [prompt]

Options:
  --permission-mode <mode>              Permission mode to use for the session
                                        (choices: "acceptEdits", "auto",
                                        "bypassPermissions", "manual",
                                        "dontAsk", "plan")
  --permission-prompts <target>         Who answers permission prompts`;
/** Each with what it prints when it is only asked about itself, as every session does first. */
const PEERS = {
  claude: { peer: 'claude', told: { '--version': '2.1.358 (Claude Code)', '--help': CLAUDE_HELP } },
  codex: { peer: 'codex', told: { '--version': 'codex-cli 0.177.3' } },
  copilot: {
    peer: 'acp',
    told: { '--version': "GitHub Copilot CLI 1.0.102.\nRun 'copilot update' to check for updates." },
  },
  zuzu: { peer: 'acp', told: { '--version': 'zuzu 1.2.3' } },
} as const;
const SYSTEM_PATH = '/usr/local/bin:/usr/bin:/bin';

export const hasRealTools = REAL_TOOLS !== undefined;

/** Puts the tools into a folder for the search path, which then holds no other copy of them. */
export function agentToolsIn(folder: string): string {
  if (REAL_TOOLS !== undefined) return REAL_TOOLS;
  mkdirSync(folder, { recursive: true });
  for (const [name, { peer, told }] of Object.entries(PEERS)) {
    const script = fileURLToPath(bundled(new URL(`peers/${peer}.ts`, import.meta.url)));
    const file = join(folder, name);
    const lines = [
      '#!/bin/sh',
      // The shell can tell this in a tenth of the time that Node takes to start.
      ...Object.entries(told).map(([option, text]) => `[ "$1" = ${option} ] && printf '%s\\n' ${quoted(text)} && exit`),
      `PEER_NAME=${name} exec "${process.execPath}" "${script}" "$@"`,
    ];
    writeFileSync(file, `${lines.join('\n')}\n`);
    chmodSync(file, 0o755);
  }
  return folder;
}

/** What an application under test needs of this process's own environment. */
const KEPT = ['DISPLAY', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'VORN_E2E', 'XAUTHORITY', 'TMPDIR'];

/** For an application that is to see nothing else, so that no agent finds a key of the person's. */
export function nothingBut(own: Readonly<Record<string, string>>): Record<string, string | undefined> {
  const others = Object.keys(process.env).filter((name) => !KEPT.includes(name));
  return { ...Object.fromEntries(others.map((name) => [name, undefined])), ...own };
}

/** The whole environment of an application or a session that runs these tools. Writes their settings into the home. */
export function agentEnvironment({
  home,
  tools,
  modelUrl,
}: {
  readonly home: string;
  readonly tools: string;
  readonly modelUrl: string;
}): Record<string, string> {
  const codex = [
    'model = "scripted"',
    'model_provider = "local"',
    '[model_providers.local]',
    'name = "Local"',
    `base_url = "${modelUrl}/v1"`,
    'env_key = "LOCAL_MODEL_KEY"',
    'wire_api = "responses"',
    'request_max_retries = 0',
    'stream_max_retries = 0',
    '',
  ];
  mkdirSync(join(home, '.codex'), { recursive: true });
  writeFileSync(join(home, '.codex', 'config.toml'), codex.join('\n'));
  return {
    HOME: home,
    PATH: `${tools}:${SYSTEM_PATH}`,
    LANG: 'C.UTF-8',
    ANTHROPIC_BASE_URL: modelUrl,
    ANTHROPIC_API_KEY: 'sk-ant-made-up-key-0000000000000000',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    CLAUDE_CODE_MAX_RETRIES: '0',
    LOCAL_MODEL_KEY: 'made-up-key-of-codex',
    COPILOT_PROVIDER_BASE_URL: `${modelUrl}/v1`,
    COPILOT_PROVIDER_API_KEY: 'made-up-key-of-copilot',
    COPILOT_MODEL: 'scripted',
    COPILOT_OFFLINE: 'true',
  };
}
