// The real agent tools that `npm run test:agents` runs, and where each package for this platform keeps its program.
const platform = `${process.platform}-${process.arch}`;
const codexTargets = {
  'linux-x64': 'x86_64-unknown-linux-musl',
  'linux-arm64': 'aarch64-unknown-linux-musl',
  'darwin-x64': 'x86_64-apple-darwin',
  'darwin-arm64': 'aarch64-apple-darwin',
};

export const AGENT_PACKAGES = {
  claude: {
    package: '@anthropic-ai/claude-code',
    version: '2.1.358',
    program: `@anthropic-ai/claude-code-${platform}/claude`,
  },
  codex: {
    package: '@openai/codex',
    version: '0.177.3',
    program: `@openai/codex-${platform}/vendor/${codexTargets[platform]}/bin/codex`,
  },
  opencode: {
    package: `opencode-${platform}`,
    version: '1.18.34',
    program: `opencode-${platform}/bin/opencode`,
  },
  copilot: { package: '@github/copilot', version: '1.0.102', program: `@github/copilot-${platform}/copilot` },
};
